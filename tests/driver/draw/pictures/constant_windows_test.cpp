// Constants as every stage reads them: parts of buffers that change and are bound anew between draws.
#include "tests/colors.h"
#include "tests/driver/draw/pictures/drawing_test.h"
#include "tests/driver/draw/raw_buffer.h"

#include <array>
#include <bit>
#include <cstring>

namespace {

// The numbers index `windows` and `sums`, and the values read back are listed in the same order,
// so a new stage has to be added in all of these places.
enum StageNumber : UINT { kVertex, kHull, kDomain, kGeometry, kPixel, kCompute, kStages };

// Shaders declare 96 rows, but buffers have at most 80, so even a window over a whole buffer has
// rows past its end.
constexpr UINT kSlots = 14, kRows = 96;

struct ConstantBuffer {
    D3D10DDI_HRESOURCE handle;
    bool isDynamic;
    std::vector<std::array<float, 4>> rows;
};

// What a slot should show to a shader. It points at the buffer instead of copying its rows, so a
// later change of the buffer shows through each window on it.
struct Window {
    const ConstantBuffer* buffer = nullptr;
    UINT first = 0, count = kRows;

    // Nothing lies outside.
    float At(UINT row) const {
        // With first 64 and count 48 on a buffer of 80 rows, row 15 is the buffer's row 79, and
        // row 16 is inside the window but past the buffer, so it reads 0. Only y is compared,
        // because the shaders read only y.
        return buffer && row < count && first + row < buffer->rows.size() ? buffer->rows[first + row][1] : 0;
    }
};

// The sum of two rows in two slots: a shader names the first, and adds the number of the second to `zero`. On the way
// there is an array, which may be too large for registers.
struct Sum {
    std::array<UINT, 2> slots, rows;
    UINT arraySize;

    // The first slot is read with a literal row and the second with one computed in a register, so
    // both ways of indexing are declared. The array needs at least two elements, since the sum
    // goes through x0[1].
    std::string Declare() const {
        return "\n dcl_constantbuffer cb" + std::to_string(slots[0]) +
               "[96], immediateIndexed\n dcl_constantbuffer cb" + std::to_string(slots[1]) +
               "[96], dynamicIndexed\n dcl_temps 1\n dcl_indexabletemp x0[" + std::to_string(arraySize) + "], 4";
    }
    // `zero` must hold the integer 0 when the shader runs. It is read before r0.x is overwritten,
    // so it may be r0.x itself. The output must not be r0.x, which still holds the row for the
    // last instruction.
    std::string Write(const std::string& output, const std::string& zero) const {
        return "\n iadd r0.x, " + zero + ", l(" + std::to_string(rows[1]) + ")\n mov x0[1].x, cb" +
               std::to_string(slots[0]) + "[" + std::to_string(rows[0]) + "].y\n add " + output + ", x0[1].x, cb" +
               std::to_string(slots[1]) + "[r0.x].y";
    }
};

class ConstantWindows : public DrawingTest {
protected:
    // Whole numbers from 1 to 100000 keep a sum of two exact in a float, so results can be
    // compared for equality. None is 0, so a row that is there differs from one that lies outside.
    void Fill(ConstantBuffer& buffer) {
        for (auto& row : buffer.rows) row[1] = static_cast<float>(1 + UpTo(100000));
    }

    // Growing the vector can move its elements, and windows keep pointers to them, so all buffers
    // have to be added before the first one is bound.
    void AddBuffer() {
        ConstantBuffer& buffer = buffers.emplace_back();
        buffer.isDynamic = UpTo(2);
        buffer.rows.resize(16 * (1 + UpTo(5)));
        Fill(buffer);
        buffer.handle =
            device.Create(host::Buffer{.size = static_cast<UINT>(buffer.rows.size() * sizeof buffer.rows[0]),
                                       .bind = kConstants,
                                       .usage = buffer.isDynamic ? kDynamic : 0},
                          buffer.rows.data());
    }

    // The rows kept here change first, then the same rows go to the device: one time in three by a
    // copy from a new buffer, otherwise by an update or, for dynamic buffers, by mapping. Slots
    // stay bound meanwhile, so the next draw must see the new rows without another bind.
    void Change(ConstantBuffer& buffer) {
        Fill(buffer);
        if (UpTo(3) == 0) return device.ResourceCopy(buffer.handle, CreateBuffer(device, buffer.rows, kConstants));
        if (!buffer.isDynamic) return device.Update(buffer.handle, buffer.rows.data());
        std::memcpy(device.Map(buffer.handle, D3D10_DDI_MAP_WRITE_DISCARD).pData, buffer.rows.data(),
                    buffer.rows.size() * sizeof buffer.rows[0]);
        device.Unmap(buffer.handle);
    }

