// A device with a GPU that takes as long for a shader as the test says, and an application that draws with it.
#pragma once

#include "driver/profiler/device_profiler.h"
#include "platform/played/clock.h"

#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <memory>
#include <random>
#include <vector>

class PlayedDevice final : public Profiler::ProfiledDevice {
public:
    static constexpr uint64_t kTicksPerMs = 12000;

    ~PlayedDevice() { EXPECT_EQ(timestamps, 0u) << "all go with the profiler"; }

    std::unique_ptr<Profiler::Timestamp> CreateTimestamp() override {
        if (timestamps == mostTimestamps) return nullptr;
        return std::make_unique<PlayedTimestamp>(*this);
    }
    void ChooseAgain(Profiler::TunedShader& shader) override { Choose(shader); }
    uint32_t TakeOverStencil() override { return stencilMode; }

    // What the core does when it chooses a program: modes that take a compile have to wait for it.
    void Choose(Profiler::TunedShader& shader) const {
        Profiler::ShaderModes& width = shader.width;
        const uint32_t wanted = width.Wanted();
        if (wanted == unusableWidth) width.unusable |= 1u << wanted;
        width.running = wanted == unusableWidth || wanted == compilingWidth ? width.natural : wanted;
        shader.stencil.running = shader.stencil.Wanted();
    }

    void Submit(bool isRefused = false) { batches.push_back({.isRefused = isRefused}); }

    struct Batch {
        bool isRefused = false;
    };

    uint64_t now = 0;  // of the GPU
    std::vector<Batch> batches;
    size_t batchesBehind = 0;  // that the GPU has yet to run
    size_t timestamps = 0, mostTimestamps = ~size_t{0};
    uint32_t stencilMode = 0;
    uint32_t unusableWidth = Profiler::kNoMode, compilingWidth = Profiler::kNoMode;

private:
    struct PlayedTimestamp final : Profiler::Timestamp {
        explicit PlayedTimestamp(PlayedDevice& owner) : device(owner) { ++device.timestamps; }
        ~PlayedTimestamp() override { --device.timestamps; }

        void Issue() override {
            batch = device.batches.size();
            value = device.now;
        }
        State Read(uint64_t& ticks) override {
            if (batch < device.batches.size() && device.batches[batch].isRefused) return State::Lost;
            if (batch + device.batchesBehind >= device.batches.size()) return State::Pending;
            ticks = value;
            return State::Written;
        }

        PlayedDevice& device;
        size_t batch = 0;
        uint64_t value = 0;
    };
};

struct PlayedShader {
    Profiler::TunedShader info;
    std::array<double, Profiler::kModes> ms{};  // a frame, by width
    std::array<double, 2> stencilFactor = {1, 1};
    std::vector<double> load = {1};  // of frames that follow one another, again and again
    uint32_t calls = 10;

    PlayedShader(uint32_t number, std::array<double, Profiler::kModes> itsMs, uint32_t natural,
                 Profiler::TunedShader::Kind kind = Profiler::TunedShader::Kind::Pixel)
        : info{.kind = kind, .key = {ShaderCache::Key(&number, sizeof number), number + 1000}}, ms(itsMs) {
        info.width.natural = natural;
    }
};

// Draws frames until the profiler has had the turns that the test gives it.
class PlayedApplication {
public:
    PlayedApplication(PlayedDevice& itsDevice, const Profiler::Settings& settings, const ShaderCacheHandle& cache = {})
        : device(itsDevice), profiler(itsDevice, settings, cache) {}

    void Add(PlayedShader& shader, const PlayedShader* parent = nullptr) {
        profiler.ShaderCreated(shader.info, parent ? &parent->info : nullptr);
        shaders.push_back(&shader);
    }

    void Frame(bool isRefused = false) {
        for (PlayedShader* shader : shaders) {
            if (!staysBound) Bind(*shader);
            const double noisy = std::normal_distribution(1.0, noise)(random);
            for (uint32_t i = 0; i < shader->calls; ++i)
                Draw(*shader, noisy * shader->load[frame % shader->load.size()]);
        }
        ++frame;
        device.now += otherTicks;
        device.Submit(isRefused);
        profiler.BatchEnded();
        profiler.FrameEnded();
        platform::AdvanceClock(std::chrono::milliseconds(16));
    }
    void Bind(PlayedShader& shader) {
        profiler.ShaderBound(shader.info.kind, &shader.info);
        device.Choose(shader.info);
    }
    void Frames(uint32_t count) {
        for (uint32_t i = 0; i < count; ++i) Frame();
    }

    PlayedDevice& device;
    Profiler::DeviceProfiler profiler;
    std::vector<PlayedShader*> shaders;
    std::mt19937 random{1};
    double noise = 0;
    uint32_t frame = 0;
    uint64_t otherTicks = 0;  // of a frame, that nobody measures
    bool staysBound = false;  // what the test has bound
    uint32_t reportedCalls = 0;

private:
    void Draw(const PlayedShader& shader, double factor) {
        const bool isReported = profiler.WantsCalls(shader.info.kind);
        reportedCalls += isReported;
        if (isReported) profiler.BeginCall(shader.info.kind);
        const Profiler::TunedShader& info = shader.info;
        if (info.stencil.running < shader.stencilFactor.size()) factor *= shader.stencilFactor[info.stencil.running];
        factor *= shader.ms[info.width.running] / shader.calls;
        device.now += static_cast<uint64_t>(factor * PlayedDevice::kTicksPerMs);
        if (isReported) profiler.EndCall();
    }
};
