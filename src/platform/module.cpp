#include "platform/module.h"

#include <dlfcn.h>

#include <filesystem>
#include <string>

#include "platform/system.h"

namespace platform {

Result<std::unique_ptr<Module>> Module::Open(std::string_view name) {
    // Equivalent to dlopen, which sanitizers replace with a version that ignores this program's run path.
    void* handle = dlmopen(LM_ID_BASE, std::string(name).c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!handle) return Error{dlerror()};
    return std::unique_ptr<Module>(new Module(handle));
}

Result<std::unique_ptr<Module>> Module::OpenBundled(std::string_view name) {
    const std::string bundledPath = std::filesystem::path(ExecutablePath()).parent_path() / name;
    std::error_code error;
    return Open(std::filesystem::exists(bundledPath, error) ? bundledPath : name);
}

Module::~Module() { dlclose(handle); }

void* Module::Find(const char* symbol) const { return dlsym(handle, symbol); }

}  // namespace platform
