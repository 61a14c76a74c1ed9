// Loads the Live2D core library, which its vendor supplies to game developers. If your program ships the core library,
// you can look up its functions by name. It is not an error if the core library is missing.
#pragma once
#include <functional>
#include <memory>
#include <string_view>

#include "library/core/handles.h"

namespace library {

// Loads the core library; call it after the graphics system has started. Returns false if the core library is missing
// or lacks a required function, or if the software renderer is in use.
bool StartLive2D();
void EndLive2D();
// Sets the core library's path; call it before StartLive2D. By default it is loaded from the executable's folder.
void SetLive2DLibrary(std::string_view path);
void* FindLive2DFunction(const char* name);  // returns null if the function is not found

struct Live2DModel {
    static constexpr HandleType Type = HandleType::Live2DModel;
    std::shared_ptr<void> model;  // your model data, released when the handle is deleted
};

// Returns whether `find` resolves every required function. Logs the first one that is missing.
bool HasLive2DFunctions(const std::function<void*(const char* name)>& find);

}  // namespace library
