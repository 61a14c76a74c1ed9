// Shared objects that are loaded while the program runs.
#pragma once
#include <memory>
#include <string_view>

#include "platform/result.h"

namespace platform {

class Module {
public:
    // Looks where the linker told the program to look, and where the system keeps its libraries. The fault names what
    // is missing: the module, or a library that it stands on.
    static Result<std::unique_ptr<Module>> Open(std::string_view name);
    // For one that is given away with the program: looks beside it first. That may be a game's folder.
    static Result<std::unique_ptr<Module>> OpenOwn(std::string_view name);
    ~Module();

    void* Find(const char* symbol) const;  // null when it has none of that name

private:
    explicit Module(void* handle) : handle(handle) {}
    void* handle;
};

}  // namespace platform
