// Descriptions of state objects against the dwords that binding them copies.
#include "driver/core/state/state_objects.h"
#include "tests/core/core_test.h"

#include <limits>

namespace CORE {
namespace {

using testing::ElementsAre;

// Creates blend, depth-stencil, rasterizer and sampler states from runtime descriptions and
// compares the prepared dwords and derived flags with expected ones. Each test is a table: a row
// holds a description with its expectations, and a loop creates the object, gets the driver's
// state through StateFrom or SamplerFrom and compares its fields. The blend analysis takes a
// shorter path and calls Analyse on a description without a device. Rows leave out trailing fields
// that are zero or have a default, and a trace with the row's index or dword tells which one
// failed.
constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

class SUITE(StateImages) : public CoreTest {};

// --- blend ---------------------------------------------------------------------------------------------------------

constexpr auto kZero = D3D10_DDI_BLEND_ZERO, kOne = D3D10_DDI_BLEND_ONE, kColor = D3D10_DDI_BLEND_SRC_COLOR,
               kInverseColor = D3D10_DDI_BLEND_INV_SRC_COLOR, kAlpha = D3D10_DDI_BLEND_SRC_ALPHA,
               kInverseAlpha = D3D10_DDI_BLEND_INV_SRC_ALPHA, kTargetColor = D3D10_DDI_BLEND_DEST_COLOR,
               kTargetAlpha = D3D10_DDI_BLEND_DEST_ALPHA, kFactor = D3D10_DDI_BLEND_BLEND_FACTOR,
               kInverseFactor = D3D10_DDI_BLEND_INV_BLEND_FACTOR, kSecondAlpha = D3D10_DDI_BLEND_SRC1_ALPHA,
               kInverseSecondAlpha = D3D10_DDI_BLEND_INV_SRC1_ALPHA, kNoFactor = D3D10_DDI_BLEND{77};
constexpr auto kAdd = D3D10_DDI_BLEND_OP_ADD, kSubtract = D3D10_DDI_BLEND_OP_SUBTRACT,
               kReverse = D3D10_DDI_BLEND_OP_REV_SUBTRACT, kMin = D3D10_DDI_BLEND_OP_MIN, kMax = D3D10_DDI_BLEND_OP_MAX;

// The operation comes last and has a default, so a row that adds names only its two factors.
struct Equation {
    D3D10_DDI_BLEND source, target;
    D3D10_DDI_BLEND_OP operation = kAdd;
};
// Fills the target by position: blending on, logic operation off, the color equation, the alpha
// equation, then the mask. A mask of 7 leaves out alpha, and 9 is red and alpha.
D3D11_1_DDI_RENDER_TARGET_BLEND_DESC Blends(const Equation& color, const Equation& alpha, UINT8 writeMask = 0xF) {
    return {TRUE,         FALSE,        color.source,    color.target, color.operation,
            alpha.source, alpha.target, alpha.operation, {},           writeMask};
}

TEST_F(SUITE(StateImages), OfBlending) {
    // Source times one plus target times zero is the source itself, so the row with this equation
    // expects the top bit, the blend switch, to be clear: 0x06203100, where the rows that do blend
    // have it set.
    constexpr Equation kReplace{kOne, kZero};
    const struct {
        D3D11_1_DDI_RENDER_TARGET_BLEND_DESC target;
        // Several rows expect more than a translation. Min and Max take no factors, so One stands
        // in for those given. Zero times source plus target times source color is expected as
        // source times target color plus zero, the same product. Factor 77 is no enumerator and
        // becomes Zero. The logic operation keeps the factors of plain replacement and goes into
        // the clamps dword.
        uint32_t factors, clamps;
    } cases[] = {
        {Blends({kAlpha, kInverseAlpha}, {kOne, kInverseAlpha}), 0x8E603300, 0xB},
        {Blends(kReplace, kReplace), 0x06203100, 0x8},  // blending changes nothing
        {Blends({kAlpha, kInverseAlpha, kMin}, {kZero, kZero, kReverse}), 0x842E3140, 0xB},
        {Blends({kZero, kColor}, {kZero, kAlpha}), 0x96209100, 0xB},
        {Blends({kFactor, kInverseFactor, kSubtract}, {kFactor, kInverseFactor, kMax}), 0x9EE42180, 0xB},
        {Blends({kSecondAlpha, kNoFactor}, {kOne, kInverseSecondAlpha}, 9), 0xAA203A03, 0xB},
        {{FALSE, TRUE, kOne, kZero, kAdd, kOne, kZero, kAdd, D3D11_1_DDI_LOGIC_OP_XOR, 0xF}, 0x06203100, 0xB0000008},
    };
    for (const auto& [target, factors, clamps] : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << factors);
        // Independent blending is off, so the one target given must reach all eight, although the
        // other seven descriptions are zeroed.
        const auto* const all = StateFrom<BlendState>(device.Create(D3D11_1_DDI_BLEND_DESC{TRUE, FALSE, {target}}));
        EXPECT_EQ(all->record[0], 0xC0000000);  // alpha to coverage, independent alpha
        // Dword 0 is common to the targets and a pair for each follows, so target 7 has its
        // factors at 1 + 2 * 7 = 15 and its clamps at 16.
        for (uint32_t i = 0; i < 8; ++i) {
            EXPECT_EQ(all->record[1 + 2 * i], factors);
            EXPECT_EQ(all->record[2 + 2 * i], clamps);
        }
        // With independent blending on, only target 7 gets the row's equation, and target 0 must
        // show what a zeroed description gives instead.
        const auto* const last = StateFrom<BlendState>(
            device.Create(D3D11_1_DDI_BLEND_DESC{FALSE, TRUE, {{}, {}, {}, {}, {}, {}, {}, target}}));
        EXPECT_EQ(last->record[15], factors);
        EXPECT_NE(last->record[1], factors);
        // The zeroed targets have an empty write mask and do not count as writable, which leaves 1
        // << 7 = 0x80. A partial mask such as 9 is enough to count.
        EXPECT_EQ(last->writableTargets, 0x80);
    }
}

TEST(SUITE(BlendAnalysis), FindsWhatPixelsCanSpare) {
    using enum BlendOutcome;
    // Zero times source plus one times target gives back the target, so with this as the alpha
    // equation a row is about color alone.
    constexpr Equation kNothing{kZero, kOne};
    const struct {
        D3D11_1_DDI_RENDER_TARGET_BLEND_DESC target;
        // Source times a plus target times 1 - a is the target at a = 0, hence KeepsAtAlphaZero;
        // with the factors swapped that happens at a = 1. Target alpha as source factor gives a *
        // t, which is t at a = 1. Subtract makes 0 - t of Zero and One, which is not t and so
        // Depends, while Reverse makes t - 0 and Keeps. Under mask 7 alpha Keeps whatever its
        // equation says.
        BlendOutcome color, alpha;
        uint32_t reduction;
        // Order independence is judged on color and alpha together: the color sum One, One has it
        // beside the same alpha sum under mask 7, but not beside kNothing under the full mask.
        bool isOrderIndependent = false, keepsAtOneAlpha = false;
    } cases[] = {
        {Blends({kAlpha, kInverseAlpha}, {kAlpha, kInverseAlpha}), KeepsAtAlphaZero, KeepsAtAlphaZero, 1, false, true},
        {Blends({kAlpha, kInverseAlpha}, {kTargetAlpha, kZero}), KeepsAtAlphaZero, KeepsAtAlphaOne, 0},
        {Blends({kInverseAlpha, kAlpha}, {kZero, kAlpha}), KeepsAtAlphaOne, KeepsAtAlphaOne, 2, false, true},
        {Blends({kAlpha, kOne}, kNothing), KeepsAtAlphaZero, Keeps, 9, false, true},
        {Blends({kAlpha, kInverseAlpha}, {kOne, kOne}, 7), KeepsAtAlphaZero, Keeps, 3, false, true},
        {Blends({kOne, kOne}, kNothing), Depends, Keeps, 11, false, true},
        {Blends({kOne, kOne}, {kOne, kOne}, 7), Depends, Keeps, 11, true, true},
        {Blends({kOne, kInverseAlpha}, {kOne, kInverseAlpha}), Depends, KeepsAtAlphaZero, 7, false, true},
        {Blends({kZero, kColor}, kNothing), Depends, Keeps, 6},
        {Blends({kZero, kColor}, {kZero, kAlpha}), Depends, KeepsAtAlphaOne, 8, true},
        {Blends({kOne, kInverseColor}, kNothing), Depends, Keeps, 11},
        {Blends({kTargetColor, kZero}, {kTargetAlpha, kZero}), Depends, KeepsAtAlphaOne, 8, true},
        {Blends({kTargetAlpha, kZero}, kNothing), Depends, Keeps, 0},  // white takes the alpha
        {Blends({kOne, kZero}, {kZero, kOne, kSubtract}), Replaces, Depends, 0},
        {Blends({kZero, kOne, kReverse}, {kOne, kZero, kReverse}), Keeps, Depends, 0},
        {Blends({kOne, kOne, kMin}, {kOne, kOne, kMax}), Depends, Depends, 0, true},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        const BlendAnalysis found = Analyse(BlendDescription({FALSE, FALSE, {row.target}}), true);
        EXPECT_EQ(found.targets[0].outcomes, (BlendOutcomes{row.color, row.alpha}));
        EXPECT_THAT(found.reductions, testing::Each(row.reduction));
        EXPECT_EQ(found.isOrderIndependent, row.isOrderIndependent);
        EXPECT_EQ(found.keepsTarget0AtOneAlpha, row.keepsAtOneAlpha);
    }

    // The blend factor is not part of the description, so the outcomes are also worked out for its
    // two ends. Source times f plus target times 1 - f keeps the target at f = 0 and replaces it
    // at f = 1; for an unknown f it depends. Target 7 can be asked because independent blending is
    // off.
    const auto byFactor =
        Analyse(BlendDescription({FALSE, FALSE, {Blends({kFactor, kInverseFactor}, kNothing)}}), true);
    EXPECT_EQ(byFactor.targets[7].outcomes.color, Depends);
    EXPECT_EQ(byFactor.targets[7].outcomesAtFactor0.color, Keeps);
    EXPECT_EQ(byFactor.targets[7].outcomesAtFactor1.color, Replaces);
}

// --- depth and stencil ---------------------------------------------------------------------------------------------

TEST_F(SUITE(StateImages), OfDepthStencilTests) {
    // Stencil operations end at 8, so 9 is undefined. It stands where the back face's depth test
    // fails, and the state must be created all the same.
    constexpr auto kKeep = D3D10_DDI_STENCIL_OP_KEEP, kReplace = D3D10_DDI_STENCIL_OP_REPLACE,
                   kInvert = D3D10_DDI_STENCIL_OP_INVERT, kNoOperation = D3D10_DDI_STENCIL_OP{9};
    constexpr auto kNever = D3D10_DDI_COMPARISON_NEVER, kLess = D3D10_DDI_COMPARISON_LESS,
                   kEqual = D3D10_DDI_COMPARISON_EQUAL, kLessEqual = D3D10_DDI_COMPARISON_LESS_EQUAL,
                   kGreater = D3D10_DDI_COMPARISON_GREATER, kGreaterEqual = D3D10_DDI_COMPARISON_GREATER_EQUAL,
                   kAlways = D3D10_DDI_COMPARISON_ALWAYS;
    // As the back face this never changes the stencil, so in the rows that use it only the front
    // face can cause a write.
    constexpr D3D10_DDI_DEPTH_STENCILOP_DESC kKeepAll{kKeep, kKeep, kKeep, kAlways};
    const struct {
        D3D10_DDI_DEPTH_STENCIL_DESC description;
        // Bit 0 of tests is the depth write: 0x43 with it, 0x42 without. Always needs no test, so
        // 0x01 has only the write, and disabled depth loses the write too. The undefined
        // comparison 12 gets the same 0x20 as the Never row. In masks the read mask stands above
        // the write mask, once for each face: 0xF0 and 0x0F make 0xF00FF00F.
        uint32_t tests, masks;
        // Whether the stencil can be written with a reference of 0 or of 255. The reference is the
        // left side of the comparison: GreaterEqual with Replace on failure writes at 0, which is
        // less than a stored 5, but not at 255, which cannot fail.
        bool writesAtZero = false, writesAtFull = false;
    } cases[] = {
        {{TRUE, 1, kLess}, 0x43, 0},
        {{TRUE, 0, kLess}, 0x42, 0},
        {{TRUE, 1, kEqual}, 0x62, 0},  // the same depth need not be written
        {{TRUE, 1, kAlways}, 0x01, 0},
        {{FALSE, 1, kLess}, 0, 0},
        {{TRUE, 1, D3D10_DDI_COMPARISON_FUNC{12}}, 0x23, 0},
        // Front replaces where it passes, back inverts where it fails.
        {{TRUE,
          0,
          kLess,
          TRUE,
          TRUE,
          TRUE,
          0xF0,
          0x0F,
          {kKeep, kKeep, kReplace, kLessEqual},
          {kInvert, kNoOperation, kKeep, kEqual}},
         0x013E045E,
         0xF00FF00F,
         true,
         true},
        // Without a mask to write through there is nothing to write.
        {{FALSE, 0, kLess, TRUE, TRUE, FALSE, 0xFF, 0, {kReplace, kReplace, kReplace, kAlways}, kKeepAll},
         0x49000008,
         0xFF00FF00},
        // Depth always passes, so that its failure writes nothing.
        {{FALSE, 0, kLess, TRUE, TRUE, FALSE, 0xFF, 0xFF, {kKeep, kReplace, kKeep, kAlways}, kKeepAll},
         0x08000008,
         0xFFFFFFFF},
        // Depth never passes, so that its success writes nothing.
        {{TRUE, 0, kNever, TRUE, TRUE, FALSE, 0xFF, 0xFF, {kKeep, kKeep, kReplace, kAlways}, kKeepAll},
         0x0100002A,
         0xFFFFFFFF},
        // 0 is never greater, 255 is never less.
        {{FALSE, 0, kLess, TRUE, TRUE, FALSE, 0xFF, 0xFF, {kKeep, kKeep, kReplace, kGreater}, kKeepAll},
         0x0100050C,
         0xFFFFFFFF,
         false,
         true},
        {{FALSE, 0, kLess, TRUE, TRUE, FALSE, 0xFF, 0xFF, {kKeep, kKeep, kReplace, kLess}, kKeepAll},
         0x0100020C,
         0xFFFFFFFF,
         true,
         false},
        {{FALSE, 0, kLess, TRUE, TRUE, FALSE, 0xFF, 0xFF, {kReplace, kKeep, kKeep, kGreaterEqual}, kKeepAll},
         0x4000070C,
         0xFFFFFFFF,
         true,
         false},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        const auto* const state = StateFrom<DepthStencilState>(device.Create(row.description));
        EXPECT_THAT(state->tests, ElementsAre(0x784E0002, row.tests, row.masks, 0));
        EXPECT_EQ(state->writesStencilAtZero, row.writesAtZero);
        EXPECT_EQ(state->writesStencilAtFull, row.writesAtFull);
    }
}

// --- rasterizer ----------------------------------------------------------------------------------------------------

TEST_F(SUITE(StateImages), OfTheRasterizer) {
    constexpr auto kSolid = D3D10_DDI_FILL_SOLID, kWire = D3D10_DDI_FILL_WIREFRAME;
    constexpr auto kBack = D3D10_DDI_CULL_BACK, kNone = D3D10_DDI_CULL_NONE;
    const struct {
        // Cull mode 8 is no enumerator and is expected to act as None: the two bits from bit 16
        // hold 1, as in the wireframe row, where Back gives 3 and Front 2.
        D3DWDDM2_0DDI_RASTERIZER_DESC description;
        // The bias values are expected as floats and in another order than described: -5, 0.5 and
        // 2 are bias, clamp and slope, and come out as offset 0xC0A00000, clamp 0x3F000000 and
        // scale 0x40000000. Only the two rows with antialiased lines have a line width.
        uint32_t raster, lineWidth = 0, offset = 0, scale = 0, clamp = 0;
    } cases[] = {
        {{{kSolid, kBack}}, 0x00830380},
        {{{kSolid, kBack, TRUE, -5, 0.5f, 2, TRUE, TRUE}}, 0x04A30383, 0, 0xC0A00000, 0x40000000, 0x3F000000},
        {{{kWire, kNone, FALSE, 0, 0, 0, FALSE, FALSE, FALSE, TRUE}}, 0x008103AC, 512},
        {{{kSolid, D3D10_DDI_CULL_FRONT, FALSE, 0, 0, 0, FALSE, FALSE, TRUE, TRUE, 8}}, 0x00921384, 179},
        {{{kSolid, D3D10_DDI_CULL_MODE{8}, FALSE, 0, 0, 0, FALSE, FALSE, FALSE, FALSE, 3}, 1}, 0x01850380},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        const auto* const state = StateFrom<RasterizerState>(device.Create(row.description));
        EXPECT_THAT(state->raster, ElementsAre(0x78500003, row.raster, row.offset, row.scale, row.clamp));
        // The width starts at bit 12, so 512 adds 0x200000. Nothing else in setup or clip varies
        // with the description.
        EXPECT_THAT(state->setup, ElementsAre(0x78130002, row.lineWidth << 12 | 0x402, 0x00020000, 0x02004808));
        EXPECT_THAT(state->clip, ElementsAre(0x78120002, 0x00040400, 0xD4000001, 0x0003FFEF));
    }
}

// --- samplers ------------------------------------------------------------------------------------------------------

TEST_F(SUITE(StateImages), OfSamplers) {
    // The last creation below is meant to report an error, which TakeErrors then collects.
    device.bearsAllErrors = true;
    // Filters are sums of bits: kAnisotropic is kLinear with 0x40, and kLinear | kCompares is
    // 0x95.
    constexpr UINT kPoint = 0, kLinear = 0x15, kLinearPointMip = 0x14, kAnisotropic = 0x55, kText = 0x80000000;
    constexpr UINT kCompares = 0x80, kMaximum = 0x180;
    constexpr auto kWrap = D3D10_DDI_TEXTURE_ADDRESS_WRAP, kMirror = D3D10_DDI_TEXTURE_ADDRESS_MIRROR,
                   kBorder = D3D10_DDI_TEXTURE_ADDRESS_BORDER, kNoMode = D3D10_DDI_TEXTURE_ADDRESS_MODE{0xAAAA};
    constexpr float kMost = std::numeric_limits<float>::max();
    constexpr auto kNever = D3D10_DDI_COMPARISON_NEVER, kLess = D3D10_DDI_COMPARISON_LESS;
    const struct {
        // Fields that the filter does not use must leave no trace. Less shows in the second dword
        // only with kCompares, as 9 instead of 3. Anisotropy 1 gives the first dword of the linear
        // filter. The text filter drops bias 5, anisotropy 9 and the levels 1 to 2. The undefined
        // address mode is taken as wrap.
        D3D10_DDI_SAMPLER_DESC description;
        // Levels of detail count in 256ths: 14 is 0xE00, and 3.4 is 870.4, cut to 0x366. With
        // point mips the upper bound falls to a whole 3, 0x300, while the lower 1.25 stays 0x140.
        // The range from -kMost to kMost shrinks to 0 to 14. The bias counts in 256ths too, from
        // bit 1 on: 1.5 is 384 and adds 0x300, while 20 and -20 stop at 4095 and -4096.
        SamplerRecord::Ready record;
        bool usesBorder = false;
    } cases[] = {
        {{kPoint, kWrap, kWrap, kWrap, 0, 0, kNever, {}, 0, 14}, {0x00100000, 0x000E0003, 1, 0x0007E000}},
        {{kLinear, kWrap, kMirror, kBorder, 1.5f, 0, kLess, {}, -kMost, kMost},
         {0x00324300, 0x000E0003, 1, 0x0007E00C},
         true},
        // A bias goes as far as its field.
        {{kLinearPointMip, kNoMode, kWrap, kWrap, 20, 0, kNever, {}, 1.25f, 3.4f},
         {0x00125FFE, 0x14030003, 1, 0x0007E000}},
        {{kLinear, kWrap, kWrap, kWrap, -20, 0, kNever, {}, 0, 3.4f}, {0x00326000, 0x00036603, 1, 0x0007E000}},
        {{kAnisotropic, kWrap, kWrap, kWrap, 0, 0, kNever, {}, 0, 14}, {0x00348001, 0x000E0003, 1, 0x0007E000}},
        {{kAnisotropic, kWrap, kWrap, kWrap, 0, 16, kNever, {}, 0, 14}, {0x00348001, 0x000E0003, 1, 0x003FE000}},
        {{kAnisotropic, kWrap, kWrap, kWrap, 0, 1, kNever, {}, 0, 14}, {0x00324000, 0x000E0003, 1, 0x0007E000}},
        {{kLinear | kCompares, kWrap, kWrap, kWrap, 0, 0, kLess, {}, 0, 14}, {0x00324000, 0x000E0009, 1, 0x0047E000}},
        {{kLinear | kMaximum, kWrap, kWrap, kWrap, 0, 0, kLess, {}, 0, 14}, {0x00324000, 0x000E0003, 1, 0x00C7E200}},
        {{kText, kWrap, kWrap, kWrap, 5, 9, kLess, {}, 1, 2}, {0x001D8000, 0x00000003, 0, 0x0007E000}},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        const auto* const sampler = SamplerFrom(device.Create(row.description));
        EXPECT_EQ(sampler->record, row.record);
        EXPECT_EQ(sampler->usesBorder, row.usesBorder);
    }

    // The rest of the description is the default one, so the bias alone can be the reason for
    // refusal. NaN is neither below nor above a limit, so it cannot be handled like the 20 and -20
    // above.
    D3D10_DDI_SAMPLER_DESC notANumber = host::kDefaultSampler;
    notANumber.MipLODBias = kNan;
    EXPECT_EQ(SamplerFrom(device.Create(notANumber)), nullptr);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(E_INVALIDARG));
}

}  // namespace
}  // namespace CORE
