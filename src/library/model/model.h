// Handle types of 3D and Live2D models, and their part in the life of the graphics. The games that this program plays
// show no models: none is ever made, so every call here finds nothing to do and succeeds.
#pragma once

namespace library {

int Model_InitializeModelSystem();  // the graphics run by then
int Model_TerminateModelSystem();

int Live2D_InitializeModelSystem();  // looks for the core library; a machine without it is no error
int Live2D_TerminateModelSystem();

int Model_DrawPendingModel();  // before a frame is shown
int Model_DeleteAllModels();
int Model_DeleteAllModelBases();
int Live2D_DeleteAllModels();

int Model_CreateAllVertexBuffers();  // around a new device
int Model_ReleaseAllVertexBuffers();

}  // namespace library
