#include "companions/disassembler.h"
#include "host/shader_code/print.h"

#include <string>

#define EXPORTED extern "C" __attribute__((visibility("default")))

struct DisassemblerContext {
    std::string text;
};

namespace {

constexpr uint32_t kDone = 0, kBadArgument = 1;

}  // namespace

EXPORTED uint32_t xda_create_context(const DisassemblerContextOptions* options, DisassemblerContext** context) {
    if (!context) return kBadArgument;
    *context = nullptr;
    if (!options || options->size != sizeof *options) return kBadArgument;
    *context = new DisassemblerContext;
    return kDone;
}

EXPORTED void xda_release_context(DisassemblerContext* context) {
    delete context;
}

EXPORTED uint32_t xda_disassemble(DisassemblerContext* context, const DisassembleOptions* options, const void* kernel,
                                  uint32_t size, PfnLabelName, void*, const char** text) {
    if (!context || !options || options->size != sizeof *options || !kernel || !text) return kBadArgument;
    context->text = host::isa::PrintKernel({static_cast<const std::byte*>(kernel), size});
    *text = context->text.c_str();
    return kDone;
}
