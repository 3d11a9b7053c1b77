// Opens the surface-layout library as the driver does: the module beside the test, through its exports.
#pragma once

#include "companions/surface_layout.h"
#include "platform/module.h"
#include "platform/process.h"

#include <gtest/gtest.h>

#include <memory>

class LayoutLibrary : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(module_);
        const auto initialize = module_.Find<PfnInitializePml>(kInitializePml);
        // TearDown calls this export without checking it, so its presence is settled here.
        ASSERT_TRUE(initialize && module_.Find(kPmlAdapterDestroy));
        SurfaceLayoutInit init{};
        init.clientKind = kLayoutClientDirect3D;
        initialize(&init, &client_);
        ASSERT_TRUE(client_);
    }

    void TearDown() override {
        // TearDown runs even when an assertion ended SetUp early, and then there may be no client
        // to destroy. The client goes in by address because destroying it also clears the pointer.
        if (!client_) return;
        module_.Find<PfnPmlAdapterDestroy>(kPmlAdapterDestroy)(&client_);
        EXPECT_FALSE(client_);
    }

    platform::Module module_ = platform::Module::Load(platform::ExecutablePath().parent_path() / kSurfaceLayoutLibrary);
    SurfaceLayoutClient* client_ = nullptr;
};
