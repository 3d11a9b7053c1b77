/*
 * Loads shared libraries through the dynamic linker and finds their entries by plain name. A
 * module is either empty or holds one dlopen handle, which a move passes on and the destructor
 * closes. Loading from contents first asks NameOfCopy for a path and then takes the same way as
 * loading by path. The build number is read from the mapped image, so only a loaded library has
 * one.
 */
#include "platform/module.h"

#include "platform/library_copies.h"
#include "platform/played/file.h"

#include <dlfcn.h>
#include <link.h>

#include <algorithm>
#include <cstring>
#include <utility>

namespace platform {
namespace {

// "_Name@8" is the decorated form of Name; exports here keep the plain one.
std::string Undecorated(std::string_view name) {
    const size_t at = name.rfind('@');
    // In "_Name@8" the sign is at 5, so the 4 characters from 1 on remain. The leading underscore
    // keeps the position at 1 or more, so the length can't wrap.
    if (name.starts_with('_') && at != std::string_view::npos) name = name.substr(1, at - 1);
    return std::string(name);
}

// The linker's note that names a build; 0 if it is none of these notes.
uint64_t BuildIn(std::span<const std::byte> notes) {
    // Name and content each fill up to a multiple of 4: 5 bytes take 8.
    const auto padded = [](size_t size) { return (size + 3) & ~size_t{3}; };
    ElfW(Nhdr) note;
    while (notes.size() >= sizeof note) {
        std::memcpy(&note, notes.data(), sizeof note);
        const size_t contentAt = sizeof note + padded(note.n_namesz);
        uint64_t build;
        if (note.n_type == NT_GNU_BUILD_ID && contentAt + sizeof build <= notes.size()) {
            std::memcpy(&build, notes.data() + contentAt, sizeof build);
            return build;
        }
        // A note that claims more than is left ends the loop instead of leaving the span.
        notes = notes.subspan(std::min(contentAt + padded(note.n_descsz), notes.size()));
    }
    return 0;
}

}  // namespace

Module::~Module() {
    if (handle_) dlclose(handle_);
}

Module::Module(Module&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}

Module& Module::operator=(Module&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
}

Module Module::Load(const std::string& path) {
    Module module;
    // Without a slash dlopen would search the library folders, so only an absolute path gets
    // there; an empty one leaves the module empty.
    if (path.starts_with('/')) module.handle_ = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    return module;
}

Module Module::Load(const std::u16string& path, std::span<const std::byte> contents) {
    return Load(NameOfCopy(NativePath(path), contents));
}

uint64_t Module::Build() const {
    link_map* library;
    if (!handle_ || dlinfo(handle_, RTLD_DI_LINKMAP, &library) != 0) return 0;
    const auto* const image = reinterpret_cast<const std::byte*>(library->l_addr);
    const auto& header = *reinterpret_cast<const ElfW(Ehdr)*>(image);
    const auto* const parts = reinterpret_cast<const ElfW(Phdr)*>(image + header.e_phoff);
    uint64_t build = 0;
    for (size_t i = 0; i < header.e_phnum && build == 0; ++i)
        if (parts[i].p_type == PT_NOTE) build = BuildIn({image + parts[i].p_vaddr, parts[i].p_memsz});
    return build;
}

void* Module::Find(std::string_view decoratedName) const {
    return handle_ ? dlsym(handle_, Undecorated(decoratedName).c_str()) : nullptr;
}

}  // namespace platform
