// The pictures of the sample game. Each function draws some and saves them below the data folder.
#pragma once
#include <string>

namespace sample {

void DrawTiles(const std::string& folder);
void DrawPeople(const std::string& folder);
void DrawWindows(const std::string& folder);
void DrawScenes(const std::string& folder);

}  // namespace sample
