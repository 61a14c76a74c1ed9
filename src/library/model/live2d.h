// The core library of Live2D models, which its vendor gives to those who make games with it. A program that has it
// calls its functions by name; a machine without it is no error.
#pragma once
#include <functional>
#include <memory>
#include <string_view>

#include "library/core/handles.h"

namespace library {

bool StartLive2D();  // the graphics run by then; false: there is no such library, or software drawing
void EndLive2D();
void SetLive2DLibrary(std::string_view path);  // before the start; else it is looked for beside the program
void* FindLive2DFunction(const char* name);    // null when it isn't there

struct Live2DModel {
    static constexpr HandleType Type = HandleType::Live2DModel;
    std::shared_ptr<void> model;  // the program's; it goes with the handle
};

// Asks `find` for all functions that the library must have; the first one that is missing is logged.
bool HasLive2DFunctions(const std::function<void*(const char* name)>& find);

}  // namespace library
