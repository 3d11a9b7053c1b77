// Many draws by one call, for which the runtime has no function. An update asks for them, and the next
// DrawInstancedIndirect carries them out.
#pragma once

#include "host/runtime/device.h"

#include <cstring>
#include <vector>

// The contents of the update: a tag, two codes, and what the draws need.
struct DrawRequest {
    const char* tag = "DX11KLVXRESCFUNC";
    UINT code = 0x40043;
    UINT part = 0;
    UINT count = 0, offset = 0, stride = 0;

    std::vector<UINT> Dwords() const {
        const bool isLong = tag[0] == 'D' && tag[4] == 'K';
        const size_t function = isLong ? 7 : 5, request = isLong ? 10 : 8;
        std::vector<UINT> dwords(request + 5);
        std::memcpy(dwords.data(), tag, 16);
        dwords[function] = dwords[request] = code;
        dwords[request + 1] = part;
        dwords[request + 2] = count;
        dwords[request + 3] = offset;
        dwords[request + 4] = stride;
        return dwords;
    }
};

// Of the buffer that holds their arguments, or their number. The update's box may be shorter than the request.
inline void AskForDraws(host::Device& device, D3D10DDI_HRESOURCE buffer, const DrawRequest& request, UINT bytes = 0) {
    const std::vector<UINT> contents = request.Dwords();
    const auto size = static_cast<INT>(bytes ? bytes : contents.size() * sizeof(UINT));
    const D3D10_DDI_BOX box{0, 0, 0, size, 1, 1};
    device.Update(buffer, contents.data(), 0, 0, 0, &box);
}
