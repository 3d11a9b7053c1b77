// F1 2012: the layer knows the value of one constant, wherever the game writes it.
#include "driver/layers/profile/wrappers/watched_constants.h"
#include "tests/driver/layers/profile/profiled_device.h"

namespace {

class WatchedBuffer : public testing::Test {
protected:
    explicit WatchedBuffer(UINT bytes = 512) {
        const D3D10DDI_MIPINFO mip{bytes, 1, 1, bytes, 1, 1};
        const D3D11DDIARG_CREATERESOURCE creation{.pMipInfoList = &mip,
                                                  .ResourceDimension = D3D10DDIRESOURCE_BUFFER,
                                                  .BindFlags = D3D10_DDI_BIND_CONSTANT_BUFFER};
        game.functions.pfnCreateResource(game.hDevice, &creation, buffer, nullptr);
        game.Layer().next.pfnDynamicConstantBufferMapDiscard = [](D3D10DDI_HDEVICE, D3D10DDI_HRESOURCE, UINT,
                                                                  D3D10_DDI_MAP, UINT flags,
                                                                  D3D10DDI_MAPPED_SUBRESOURCE* mapped) DDI_CALL {
            // Other flags leave the result as the caller prepared it, which plays a map that gave
            // no memory.
            if (flags == 0) mapped->pData = memory.data();
        };
    }
    ~WatchedBuffer() override { game.functions.pfnDestroyResource(game.hDevice, buffer); }

    uint32_t ValueAfter(uint32_t written, UINT mapFlags = 0) {
        // Points at itself so that it isn't null even when nothing gets mapped. A null check alone
        // therefore can't tell the layer that the map failed.
        D3D10DDI_MAPPED_SUBRESOURCE mapped{.pData = &mapped};
        game.functions.pfnDynamicConstantBufferMapDiscard(game.hDevice, buffer, 0, D3D10_DDI_MAP_WRITE_DISCARD,
                                                          mapFlags, &mapped);
        // Written whether or not the map succeeded. After a failed map the new number is in memory
        // all the same, and the layer must still report the old one.
        memory[kWatchedAt / 4] = written;
        game.functions.pfnDynamicConstantBufferUnmap(game.hDevice, buffer, 0);
        return BlockOf(game.Layer(), buffer)->constants.value;
    }

    // Static because the map function above is a lambda without captures. It has 512 bytes, as
    // many as the default buffer.
    static inline std::array<uint32_t, 128> memory;
    ProfiledDevice game{"f1_2012.exe"};
    ObjectMemory<D3D10DDI_HRESOURCE> buffer{40};
};

TEST_F(WatchedBuffer, IsLookedAtWhenItIsWritten) {
    EXPECT_EQ(ValueAfter(5), 5);
    EXPECT_EQ(ValueAfter(6, 1), 5) << "nothing was mapped";

    const auto update = [&](const D3D10_DDI_BOX* box, UINT rowPitch) {
        game.functions.pfnDefaultConstantBufferUpdateSubresourceUP(game.hDevice, buffer, 0, box, memory.data(),
                                                                   rowPitch, 0, 0);
        return BlockOf(game.Layer(), buffer)->constants.value;
    };
    // Memory holds 6 since the failed map, while the layer still knows 5. An update of 16 bytes or
    // of 275 ends before the whole constant is there; with 276 bytes its last byte is included,
    // and 6 is seen.
    constexpr D3D10_DDI_BOX kPart{0, 0, 0, 16, 1, 1};
    EXPECT_EQ(update(&kPart, 512), 5) << "so much isn't there";
    EXPECT_EQ(update(nullptr, 275), 5);
    EXPECT_EQ(update(nullptr, 276), 6);
}

class SmallBuffer : public WatchedBuffer {
protected:
    // The memory behind the map is larger than this buffer, so 5 is really written where the
    // constant would be. The layer has to go by the size of the buffer and keep 0.
    SmallBuffer() : WatchedBuffer(272) {}
};
TEST_F(SmallBuffer, HasNoSuchConstant) {
    EXPECT_EQ(ValueAfter(5), 0);
}

}  // namespace
