// A user's cache folder, and shaders with known contents to put into it.
#pragma once

#include "driver/shadercache/shader_cache.h"
#include "platform/played/file.h"
#include "platform/played/process.h"
#include "tests/platform/processes.h"

#include <gtest/gtest.h>

#include <fstream>
#include <string>
#include <vector>

class CacheTest : public testing::Test {
protected:
    using Settings = ShaderCacheSettings;
    static constexpr Settings kDeviceSettings{.eviction = Settings::Eviction::LeastRecentlyUsed};
    static constexpr ShaderCache::DeviceIdentifier kDevice{0x1234, 1, {0, 2, 0}};

    CacheTest() {
        platform::CreateFolder(u"C:\\Users\\me\\AppData\\Local");
        platform::SetEnvironmentVariable(u"LocalAppData", u"C:\\Users\\me\\AppData\\Local");
    }

    static ShaderCacheHandle Open(const Settings& settings = kDeviceSettings, ApiClient client = ApiClient::D3D11) {
        ShaderCacheHandle handle;
        handle.Open(kDevice, client, u"game", settings);
        return handle;
    }

    static ShaderCache::Key KeyOf(uint32_t number) { return {&number, sizeof number}; }

    // Compresses to about half its size.
    static ShaderCache::Buffer Shader(uint32_t number, uint32_t size = 600) {
        ShaderCache::Buffer shader(size);
        for (uint32_t state = number; std::byte & byte : shader.Bytes()) {
            state = state * 1664525 + 1013904223;
            byte = static_cast<std::byte>(state >> 28);
        }
        return shader;
    }

    static bool Store(const ShaderCacheHandle& cache, uint32_t number) {
        return cache.StoreShader(KeyOf(number), Shader(number)).get();
    }

    // Finds the shader that was stored, and no other.
    static bool Finds(const ShaderCacheHandle& cache, uint32_t number) {
        ShaderCache::Buffer found;
        return cache.FindShader(KeyOf(number), found) && found == Shader(number);
    }

    static constexpr char16_t kFolder[] = u"C:\\Users\\me\\AppData\\LocalLow\\Kalvo\\ShaderCache";

    // The one cache file.
    static std::string FilePath() { return platform::NativePath(kFolder + (u'\\' + platform::FilesIn(kFolder).at(0))); }
    static std::string ReadFile() {
        std::ifstream file(FilePath(), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    static void WriteFile(const std::string& bytes) {
        std::ofstream(FilePath(), std::ios::binary).write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    }

    TestDrive drive;
};
