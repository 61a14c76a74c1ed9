#include "platform/font_substitutes.h"

#include <fontconfig/fontconfig.h>

#include <algorithm>

namespace platform {

static constexpr Substitute Substitutes[] = {
    {"MS Gothic|ＭＳ ゴシック|MS ゴシック", "IPAGothic|Noto Sans Mono CJK JP", "ja"},
    {"MS PGothic|ＭＳ Ｐゴシック|MS Pゴシック|MS UI Gothic", "IPAPGothic|Noto Sans CJK JP|IPAGothic", "ja"},
    {"Meiryo|メイリオ|Meiryo UI|Yu Gothic|游ゴシック|Yu Gothic UI", "Noto Sans CJK JP|IPAPGothic|IPAGothic", "ja"},
    {"MS Mincho|ＭＳ 明朝|MS 明朝", "IPAMincho|Noto Serif CJK JP|IPAGothic|Noto Sans CJK JP", "ja"},
    {"MS PMincho|ＭＳ Ｐ明朝|MS P明朝|Yu Mincho|游明朝", "IPAPMincho|Noto Serif CJK JP|IPAPGothic|Noto Sans CJK JP",
     "ja"},
    {"Malgun Gothic|맑은 고딕|Gulim|굴림|Dotum|돋움", "Noto Sans CJK KR", "ko"},
    {"Batang|바탕|Gungsuh|궁서", "Noto Serif CJK KR|Noto Sans CJK KR", "ko"},
    {"Microsoft JhengHei|微軟正黑體", "Noto Sans CJK TC", "zh-tw"},
    {"PMingLiU|新細明體|MingLiU|細明體", "Noto Serif CJK TC|Noto Sans CJK TC", "zh-tw"},
    {"Microsoft YaHei|微软雅黑|SimHei|黑体", "Noto Sans CJK SC", "zh-cn"},
    {"SimSun|宋体|NSimSun|新宋体|SimSun-ExtB|中易宋体|KaiTi|楷体", "Noto Serif CJK SC|Noto Sans CJK SC", "zh-cn"},
    {"Arial|Segoe UI|Tahoma|Verdana|Microsoft Sans Serif|MS Sans Serif|System",
     "Liberation Sans|Nimbus Sans|DejaVu Sans", "ja"},
    {"Times New Roman|MS Serif|Georgia", "Liberation Serif|Nimbus Roman|DejaVu Serif", "ja"},
    {"Courier New|Consolas", "Liberation Mono|DejaVu Sans Mono", "ja"},
};

bool SameName(const char* a, const char* b) {
    return FcStrCmpIgnoreCase(reinterpret_cast<const FcChar8*>(a), reinterpret_cast<const FcChar8*>(b)) == 0;
}

const Substitute* FindSubstitute(const std::string& name) {
    auto row = std::ranges::find_if(Substitutes, [&](const Substitute& substitute) {
        return std::ranges::any_of(SplitNames(substitute.names),
                                   [&](const std::string& one) { return SameName(one.c_str(), name.c_str()); });
    });
    return row == std::end(Substitutes) ? nullptr : row;
}

}  // namespace platform
