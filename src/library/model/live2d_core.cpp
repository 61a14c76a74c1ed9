#include "model/live2d_core.h"

#include <string>

#include "core/log.h"

namespace library {

int CheckLive2DFunctions(const std::function<void*(const char* name)>& find) {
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
    for (const auto& function : functions)
        if (!find(function.name)) {
            LogFormat("Error : Live2D API _%s@%d%sを取得できませんでした", function.name, function.argumentBytes,
                      std::string(function.tabs, '\t'));
            return -1;
        }
    return 0;
}

}  // namespace library
