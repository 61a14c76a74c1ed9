// Indices of the base tiles in "Tiles/Town.png", which has eight tiles per row.
#pragma once

namespace sample {

// clang-format off
enum Tile {
    Meadow, Blossoms, HighGrass, Trunk, TreeTop, FenceHorizontal, SignPost, HouseWall,
    HouseWindow, RoofLeft, RoofMiddle, RoofRight, RidgeLeft, RidgeMiddle, RidgeRight, WoodFloor,
    RoomWall, ShopCounter, BookShelf, BedHeadLeft, TableFront, Planks, BackRail, StoneStep,
    Meadow2, Meadow3, FenceVertical, BedHeadRight, BedFootLeft, BedFootRight, TableBack, UpperWall,
    UpperWindow, UpperRoomWall, FrontRail, Pile, Mat, MusicBoxOnTable, TileCount
};
// clang-format on

}  // namespace sample
