// The commands of a stream-output declaration.
#include "tests/core/core_test.h"

#include "driver/core/shaders/stream_output_state.h"

using testing::ElementsAre;

namespace CORE {
namespace {

using Entry = D3D11DDIARG_STREAM_OUTPUT_DECLARATION_ENTRY;
// The two share a value but not a use: kHole stands in an entry's register field for a gap, kNone
// in place of the rasterized stream.
constexpr UINT kHole = 0xFFFFFFFF, kNone = 0xFFFFFFFF;

struct Encoded {
    std::vector<uint32_t> output, declarations;
};

// Strides come by value, so that the arrays behind the argument structure live until the state is
// encoded. Five are given, but the expected commands hold four: 0x00200010 is 32 and 16,
// 0x00400030 is 64 and 48.
Encoded Encode(const std::vector<Entry>& entries, UINT rasterizedStream, const CompiledGeometryProgram* program,
               std::vector<UINT> strides = {16, 32, 48, 64, 80}) {
    const D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT arguments{nullptr,        entries.data(), entries.size(),
                                                                     strides.data(), strides.size(), rasterizedStream};
    const D3D11_1DDIARG_SIGNATURE_ENTRY position{.SystemValue = 1, .Register = 0, .Mask = 0xF};
    const D3D11_1DDIARG_TESSELLATION_IO_SIGNATURES signatures{.pOutputSignature = &position,
                                                              .NumOutputSignatureEntries = 1};
    const auto state = EncodeStreamOutput({.signatures = &signatures, .streamOutput = &arguments}, program);
    Encoded encoded;
    const auto append = [](auto& to, const auto& dwords) { to.insert(to.end(), dwords.begin(), dwords.end()); };
    append(encoded.output, state->output.Dwords());
    append(encoded.declarations, state->declarations.Dwords());
    // The rows follow their header directly, so that the tests compare the declaration command as
    // one list.
    for (const StreamOutputRow& row : state->rows) append(encoded.declarations, row.Dwords());
    return encoded;
}

TEST(SUITE(StreamOutput), FollowsTheDeclaration) {
    // Nothing declared: the buffers keep their strides, and all else is off.
    const Encoded none = Encode({}, kNone, nullptr);
    EXPECT_THAT(none.output, ElementsAre(0x781E0003, 0x1A000000, 0, 0x00200010, 0x00400030));
    EXPECT_THAT(none.declarations, ElementsAre(0x79170001, 0, 0));

    // Vertices that pass through have their registers from slot 4 on, and the position at 1.
    const std::vector<Entry> entries = {{0, 0, 0, 0xF}, {0, 1, 2, 0x3}, {2, 3, kHole, 0x7}};
    const Encoded passed = Encode(entries, 0, nullptr);
    EXPECT_THAT(passed.output, ElementsAre(0x781E0003, 0x82000000, 0x00010003, 0x00200010, 0x00400030));
    // A row has 16 bits for each stream. Register 2 with mask 3 in buffer 1 becomes 0x1063: buffer
    // 1, slot 2 + 4 = 6, mask 3. The hole in stream 2 shares the first row, as 0x3837.
    EXPECT_THAT(passed.declarations, ElementsAre(0x79170005, 0x0803, 0x00010002, 0x001F, 0x3837, 0x1063, 0));

    // A program's begin at slot 2, unless it says more.
    CompiledGeometryProgram program;
    // With a program the same register 2 lies at slot 2 + 2 = 4, hence 0x1043, and register 0 is
    // no longer moved to the position's slot.
    EXPECT_THAT(Encode(entries, kNone, &program).declarations,
                ElementsAre(0x79170005, 0x0803, 0x00010002, 0x002F, 0x3817, 0x1043, 0));
    EXPECT_EQ(Encode(entries, kNone, &program).output[1], 0xDA000000);
    // One source for each entry, in their order: slot 9 with mask 1 gives 0x0091, slot 5 with mask
    // 2 gives 0x1052. The hole takes nothing from its source.
    const CompiledGeometryProgram::StreamSource sources[] = {{9, 0x1}, {5, 0x2}, {0, 0}};
    program.streamOutput = sources;
    EXPECT_THAT(Encode(entries, kNone, &program).declarations,
                ElementsAre(0x79170005, 0x0803, 0x00010002, 0x0091, 0x3817, 0x1052, 0));
}

}  // namespace
}  // namespace CORE
