// Applications create on threads of their own what another one draws with at the same time.
#include "tests/colors.h"
#include "tests/driver/draw/pictures/drawing_test.h"

#include <mutex>
#include <thread>

namespace {

constexpr UINT kSide = 16;

// Made on one thread and drawn with on another. The handles travel together with the texel that
// they must produce.
struct Things {
    D3D10DDI_HSHADERRESOURCEVIEW view;
    D3D10DDI_HRESOURCE constants;
    D3D10DDI_HSHADER shader;
    D3D10DDI_HBLENDSTATE blend;
    uint32_t texel;  // what is drawn with them
};

class Creation : public DrawingTest {
protected:
    // The texel is a sum of what each of them says.
    Things Create(uint32_t number) {
        // Each part has ten bits of its own, as numbers stay below 1024. For number 5, the texture
        // gives 5242880, the constant 5120 and the shader 5, in sum 5248005, so a mixed-up object
        // changes the texel.
        const std::vector<uint32_t> texels(kSide * kSide, number << 20);
        const D3D10_DDIARG_SUBRESOURCE_UP contents{texels.data(), 4 * kSide, 0};
        const auto texture = device.Create(
            host::Texture{.width = kSide, .height = kSide, .format = DXGI_FORMAT_R32_UINT, .bind = kSampled},
            {&contents, 1});
        return {.view = device.Create(host::ShaderResourceView{texture}),
                .constants = CreateBuffer(device, std::vector<uint32_t>{number << 10, 0, 0, 0}, kConstants),
                .shader = device.Create(ShaderFromText(R"(
                    ps_5_0
                    dcl_constantbuffer cb0[1], immediateIndexed
                    dcl_resource_texture2d (uint,uint,uint,uint) t0
                    dcl_input_ps_siv linear noperspective v0.xy, position
                    dcl_output o0.xyzw
                    ftou r0.xy, v0.xyxx
                    mov r0.zw, l(0)
                    ld r0, r0, t0
                    iadd r0.x, r0.x, cb0[0].x
                    iadd o0, r0.xxxx, l()" + std::to_string(number) +
                                                       ")\n ret")),
                .blend = device.Create(host::kDefaultBlend),
                .texel = number << 20 | number << 10 | number};
    }
};
ON_EVERY_ADAPTER(Creation);

TEST_P(Creation, GoesOnWhileOthersDraw) {
    // Thread number times 30 plus the index gives each set its own number, from 0 to 89.
    constexpr uint32_t kThreads = 3, kEach = 30;
    std::mutex mutex;
    std::vector<Things> created;
    std::vector<std::thread> threads;
    for (uint32_t thread = 0; thread < kThreads; ++thread) {
        // The thread number is captured by value, since the loop goes on changing its variable
        // while the thread runs.
        threads.emplace_back([&, thread] {
            for (uint32_t i = 0; i < kEach; ++i) {
                const Things things = Create(thread * kEach + i);
                // The lock is taken after creating, so creations can overlap with each other and
                // with the draws, and only the list is guarded.
                const std::scoped_lock lock(mutex);
                created.push_back(things);
            }
        });
    }
    Drawing drawing(device, kSide, kSide, {.format = DXGI_FORMAT_R32_UINT, .bind = kTarget});
    drawing.SetRectangle(-1, 1, 1, -1);
    device.VsSetShader(device.Create(ShaderFromText(kPassPosition)));
    for (uint32_t drawn = 0; drawn < kThreads * kEach;) {
        std::vector<Things> ready;
        {
            const std::scoped_lock lock(mutex);
            // Swapping empties the shared list at once, so the lock is not held while drawing.
            ready.swap(created);
        }
        if (ready.empty()) std::this_thread::yield();
        for (const Things& things : ready) {
            device.PsSetShaderResources(0, 1, &things.view);
            device.PsSetConstantBuffers(0, 1, &things.constants, nullptr, nullptr);
            device.PsSetShader(things.shader);
            device.SetBlendState(things.blend, kRed.data(), ~0u);
            device.Draw(6, 0);
            EXPECT_THAT(drawing.Picture(), testing::Each(things.texel));
            ++drawn;
            // Destroying right after use mixes the release of shaders and buffers with the
            // creation of others on the threads.
            device.Destroy(things.shader);
            device.Destroy(things.constants);
        }
    }
    // All sets have been drawn by now, but a thread may still be leaving its loop. It must end
    // before the mutex and the list do, and a thread that is not joined would end the program.
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
