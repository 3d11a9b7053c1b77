// A user's own folder: adapters that open while it is there keep their shaders in it.
#pragma once

#include "platform/played/process.h"
#include "tests/platform/processes.h"

class CacheFolder {
public:
    CacheFolder() {
        platform::CreateFolder(u"C:\\me\\Local");
        platform::SetEnvironmentVariable(u"LocalAppData", u"C:\\me\\Local");
    }
    ~CacheFolder() { platform::SetEnvironmentVariable(u"LocalAppData", u""); }
    CacheFolder(const CacheFolder&) = delete;

private:
    const TestDrive drive_;
};
