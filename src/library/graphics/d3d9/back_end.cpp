// Direct3D 9: the way for graphics cards that know no more than OpenGL 2.1. It draws the same, but that some turned
// pictures lie about other middles.
#include <cmath>

#include "graphics/hardware/bodies.h"

namespace library {

static void DrawTurned(Graph& graph, Ink ink, const Turn& turn) {
    const PointF at = turn.at;
    if (turn.fast || ink.smooth || turn.scale.x != 1 || at.x != std::trunc(at.x) || at.y != std::trunc(at.y))
        return hardware::DrawTurned(graph, ink, turn);
    // Pixels fall on the screen's; a picture with an odd side turns about the middle of one.
    const auto [width, height] = graph.size;
    const bool oddWidth = width % 2, oddHeight = height % 2;
    hardware::Placing placing = {at, {float(width) * .5f, float(height) * .5f}};
    if (oddWidth || oddHeight) placing.centre = {at.x + .5f, at.y + .5f};
    if (oddWidth != oddHeight) (oddWidth ? placing.half.y : placing.half.x) -= .5f;
    hardware::DrawTurned(graph, ink, turn, placing);
}

static constexpr BackEnd MakeTable() {
    BackEnd table = hardware::SharedBodies;
    table.open = [](bool cardOnly) { return hardware::Open(true, cardOnly); };
    table.drawTurned = DrawTurned;
    return table;
}
constinit const BackEnd D3D9BackEnd = MakeTable();

}  // namespace library
