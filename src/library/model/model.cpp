#include "model/model.h"

#include <memory>

#include "core/handles.h"
#include "core/log.h"
#include "graphics/hooks.h"
#include "model/live2d_core.h"
#include "platform/module.h"

namespace library {
namespace {

constexpr int MaximumModels = 32768;  // of each type

struct ModelBase {
    static constexpr HandleType Type = HandleType::ModelBase;
};
struct Model {
    static constexpr HandleType Type = HandleType::Model;
};
struct Live2DModel {
    static constexpr HandleType Type = HandleType::Live2DModel;
};

std::unique_ptr<platform::Module> live2DCore;

int DeleteAll() {
    Live2D_DeleteAllModels();
    Model_DeleteAllModels();
    Model_DeleteAllModelBases();
    return 0;
}

}  // namespace

int Model_InitializeModelSystem() {
    InitHandleType<ModelBase>(HandleType::ModelBase, MaximumModels, "ModelBase");
    InitHandleType<Model>(HandleType::Model, MaximumModels, "Model");
    SetModelHooks({.drawPending = Model_DrawPendingModel, .deleteAll = DeleteAll});
    return 0;
}

int Model_TerminateModelSystem() {
    SetModelHooks({});
    TerminateHandleType(HandleType::Model);
    TerminateHandleType(HandleType::ModelBase);
    return 0;
}

int Live2D_InitializeModelSystem() {
    if (live2DCore) return 0;
    live2DCore = platform::Module::Open("Live2DCubismCore.dll");
    if (!live2DCore) return -1;
    LogFormat("Live2DCubismCore.dll の読み込みに成功しました");
    if (CheckLive2DFunctions([](const char* name) { return live2DCore->Find(name); }) < 0) {
        live2DCore.reset();
        return -1;
    }
    InitHandleType<Live2DModel>(HandleType::Live2DModel, MaximumModels, "Live2DModel");
    return 0;
}

int Live2D_TerminateModelSystem() {
    TerminateHandleType(HandleType::Live2DModel);
    live2DCore.reset();
    return 0;
}

int Model_DrawPendingModel() { return 0; }
int Model_DeleteAllModels() { return DeleteHandlesOfType(HandleType::Model); }
int Model_DeleteAllModelBases() { return DeleteHandlesOfType(HandleType::ModelBase); }
int Live2D_DeleteAllModels() { return DeleteHandlesOfType(HandleType::Live2DModel); }

int Model_CreateAllVertexBuffers() { return 0; }
int Model_ReleaseAllVertexBuffers() { return 0; }

}  // namespace library
