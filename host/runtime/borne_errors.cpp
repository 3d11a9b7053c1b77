/*
 * Decides whether an error is one that a driver function may answer with. Lack of memory and a
 * lost device are settled first, then a table searched by parts of the function's name.
 */
#include "host/runtime/borne_errors.h"

#include <algorithm>
#include <array>

namespace host {
namespace {

struct Row {
    std::string_view part;          // of the function's name
    std::array<HRESULT, 2> errors;  // beside a lost device
};

// The first row that applies holds.
constexpr Row kRows[] = {
    {"pfnCheckCounter", {DXGI_DDI_ERR_UNSUPPORTED, kErrNullArgument}},
    {"pfnCreateResource", {DXGI_DDI_ERR_UNSUPPORTED}},
    {"pfnCreateQuery", {D3DERR_NOTAVAILABLE}},
    {"TileMappings", {E_INVALIDARG}},
    {"pfnResizeTilePool", {E_INVALIDARG}},
    {"pfnGenMips", {E_FAIL, E_INVALIDARG}},
    {"Map", {DXGI_DDI_ERR_WASSTILLDRAWING}},
    {"pfnQueryGetData", {DXGI_DDI_ERR_WASSTILLDRAWING}},
    {"", {}},
};

}  // namespace

bool IsBorne(std::string_view function, HRESULT error) {
    if (error == E_OUTOFMEMORY) return true;
    if (error == D3DDDIERR_DEVICEREMOVED) return !function.starts_with("pfnCheck");
    // Order matters: "Map" is also in pfnUpdateTileMappings, so the row for "TileMappings" must
    // come earlier. The result is used without a check, so the last row has to match whatever is
    // left.
    const auto* const row =
        std::ranges::find_if(kRows, [&](const Row& each) { return function.find(each.part) != function.npos; });
    return std::ranges::count(row->errors, error) != 0;
}

}  // namespace host
