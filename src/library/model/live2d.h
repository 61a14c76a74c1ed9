// Loads the Live2D core library, which its vendor supplies to game developers. A program that ships it looks up its
// functions by name. It is not an error if the library is missing.
#pragma once
#include <functional>
#include <memory>
#include <string_view>

#include "library/core/handles.h"

namespace library {

// Loads the library; call it after the graphics system has started. Returns false if the library is missing or lacks a
// required function, or if the software renderer is in use.
bool StartLive2D();
void EndLive2D();
// Sets the library's path; call it before StartLive2D. By default the library is looked for next to the executable.
void SetLive2DLibrary(std::string_view path);
void* FindLive2DFunction(const char* name);  // returns null if the function is not found

struct Live2DModel {
    static constexpr HandleType Type = HandleType::Live2DModel;
    std::shared_ptr<void> model;  // your model data, released when the handle is deleted
};

// Returns whether `find` resolves every required function. Logs the first one that is missing.
bool HasLive2DFunctions(const std::function<void*(const char* name)>& find);

}  // namespace library
