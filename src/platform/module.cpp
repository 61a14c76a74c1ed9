#include "platform/module.h"

#include <dlfcn.h>

#include <filesystem>
#include <string>

#include "platform/system.h"

namespace platform {

std::unique_ptr<Module> Module::Open(std::string_view name) {
    const auto beside = std::filesystem::path(ProgramFile()).parent_path() / name;
    void* handle = dlopen(beside.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!handle) handle = dlopen(std::string(name).c_str(), RTLD_NOW | RTLD_LOCAL);
    return std::unique_ptr<Module>(handle ? new Module(handle) : nullptr);
}

Module::~Module() { dlclose(handle); }

void* Module::Find(const char* symbol) const { return dlsym(handle, symbol); }

}  // namespace platform
