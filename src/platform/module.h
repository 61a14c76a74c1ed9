// Shared objects that are loaded while the program runs.
#pragma once
#include <memory>
#include <string_view>

namespace platform {

class Module {
public:
    // Looks beside the program first, then where the system keeps its libraries. Null when there is none.
    static std::unique_ptr<Module> Open(std::string_view name);
    ~Module();

    void* Find(const char* symbol) const;  // null when it has none of that name

private:
    explicit Module(void* handle) : handle(handle) {}
    void* handle;
};

}  // namespace platform
