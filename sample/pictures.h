// The sample game's images. Each function draws one group and saves it under the data folder.
#pragma once
#include <string>

namespace sample {

void DrawTiles(const std::string& folder);
void DrawPeople(const std::string& folder);
void DrawWindows(const std::string& folder);
void DrawScenes(const std::string& folder);

}  // namespace sample
