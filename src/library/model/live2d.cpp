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

// Its vendor names it by the system that it is for.
static std::unique_ptr<platform::Module> OpenCore() {
    if (!path.empty()) return platform::Module::Open(path);
    auto found = platform::Module::Open("Live2DCubismCore.dll");
    return found ? std::move(found) : platform::Module::Open("libLive2DCubismCore.so");
}

bool StartLive2D() {
    if (core) return true;
    if (!DrawsOnDevice()) return false;
    core = OpenCore();
    if (!core) {
        if (!path.empty()) LogFormat("Live2DCubismCore.dll の読み込みに失敗しました");
        return false;
    }
    LogFormat("Live2DCubismCore.dll の読み込みに成功しました");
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
    static constexpr struct {
        const char* name;
        int argumentBytes;
        int tabs;  // that line the log up
    } functions[] = {
        {"csmGetVersion", 0, 5},
        {"csmGetLatestMocVersion", 0, 3},
        {"csmGetMocVersion", 8, 4},
        {"csmGetLogFunction", 0, 4},
        {"csmSetLogFunction", 4, 4},
        {"csmReviveMocInPlace", 8, 4},
        {"csmGetSizeofModel", 4, 4},
        {"csmInitializeModelInPlace", 12, 2},
        {"csmUpdateModel", 4, 5},
        {"csmReadCanvasInfo", 16, 4},
        {"csmGetParameterCount", 4, 3},
        {"csmGetParameterIds", 4, 4},
        {"csmGetParameterMinimumValues", 4, 1},
        {"csmGetParameterMaximumValues", 4, 1},
        {"csmGetParameterDefaultValues", 4, 1},
        {"csmGetParameterValues", 4, 3},
        {"csmGetPartCount", 4, 5},
        {"csmGetPartIds", 4, 5},
        {"csmGetPartOpacities", 4, 4},
        {"csmGetPartParentPartIndices", 4, 2},
        {"csmGetDrawableCount", 4, 4},
        {"csmGetDrawableIds", 4, 4},
        {"csmGetDrawableConstantFlags", 4, 2},
        {"csmGetDrawableDynamicFlags", 4, 2},
        {"csmGetDrawableTextureIndices", 4, 1},
        {"csmGetDrawableDrawOrders", 4, 2},
        {"csmGetDrawableRenderOrders", 4, 2},
        {"csmGetDrawableOpacities", 4, 3},
        {"csmGetDrawableMaskCounts", 4, 2},
        {"csmGetDrawableMasks", 4, 4},
        {"csmGetDrawableVertexCounts", 4, 2},
        {"csmGetDrawableVertexPositions", 4, 1},
        {"csmGetDrawableVertexUvs", 4, 3},
        {"csmGetDrawableIndexCounts", 4, 2},
        {"csmGetDrawableIndices", 4, 3},
        {"csmResetDrawableDynamicFlags", 4, 1},
    };
    for (const auto& function : functions) {
        if (find(function.name)) continue;
        LogFormat("Error : Live2D API _%s@%d%sを取得できませんでした", function.name, function.argumentBytes,
                  std::string(size_t(function.tabs), '\t'));
        return false;
    }
    return true;
}

}  // namespace library
