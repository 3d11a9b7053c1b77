// What pixels get of the outputs of vertices: any registers, with any interpolation.
#include "tests/driver/draw/pictures/drawing_test.h"

#include <algorithm>
#include <array>
#include <bit>
#include <numeric>

namespace {

// Draws a triangle whose vertices carry known numbers in randomly chosen registers, and compares
// what pixels receive with weights worked out on the CPU. Shader texts are put together anew for
// each round: the vertex shader writes a random set of registers, the pixel shader reads some of
// them and shows the first. ValueOf serves both the shader text and the expectation, and Weights
// must match the corners that the test passes to SetVertices.
constexpr UINT kSide = 8, kRegisters = 32;

struct Mode {
    const char* name;
    bool isFlat = false, isPerspective = true;
};
// Centroid and sample modes are expected to give the same as the pixel's centre, so Weights tells
// modes apart by the two flags alone.
constexpr Mode kModes[] = {{"constant", true},
                           {"linear"},
                           {"linear centroid"},
                           {"linear sample"},
                           {"linear noperspective", false, false},
                           {"linear noperspective centroid", false, false},
                           {"linear noperspective sample", false, false}};

// Component c of register r of vertex v.
float ValueOf(UINT vertex, UINT r, UINT c) {
    // No two components share a number at the same vertex, so a swapped register or component
    // shows. Component 2 of register 5 has a = 22, which gives 22, -41 and 78 at the three
    // vertices.
    const auto a = static_cast<float>(r * 4 + c);
    return vertex == 0 ? a : vertex == 1 ? 3 - 2 * a : 100 - a;
}
std::string ValuesOf(UINT vertex, UINT r) {
    std::string text = "l(";
    for (UINT c = 0; c < 4; ++c) text += std::to_string(ValueOf(vertex, r, c)) + (c < 3 ? ", " : ")");
    return text;
}

class Interpolation : public DrawingTest {
protected:
    static std::string VertexShader(const std::vector<UINT>& written, UINT position) {
        std::string text = "vs_5_0\n dcl_input v0.xyzw\n dcl_input_sgv v1.x, vertex_id\n dcl_temps 2";
        for (const UINT r : written)
            text += r == position ? "\n dcl_output_siv o" + std::to_string(r) + ".xyzw, position"
                                  : "\n dcl_output o" + std::to_string(r) + ".xyzw";
        // r0.x is set for vertex 0 and r0.y for vertex 1. The first movc below picks between the
        // values of vertices 0 and 2, the second puts those of vertex 1 over them where they
        // belong.
        text += "\n ieq r0, v1.xxxx, l(0, 1, 2, 3)\n mov o" + std::to_string(position) + ", v0";
        for (const UINT r : written) {
            if (r == position) continue;
            text += "\n movc r1, r0.xxxx, " + ValuesOf(0, r) + ", " + ValuesOf(2, r) + "\n movc o" + std::to_string(r) +
                    ", r0.yyyy, " + ValuesOf(1, r) + ", r1";
        }
        return text + "\n ret";
    }

    // Reads all of them, and shows the first.
    std::string PixelShader(const std::vector<UINT>& read, const Mode& firstMode) {
        std::string text = "ps_5_0\n dcl_output o0.xyzw\n dcl_temps 1", body = "\n mov r0, v" + std::to_string(read[0]);
        for (const UINT r : read) {
            const std::string in = "v" + std::to_string(r);
            text +=
                std::string("\n dcl_input_ps ") + (r == read[0] ? firstMode : OneOf(kModes)).name + " " + in + ".xyzw";
            // Adding zero times the register changes nothing in the result, but makes the shader
            // read it.
            body += "\n mad r0, " + in + ", l(0, 0, 0, 0), r0";
        }
        return text + body + "\n mov o0, r0\n ret";
    }

    // How much each vertex counts there; `w` are the vertices'.
    static std::array<float, 3> Weights(const Mode& mode, UINT x, UINT y, const std::array<float, 3>& w) {
        // A constant input takes the value of the first vertex.
        if (mode.isFlat) return {1, 0, 0};
        // The corners lie at (-1, 1), (3, 1) and (-1, -3), so the target spans half of each leg,
        // hence the second division by 2. Pixel (0, 0) has right = down = 0.03125 and weights
        // 0.9375, 0.03125 and 0.03125.
        const float right = (static_cast<float>(x) + 0.5f) / kSide / 2,
                    down = (static_cast<float>(y) + 0.5f) / kSide / 2;
        std::array<float, 3> weights = {1 - right - down, right, down};
        if (!mode.isPerspective) return weights;
        float sum = 0;
        // Perspective divides each weight by its vertex's w and scales the sum back to 1. Weights
        // 0.5, 0.25, 0.25 with w of 1, 2, 0.5 become 0.5, 0.125, 0.5, and after division by 1.125
        // about 0.44, 0.11, 0.44.
        for (int i = 0; i < 3; ++i) sum += weights[i] /= w[i];
        for (float& weight : weights) weight /= sum;
        return weights;
    }
};
ON_EVERY_ADAPTER(Interpolation);

TEST_P(Interpolation, TakesAnyRegisters) {
    Drawing drawing(device, kSide, kSide, {.format = DXGI_FORMAT_R32G32B32A32_FLOAT, .bind = kTarget});
    std::vector<UINT> registers(kRegisters);
    std::iota(registers.begin(), registers.end(), 0);
    for (int round = 0; round < 25; ++round) {
        std::ranges::shuffle(registers, random);
        // From 2 to 32 registers in random order; the first one carries the position.
        const std::vector<UINT> written(registers.begin(), registers.begin() + 2 + UpTo(kRegisters - 1));
        // Leaves out the position and takes at least one register, at most all the others, so some
        // outputs may have no reader.
        const std::vector<UINT> read(written.begin() + 1, written.begin() + 2 + UpTo(written.size() - 1));
        const Mode& mode = OneOf(kModes);
        drawing.SetShaders(VertexShader(written, written[0]), PixelShader(read, mode));
        std::array<float, 3> w{};
        // From 0.5 to 3.5, never 0, as Weights divides by it.
        std::ranges::generate(w, [&] { return 0.5f + Fraction() * 3; });
        // Multiplying by w cancels the later division, so the triangle has the same place on the
        // target for any w and only the interpolation changes.
        drawing.SetVertices({{-w[0], w[0], 0, w[0]}, {3 * w[1], w[1], 0, w[1]}, {-w[2], -3 * w[2], 0, w[2]}});
        device.Draw(3, 0);

        const Pixels picture = drawing.Picture();
        for (UINT i = 0; i < kSide * kSide; ++i) {
            const std::array<float, 3> weights = Weights(mode, i % kSide, i / kSide, w);
            for (UINT c = 0; c < 4; ++c) {
                float expected = 0;
                for (UINT vertex = 0; vertex < 3; ++vertex) expected += weights[vertex] * ValueOf(vertex, read[0], c);
                // The target holds four floats for each pixel, so component c of pixel i is word 4
                // * i + c.
                ASSERT_NEAR(std::bit_cast<float>(picture[4 * i + c]), expected, 0.01)
                    << "round " << round << ", pixel " << i << ", v" << read[0] << ", " << mode.name;
            }
        }
    }
}

}  // namespace
