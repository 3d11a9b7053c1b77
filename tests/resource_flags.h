// Short names for what tables of resources say again and again.
#pragma once

#include "ddi/resource_records.h"

inline constexpr UINT kVertices = D3D10_DDI_BIND_VERTEX_BUFFER;
inline constexpr UINT kIndices = D3D10_DDI_BIND_INDEX_BUFFER;
inline constexpr UINT kConstants = D3D10_DDI_BIND_CONSTANT_BUFFER;
inline constexpr UINT kSampled = D3D10_DDI_BIND_SHADER_RESOURCE;
inline constexpr UINT kTarget = D3D10_DDI_BIND_RENDER_TARGET;
inline constexpr UINT kDepth = D3D10_DDI_BIND_DEPTH_STENCIL;
inline constexpr UINT kShown = D3D10_DDI_BIND_PRESENT;
inline constexpr UINT kAccessed = D3D11_DDI_BIND_UNORDERED_ACCESS;

inline constexpr UINT kDefault = D3D10_DDI_USAGE_DEFAULT;
inline constexpr UINT kImmutable = D3D10_DDI_USAGE_IMMUTABLE;
inline constexpr UINT kDynamic = D3D10_DDI_USAGE_DYNAMIC;
inline constexpr UINT kStaging = D3D10_DDI_USAGE_STAGING;

inline constexpr UINT kShared = D3D10_DDI_RESOURCE_MISC_SHARED;

inline constexpr auto k1D = D3D10DDIRESOURCE_TEXTURE1D;
inline constexpr auto k2D = D3D10DDIRESOURCE_TEXTURE2D;
inline constexpr auto k3D = D3D10DDIRESOURCE_TEXTURE3D;
inline constexpr auto kCube = D3D10DDIRESOURCE_TEXTURECUBE;