    void Bind(UINT stage, UINT slot) {
        Window& window = windows[stage][slot];
        // One bind in six empties the slot, whose rows then read as 0. The other members fall back
        // to their defaults, a window from row 0 over all 96.
        window = {UpTo(6) ? &buffers[UpTo(buffers.size())] : nullptr};
        const D3D10DDI_HRESOURCE handle = window.buffer ? window.buffer->handle : D3D10DDI_HRESOURCE{};
        const bool isPart = UpTo(2);
        // Parts begin and end at multiples of 16 rows, as Direct3D demands. Both numbers run from
        // 0 to 80, so a part may be empty or begin at or past the end of a small buffer.
        if (isPart) window = {window.buffer, 16 * UpTo(6), 16 * UpTo(6)};
        const auto set = [&](auto& call) {
            // Null pointers in place of the first row and the count bind the buffer as a whole.
            call(slot, 1, &handle, isPart ? &window.first : nullptr, isPart ? &window.count : nullptr);
        };
        switch (stage) {
            case kVertex:
                return set(device.VsSetConstantBuffers);
            case kHull:
                return set(device.HsSetConstantBuffers);
            case kDomain:
                return set(device.DsSetConstantBuffers);
            case kGeometry:
                return set(device.GsSetConstantBuffers);
            case kPixel:
                return set(device.PsSetConstantBuffers);
            default:
                return set(device.CsSetConstantBuffers);
        }
    }

    // Numbers go down the pipeline to two targets, and from the compute shader to a buffer.
    void SetShaders() {
        for (Sum& sum : sums) {
            // Half of the sums keep to the first 16 rows, which lie inside even the smallest
            // buffer and the smallest window that isn't empty.
            const UINT slot = UpTo(kSlots), mostRows = UpTo(2) ? kRows : 16;
            // The second slot is 1 to 13 further on, modulo 14, so it never equals the first: from
            // slot 13, a step of 13 leads to slot 12. Equal slots would be declared twice in one
            // shader.
            sum = {
                {slot, (slot + 1 + UpTo(kSlots - 1)) % kSlots}, {UpTo(mostRows), UpTo(mostRows)}, UpTo(2) ? 2u : 40u};
        }
        // The vertex number is masked with 0, which gives a zero in a register even though the
        // three vertices have different numbers.
        const host::Shader vertex = ShaderFromText(R"(
            vs_5_0
            dcl_input v0.xyzw
            dcl_input_sgv v1.x, vertex_id
            dcl_output_siv o0.xyzw, position
            dcl_output o1.x)" + sums[kVertex].Declare() +
                                                   "\n mov o0, v0\n and r0.x, v1.x, l(0)" +
                                                   sums[kVertex].Write("o1.x", "r0.x") + "\n ret");
        // The sum leaves the fork phase as a patch constant, o4.x, and the domain shader reads it
        // as vpc4.x. The only patch has the number 0, so vPrim serves as the zero here and in the
        // next two stages.
        host::Shader hull = ShaderFromText(R"(
            hs_5_0
            hs_decls
            dcl_input_control_point_count 3
            dcl_output_control_point_count 3
            dcl_tessellator_domain domain_tri
            dcl_tessellator_partitioning partitioning_integer
            dcl_tessellator_output_primitive output_triangle_cw)" +
                                           sums[kHull].Declare() + std::string(kWholeTriangle) +
                                           "\n hs_fork_phase\n dcl_input vPrim\n dcl_temps 1\n dcl_output o4.x" +
                                           sums[kHull].Write("o4.x", "vPrim") + "\n ret");
        // The domain shader reads from each control point what the vertex shader wrote, the
        // position in register 0 and the sum in register 1, so the hull shader is given the same
        // list of outputs.
        hull.outputs = vertex.outputs;
        // Positions are weighted by the place in the triangle, but the sums of the vertex and hull
        // shaders are taken as they are, into x and y, and its own goes to z.
        const host::Shader domain = ShaderFromText(R"(
            ds_5_0
            dcl_input_control_point_count 3
            dcl_tessellator_domain domain_tri
            dcl_input vPrim
            dcl_input vDomain.xyz
            dcl_input vicp[3][0].xyzw
            dcl_input vicp[3][1].x
            dcl_input vpc4.x
            dcl_output_siv o0.xyzw, position
            dcl_output o1.xyz)" + sums[kDomain].Declare() +
                                                   R"(
            mul r0, vDomain.xxxx, vicp[0][0]
            mad r0, vDomain.yyyy, vicp[1][0], r0
            mad o0, vDomain.zzzz, vicp[2][0], r0
            mov o1.x, vicp[0][1].x
            mov o1.y, vpc4.x)" + sums[kDomain].Write("o1.z", "vPrim") +
                                                   "\n ret");
        std::string geometry = R"(
            gs_5_0
            dcl_input_siv v[3][0].xyzw, position
            dcl_input v[3][1].xyz
            dcl_input vPrim
            dcl_inputprimitive triangle
            dcl_stream m0
            dcl_outputtopology trianglestrip
            dcl_output_siv o0.xyzw, position
            dcl_output o1.xyzw
            dcl_maxout 3)" + sums[kGeometry].Declare();
        // Outputs have to be written again after each emit, so every corner repeats the three
        // earlier sums and adds this stage's own in w.
        for (const char corner : {'0', '1', '2'})
            geometry += std::string("\n mov o0, v[") + corner + "][0]\n mov o1.xyz, v[0][1].xyzx" +
                        sums[kGeometry].Write("o1.w", "vPrim") + "\n emit_stream m0";
        // Constant interpolation hands over the four earlier sums without rounding. They fill the
        // first target, and the pixel shader's own sum goes to the second.
        const host::Shader pixel = ShaderFromText(R"(
            ps_5_0
            dcl_input_ps constant v1.xyzw
            dcl_input_ps_sgv constant v2.x, primitive_id
            dcl_output o0.xyzw
            dcl_output o1.xyzw)" + sums[kPixel].Declare() +
                                                  "\n mov o0, v1\n mov o1.yzw, l(0, 0, 0, 0)" +
                                                  sums[kPixel].Write("o1.x", "v2.x") + "\n ret");
        // The sum is built in r0.y because r0.x holds the row, and its float bits are stored raw.
        // One group of one thread makes the thread's number 0.
        const host::Shader compute = ShaderFromText(R"(
            cs_5_0
            dcl_uav_raw u0
            dcl_input vThreadID.x
            dcl_thread_group 1, 1, 1)" + sums[kCompute].Declare() +
                                                    sums[kCompute].Write("r0.y", "vThreadID.x") +
                                                    "\n store_raw u0.x, l(0), r0.y\n ret");
        device.VsSetShader(device.Create(vertex));
        device.HsSetShader(device.Create(hull));
        device.DsSetShader(device.Create(domain));
        device.GsSetShader(device.Create(ShaderFromText(geometry + "\n ret")));
        device.PsSetShader(device.Create(pixel));
        device.CsSetShader(device.Create(compute));
    }

    std::vector<ConstantBuffer> buffers;
    // Mirrors what is bound on the device, where all slots start empty. Only `Bind` may set
    // constant buffers, or the two would part.
    std::array<std::array<Window, kSlots>, kStages> windows{};
    std::array<Sum, kStages> sums{};
};
ON_EVERY_ADAPTER(ConstantWindows);

