// An RAII wrapper that deletes a library handle when it is destroyed.
#pragma once
#include <utility>

#include "library/core/handles.h"

namespace library {

class OwnedHandle {
public:
    OwnedHandle(int handle = -1) : handle(handle) {}
    OwnedHandle(OwnedHandle&& other) noexcept : handle(std::exchange(other.handle, -1)) {}
    OwnedHandle& operator=(OwnedHandle other) noexcept {
        std::swap(handle, other.handle);
        return *this;
    }
    ~OwnedHandle() {
        if (handle >= 0) DeleteHandle(handle);
    }
    operator int() const { return handle; }  // -1 if empty

private:
    int handle;
};

}  // namespace library
