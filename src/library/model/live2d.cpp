#include "library/model/live2d.h"

#include <string>

#include "library/core/log.h"
#include "library/graphics/screens.h"
#include "platform/module.h"

namespace library {

static std::string path;
static std::unique_ptr<platform::Module> core;

void SetLive2DLibrary(std::string_view where) { path = where; }
void* FindLive2DFunction(const char* name) { return core ? core->Find(name) : nullptr; }

// The core library's file name depends on the platform that it was built for.
static std::unique_ptr<platform::Module> OpenCore() {
    if (!path.empty()) return platform::Module::OpenBundled(path).ValueOr(nullptr);
    auto found = platform::Module::OpenBundled("Live2DCubismCore.dll");
    return (found ? std::move(found) : platform::Module::OpenBundled("libLive2DCubismCore.so")).ValueOr(nullptr);
}

bool StartLive2D() {
    if (core) return true;
    if (!UsesGpu()) return false;
    core = OpenCore();
    if (!core) {
        if (!path.empty()) LogFormat("The Live2D library can't be loaded");
        return false;
    }
    LogFormat("The Live2D library is loaded");
    if (!HasLive2DFunctions(FindLive2DFunction)) {
        core.reset();
        return false;
    }
    StartHandles<Live2DModel>(32768, "Live2DModel");
    return true;
}

void EndLive2D() {
    EndHandles(HandleType::Live2DModel);
    core.reset();
}

bool HasLive2DFunctions(const std::function<void*(const char* name)>& find) {
    static constexpr const char* names[] = {
        "csmGetVersion",
        "csmGetLatestMocVersion",
        "csmGetMocVersion",
        "csmGetLogFunction",
        "csmSetLogFunction",
        "csmReviveMocInPlace",
        "csmGetSizeofModel",
        "csmInitializeModelInPlace",
        "csmUpdateModel",
        "csmReadCanvasInfo",
        "csmGetParameterCount",
        "csmGetParameterIds",
        "csmGetParameterMinimumValues",
        "csmGetParameterMaximumValues",
        "csmGetParameterDefaultValues",
        "csmGetParameterValues",
        "csmGetPartCount",
        "csmGetPartIds",
        "csmGetPartOpacities",
        "csmGetPartParentPartIndices",
        "csmGetDrawableCount",
        "csmGetDrawableIds",
        "csmGetDrawableConstantFlags",
        "csmGetDrawableDynamicFlags",
        "csmGetDrawableTextureIndices",
        "csmGetDrawableDrawOrders",
        "csmGetDrawableRenderOrders",
        "csmGetDrawableOpacities",
        "csmGetDrawableMaskCounts",
        "csmGetDrawableMasks",
        "csmGetDrawableVertexCounts",
        "csmGetDrawableVertexPositions",
        "csmGetDrawableVertexUvs",
        "csmGetDrawableIndexCounts",
        "csmGetDrawableIndices",
        "csmResetDrawableDynamicFlags",
    };
    for (const char* name : names) {
        if (find(name)) continue;
        LogFormat("The Live2D library lacks the function %s", name);
        return false;
    }
    return true;
}

}  // namespace library