TEST_P(ConstantWindows, ReachEveryStage) {
    Drawing drawing(device, 1, 1, {.format = DXGI_FORMAT_R32G32B32A32_FLOAT, .bind = kTarget});
    Drawing second(device, 1, 1, {.format = DXGI_FORMAT_R32_FLOAT, .bind = kTarget});
    const D3D10DDI_HRENDERTARGETVIEW targets[] = {drawing.view, second.view};
    device.SetRenderTargets(targets, 2, 6, {}, nullptr, nullptr, 0, 0, 0, 0);
    drawing.SetVertices({{-1, 1}, {3, 1}, {-1, -3}});
    // Patch lists are numbered by their control points, so two past the one for a single point
    // means three, as the hull shader declares.
    device.IaSetTopology(D3D10_DDI_PRIMITIVE_TOPOLOGY(D3D11_DDI_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST + 2));
    const RawBuffer computed = CreateRaw(device, {0});
    device.CsSetUnorderedAccessViews(0, 1, &computed.write, nullptr);
    for (int i = 0; i < 6; ++i) AddBuffer();
    // With a late GPU, buffers change while earlier draws with their old contents may still be
    // waiting.
    if (UpTo(2)) adapter.kernel.SetGpuPace(host::Pace::Late);

    for (int draw = 0; draw < 100; ++draw) {
        // New shaders read other slots and rows while the bindings and buffers stay, so constants
        // bound long before must reach them too.
        if (draw % 10 == 0) SetShaders();
        for (UINT changes = UpTo(12); changes > 0; --changes) {
            const UINT stage = UpTo(kStages);
            if (UpTo(6) == 0)
                Change(buffers[UpTo(buffers.size())]);
            else
                Bind(stage, UpTo(3) ? sums[stage].slots[UpTo(2)] : UpTo(kSlots));
        }
        if (UpTo(6) == 0) device.Flush(0, 0);
        device.Draw(3, 0);
        device.Dispatch(1, 1, 1);
        // Reading back half of the time lets the work of several draws and changes pile up in
        // between.
        if (UpTo(2)) continue;
        const Pixels first = drawing.Picture();
        // The first target holds the sums of the vertex, hull, domain and geometry shaders in its
        // four channels, so this is the order of the stage numbers.
        const std::array<uint32_t, kStages> found = {
            first[0], first[1], first[2], first[3], second.Picture()[0], device.Contents(computed.buffer)[0]};
        for (UINT stage = 0; stage < kStages; ++stage) {
            const auto& [slots, rows, arraySize] = sums[stage];
            ASSERT_EQ(std::bit_cast<float>(found[stage]),
                      windows[stage][slots[0]].At(rows[0]) + windows[stage][slots[1]].At(rows[1]))
                << "draw " << draw << ", stage " << stage << ", rows " << rows[0] << " and " << rows[1];
        }
    }
}

