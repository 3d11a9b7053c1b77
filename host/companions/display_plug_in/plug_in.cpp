// A plug-in that makes pictures as warm and as bright as its parameters say.
#include "companions/display_plug_in.h"
#include "ddi/formats.h"
#include "ddi/shader_container.h"
#include "host/companions/display_plug_in/plug_in_control.h"

#include <cmath>
#include <string_view>

#define EXPORTED extern "C" __attribute__((visibility("default")))

namespace host {
namespace {

PlugInControl control;

// Each channel has a table of its own: what it becomes at the same place.
constexpr std::string_view kThroughTable = R"(
    ps_4_0
    dcl_constantbuffer cb0[1], immediateIndexed
    dcl_sampler s0, mode_default
    dcl_resource_texture2d (float,float,float,float) t0
    dcl_resource_texture2d (float,float,float,float) t1
    dcl_input_ps linear v1.xy
    dcl_output o0.xyzw
    sample color, v1.xyxx, t0, s0
    mad place.xyz, color.xyzx, l(255.0, 255.0, 255.0, 0.0), l(0.5, 0.5, 0.5, 0.0)
    ftou place.xyz, place.xyzx
    mov at.yzw, l(0)
    mov at.x, place.x
    ld entry, at, t1
    mov color.x, entry.x
    mov at.x, place.y
    ld entry, at, t1
    mov color.y, entry.y
    mov at.x, place.z
    ld entry, at, t1
    mov color.z, entry.z
    mul o0.xyz, color.xyzx, cb0[0].xxxx
    mov o0.w, color.w
    ret
)";

int32_t DDI_CALL DescribeFrame(uint32_t isFirst, PlugInParameters parameters, PlugInOutput* output, uint32_t) {
    static const std::vector<std::byte> shader = PackShader(AssembleShader(kThroughTable));
    control.parameters.push_back(parameters);
    if (control.throws) throw isFirst;
    if (control.frame != 0) return control.frame;
    control.whileDescribing();
    const auto& [brightness, lux, kelvin, skinTone] = parameters.values;
    control.constants = {brightness / 100};
    for (uint32_t i = 0; i < control.table.size(); ++i) control.table[i] = WarmEntry(i, kelvin);
    output->shader = shader.data();
    output->shaderBytes = shader.size();
    output->tableCount = control.tables;
    output->tables.fill(
        {1, static_cast<uint32_t>(control.table.size()), 1, 0, DXGI_FORMAT_R8G8B8A8_UNORM, control.table.data()});
    output->constants = control.constants.data();
    output->constantBytes = sizeof control.constants;
    output->haveTablesChanged = output->haveConstantsChanged = 1;
    return isFirst ? control.firstFrame : 0;
}

}  // namespace
}  // namespace host

EXPORTED host::PlugInControl* PlugInControlOfFile() {
    return &host::control;
}

EXPORTED int32_t DDI_CALL DPPPlugin_Initialize(PlugInInterface* interface) {
    ++host::control.initializations;
    interface->pfnFrame = host::DescribeFrame;
    return host::control.initialization;
}

EXPORTED void DDI_CALL DPPPlugin_Uninitialize(PlugInOutput*) {
    --host::control.initializations;
    if (host::control.throws) throw 1;
}
