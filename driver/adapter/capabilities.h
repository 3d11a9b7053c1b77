// What an adapter tells the runtime that it can do.
#pragma once

#include "ddi/adapter_functions.h"

HRESULT DDI_CALL GetSupportedVersions(D3D10DDI_HADAPTER hAdapter, UINT* pCount, UINT64* pVersions);
HRESULT DDI_CALL GetCaps(D3D10DDI_HADAPTER hAdapter, const D3D10_2DDIARG_GETCAPS* pRequest);