// The CPU copies what a program wants in registers. No draw asks the kernel driver for it.
TEST_P(ConstantWindows, AreMappedOnceForAllDraws) {
    constexpr int kDraws = 50;
    Drawing drawing(device, 1, 1);
    drawing.SetShaders(kPassPosition, kConstantColor);
    drawing.SetVertices({{-1, 1}, {3, 1}, {-1, -3}});
    // The second buffer has 65537 entries, far more than the 4096 a shader can address. The first
    // one takes only the first color.
    const std::vector<Color> colors((1 << 16) + 1, kGreen);
    adapter.kernel.KeepCalls();
    for (const auto& [entries, usage] : {std::pair{size_t{1}, kImmutable}, {colors.size(), kDefault}}) {
        const auto size = static_cast<UINT>(entries * sizeof kGreen);
        const auto constants =
            device.Create(host::Buffer{.size = size, .bind = kConstants, .usage = usage}, colors.data());
        // Drops the calls made while creating the buffer, so that only those of the draws are
        // counted.
        adapter.kernel.TakeCalls();
        for (int i = 0; i < kDraws; ++i) {
            device.PsSetConstantBuffers(0, 1, &constants, nullptr, nullptr);
            device.Draw(3, 0);
        }
        device.CatchUp();
        // A lock for each draw would make at least 50 calls, and fewer than 25 are allowed. The
        // same buffer is bound anew each time, so binding must not cost a lock either.
        EXPECT_LT(std::ranges::count(adapter.kernel.TakeCalls(), "pfnLock2Cb"), kDraws / 2) << size;
        EXPECT_EQ(drawing.Picture(), Pixels{kGreenTexel});
    }
}

// The CPU copies what a program wants in registers, and may not get at the buffer.
TEST_P(ConstantWindows, AreNotLostInSilence) {
    Drawing drawing(device, 1, 1);
    const auto green = CreateBuffer(device, std::vector<Color>{kGreen}, kVertices);
    drawing.SetShaders(kPassPosition, kConstantColor);
    drawing.SetVertices({{-1, 1}, {3, 1}, {-1, -3}});
    struct Case {
        host::Pace pace;
        host::KernelCall failing;
    };
    using enum host::KernelCall;
    for (const auto [pace, failing] :
         {Case{host::Pace::AtOnce, Lock2}, {host::Pace::Late, Lock2}, {host::Pace::Late, SubmitCommand}}) {
        adapter.kernel.SetGpuPace(pace);
        for (int buffer = 0; buffer < 4; ++buffer) {
            const auto constants = device.Create(host::Buffer{.size = sizeof kGreen, .bind = kConstants});
            // Red shows if the draw is lost or reads wrong constants, since only the right ones
            // turn the pixel green.
            device.ClearRenderTargetView(drawing.view, kRed.data());
            device.ResourceCopy(constants, green);
            // For a failing lock, the copy is submitted beforehand. For a failing submission, it
            // stays unsubmitted, so that there is still work to submit when the failure is set.
            if (failing == Lock2) device.Flush(0, 0);
            device.PsSetConstantBuffers(0, 1, &constants, nullptr, nullptr);
            adapter.kernel.FailCall(failing, 1, E_OUTOFMEMORY);
            device.Draw(3, 0);
            const bool isTold = !device.TakeErrors().empty();
            // A failure that was not met must not hit the reading of the picture or the next
            // round, so it is withdrawn first.
            adapter.kernel.CancelFailures();
            // Either outcome will do, an error that was reported or the right color. A wrong
            // picture without an error fails.
            EXPECT_TRUE(isTold || drawing.Picture() == Pixels{kGreenTexel});
        }
    }
}

}  // namespace
