// System texts. The program's own texts are Japanese and pass TranslateMsg on their way to the player, so that the
// language is chosen in one place. Constant data: serves every thread.
#pragma once
#include <atomic>
#include <string_view>

namespace varn {

inline std::atomic<int> DisplayLanguage = 1;  // 0 Japanese, 1 English
inline std::atomic<int> CharSetIndex = 1;     // the game's character set, as "Game.dat" names it

// The text in the language of display; "<ERROR STRING>" for a text that the catalogue lacks. Formats keep their
// placeholders. The result stays valid for good and ends with a 0.
std::string_view TranslateMsg(std::string_view japanese);

// The Windows code page of the game's texts, where they are not UTF-8; 0 is that of the system.
int GetGameCodePage();

}  // namespace varn
