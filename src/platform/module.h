// Shared objects loaded at run time.
#pragma once
#include <memory>
#include <string_view>

#include "platform/result.h"

namespace platform {

class Module {
public:
    // Searches the program's run path and the system's library folders. The error names what is missing: the module or
    // one of its dependencies.
    static Result<std::unique_ptr<Module>> Open(std::string_view name);
    // Opens a module distributed with the program. Looks first next to the executable, which may be in a game folder.
    static Result<std::unique_ptr<Module>> OpenBundled(std::string_view name);
    ~Module();

    void* Find(const char* symbol) const;  // returns null if there is no such symbol

private:
    explicit Module(void* handle) : handle(handle) {}
    void* handle;
};

}  // namespace platform
