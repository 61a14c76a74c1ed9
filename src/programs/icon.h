// The program's icon: a treasure chest, the same as in desktop/varn.svg.
#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

constexpr int IconSide = 64;

inline std::vector<uint32_t> DrawIcon() {  // returns the pixels as 0xAARRGGBB
    constexpr std::string_view Sketch =
        "................"
        "....dddddddd...."
        "..ddlllllllldd.."
        ".dllllllllllmmd."
        ".dlmmmmmmmmmmmd."
        ".dmmmmmyymmmmmd."
        "dddddddyyddddddd"
        ".dmmmmyyyymmmmd."
        ".dmmmmyddymmmmd."
        ".dllmmyddymmmmd."
        ".dllmmmyymmmmmd."
        ".dllmmmmmmmmmmd."
        ".dllmmmmmmmmmmd."
        ".dddddddddddddd."
        "..kkkkkkkkkkkk.."
        "................";
    std::vector<uint32_t> pixels;
    for (int y = 0; y < IconSide; ++y)
        for (int x = 0; x < IconSide; ++x) {
            constexpr int Dot = IconSide / 16;
            switch (Sketch[size_t(y / Dot * 16 + x / Dot)]) {
                case 'd': pixels.push_back(0xFF4A2A18); break;
                case 'l': pixels.push_back(0xFFD98B4A); break;
                case 'm': pixels.push_back(0xFFA85A2C); break;
                case 'y': pixels.push_back(0xFFF6C945); break;
                case 'k': pixels.push_back(0x40000000); break;
                default: pixels.push_back(0);
            }
        }
    return pixels;
}
