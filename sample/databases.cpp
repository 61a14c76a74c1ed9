// The basic settings and the three databases of the sample game.
#include <span>

#include "game.h"

namespace sample {

using varn::BasicInfo;
using varn::Database;
using varn::DataTable;

BasicInfo MakeBasicInfo() {
    BasicInfo basic;
    basic.dataVersion = BasicInfo::RuntimeVersion;
    basic.settings[basic.Facings] = 4;
    basic.settings[basic.Midi] = 0;
    basic.settings[basic.WholeTileSteps] = 1;
    basic.settings[basic.CharacterSet] = 5;
    basic.settings[basic.Language] = 1;
    basic.strings[basic.Title] = "Lantern Bay";
    basic.strings[basic.HeroGraphic] = "Characters/Hero.png";
    for (int slot = 0; slot < 3; ++slot) basic.strings[size_t(basic.FontFaces + slot)] = "Lantern";
    basic.strings[size_t(basic.FontFaces + 3)] = "Meiryo";  // for Japanese
    basic.strings[basic.LoadingImage] = "Loading.png";
    basic.strings[basic.LoadingGauge] = "LoadingBar.png";
    basic.gaugeX = 120;
    basic.gaugeY = 296;
    return basic;
}

// clang-format off
static constexpr const char* VariableNames[] = {
    "Prologue seen", "Lamp promised", "Lamp lit", "Clock shown", "Coins", "", "", "", "", "", "Price", "Save done",
    "", "", "", "", "", "Frame shown", "Just loaded", "Pressed"
};
static constexpr const char* SystemStringNames[] = {
    "Key name: confirm", "Key name: cancel", "Key name: sub", "Pad name: confirm", "Pad name: cancel", "Pad name: sub",
    "Hero image", "Member 1 image", "Member 2 image", "Member 3 image", "Member 4 image", "Member 5 image",
    "Game title (r)", "Map name (r)", "Event name (r)", "Typed text (r)", "Date and time (r)", " -----", " -----",
    " -----", " -----", " -----", " -----", "Proxy address", "Proxy port", "Message text (r)", "Text before messages",
    "Text after messages", "Panorama image", "Fog image", "BGM file (r)", "BGS file (r)", "Choice 1 (r)",
    "Choice 2 (r)", "Choice 3 (r)", "Choice 4 (r)", "Choice 5 (r)", "Choice 6 (r)", "Choice 7 (r)", "Choice 8 (r)",
    "Choice 9 (r)", "Choice 10 (r)", "Data folder (r)", "Last error text (r)", "Script path (r)", "Clipboard",
    "Title addition", "Font 0", "Font 1", "Font 2", "Font 3", "(no slot)", "Text input font",
};
static constexpr const char* SystemVariableNames[] = {  // (r) means read-only
    "Face number", "Message X", "Message Y", "Choice X", "Choice Y", "Wait cursor X (-1 auto)",
    "Wait cursor Y (-1 auto)", "Next first choice", "Font size", "Message speed", "Message delay",
    "Picture text speed", "Message open? (r)", "Event running? (r)", "Choice frame shown?", "Key repeat: first wait",
    "Key repeat: next wait", "Choice sound: confirm", "Choice sound: move", "Choice sound: cancel",
    "Choice cursor now (r)", "Text shadow", "Choice cursor blend", "Ruby size", "Save read? (r)", "Save slot",
    "Choice margin X", "Choice margin Y", "Frames (r)", "Play seconds (r)", "Play milliseconds (r)", "Inner FPS (r)",
    "Drawn FPS (r)", "Frame skip level", "Hero moving? (r)", " -----", "Hero shadow", "Follower spacing",
    "Text input state (r)", " -----", "Text input X", "Text input Y", "Text input smoothing", "Download: bytes (r)",
    "Download: total (r)", "Download: speed (r)", "Download: seconds (r)", "Download: seconds left (r)",
    "Download: state (r)", "Characters drawn lower by", "Routes start at once", "- key configuration -",
    "Key: confirm", "Key: cancel", "Key: sub", "Pad: confirm", "Pad: cancel", "Pad: sub", "- end of keys -",
    "Confirm repeats?", "Cancel repeats?", "Fog number", "Fog X speed", "Fog Y speed", "Fog blend", "Fog opacity",
    "Panorama number", "Panorama X speed", "Panorama Y speed", "Panorama follow rate", "Fog follow rate", "Mouse X",
    "Mouse Y", "Mouse in windows?", "Mouse pointer shown?", "Year (r)", "Month (r)", "Day (r)", "Hour (r)",
    "Minute (r)", "Second (r)", "Screen size kind (r)", "Draw mode (r)", "Member 1 shadow", "Member 2 shadow",
    "Member 3 shadow", "Member 4 shadow", "Member 5 shadow", " -----", " -----", " -----", " -----", " -----",
    " -----", " -----", "BGM volume", "BGM tempo", "BGS volume", "BGS tempo", " -----", "BGM master volume",
    "BGS master volume", "SE master volume", "Scroll X", "Scroll Y", "Commands this frame (r)", "Random seed",
    "Window active? (r)", "Test play? (r)", "Runtime version x100 (r)", "Screen width (r)", "Screen height (r)",
    "Tile size (r)", "Reset history", " -----", " -----", " -----", " -----", " -----", " -----", " -----",
    "Tiles as images", "Smooth zoomed map", "Next picture sharp", " -----", "Font thickness", " -----",
    "Tiles not saved", " -----", "Diagonal X speed %", "Diagonal Y speed %", "Hero centre X", "Hero centre Y",
    " -----", "Hat gives directions", "Left stick gives directions", "Free memory MB (r)", "Window zoom %",
    "Screen mode", "Map drawn wider when zoomed out", "HTTP status (r)", "System language", "Base magnification (r)",
    "Mouse lock allowed",
};
// clang-format on

namespace {

struct Value {  // a number or a string
    int number = 0;
    const char* text = nullptr;
    constexpr Value(int number) : number(number) {}
    constexpr Value(const char* text) : text(text) {}
};

struct Entry {
    std::string name;
    std::vector<Value> values = {};
};

// Adds a table. A field is written as "n Name" for a number or "t Name" for a string.
void Add(Database& database, const char* name, const std::vector<std::string>& fields,
         const std::vector<Entry>& entries) {
    DataTable table = {.name = name};
    for (const std::string& field : fields) table.fields.push_back({field.substr(2), field[0] == 't'});
    table.fields = varn::AssignFieldIndices(std::move(table.fields));
    for (const Entry& entry : entries) {
        varn::Entry& added = table.entries.emplace_back(varn::Entry{.name = entry.name});
        for (const Value& value : entry.values)
            if (value.text)
                added.texts.push_back(value.text);
            else
                added.numbers.push_back(value.number);
    }
    database.tables.push_back(std::move(table));
}

std::vector<Entry> Named(std::span<const char* const> names) {
    std::vector<Entry> entries;
    for (const char* name : names) entries.push_back({name});
    return entries;
}

}  // namespace

Database MakeUserDatabase() {
    Database database;
    Add(database, "Items", {"n Price", "n Icon", "t Text"},
        {{"Lamp oil", {5, 1, "Burns for a whole night."}},
         {"Shell", {1, 2, "The sea sings in it."}},
         {"Silver key", {20, 3, "It fits no door you know."}}});
    return database;
}

Database MakeChangeableDatabase() {
    Database database = {Database::Changeable};
    Add(database, "Bag", {"n Count"}, {{"", {0}}, {"", {0}}, {"", {0}}});
    database.Edit(0).naming = DataTable::AsUserTable;
    return database;
}

Database MakeSystemDatabase() {
    Database database = {Database::System};
    const std::vector<std::string> soundFields = {"t File", "n Volume", "n Tempo", "n Loop start"}, file = {"t File"};
    Add(database, "Maps",
        {"t File", "n Music", "n Ambient sound", "n Loops", "n Panorama", "t Music file", "t Ambient file",
         "t Panorama by name"},
        {{"Village", {"Maps/Village.map", 0, 0, 0, -1, "", "", ""}},
         {"House", {"Maps/House.map", -2, -1, 0, -1, "", "", ""}},
         {"Pier", {"Maps/Pier.map", -3, 0, 1, -3, "Sound/Pier.wav", "", "Backdrop/Sky.png\n2\n0\n4"}}});
    Add(database, "Music", soundFields, {{"Town", {"Sound/Town.ogg", 80, 100, 0}}});
    Add(database, "Ambient sounds", soundFields, {{"Sea", {"Sound/Sea.wav", 50, 100, 0}}});
    std::vector<Entry> effects;
    for (const char* name : {"Confirm", "Move", "Cancel", "Door", "Chest", "Cat"})
        effects.push_back({name, {"", 100, 100, 0}});
    Add(database, "Sound effects", soundFields, effects);
    for (int i = 0; i < int(effects.size()); ++i)
        Put(database, {varn::sys::SoundEffects, i, varn::sys::SoundFile}, "Sound/" + effects[size_t(i)].name + ".wav");
    Add(database, "String variables", {}, std::vector<Entry>(5));
    Add(database, "System strings", {}, Named(SystemStringNames));
    Add(database, "System variables", {}, Named(SystemVariableNames));
    Add(database, "Start", {"n Map", "n X", "n Y"}, {{"Start", {map::Village, 9, 7}}});
    Add(database, "Character images", file,
        {{"Hero", {"Characters/Hero.png"}},
         {"Mira", {"Characters/Mira.png"}},
         {"Keeper", {"Characters/Keeper.png"}},
         {"Cat", {"Characters/Cat.png"}},
         {"Gull", {"characters\\GULL.png"}},  // file names are case-insensitive and accept either slash
         {"Things", {"Characters/Things.png"}}});
    Add(database, "Shadows", file, {{"Small", {"Characters/Shadow.png"}}});
    Add(database, "Windows", {"t File", "n Frames"},
        {{"Wait cursor", {"Window/Skin.png", 4}},
         {"Choice frame", {"Window/Frame.png", 0}},
         {"Choice cursor", {"Window/Cursor.png", 2}}});
    Add(database, "Transitions", file, {{"Wave", {"Effects/Wipe.png"}}});
    std::vector<Entry> colors;
    for (const uint32_t rgb : {0xFFF6E4, 0xE5854F, 0xBF4B50, 0xF5C35A, 0x7FB55F, 0x3C7350, 0x78BED6, 0x4788BC, 0x315890,
                               0xA25C93, 0xE298AC, 0xA8959A, 0x2B2233, 0xFFE9A0, 0xD9CFC7, 0x000000})
        colors.push_back({"", {int(rgb >> 16), int(rgb >> 8 & 255), int(rgb & 255)}});
    Add(database, "Text colours", {"n Red", "n Green", "n Blue"}, colors);
    Add(database, "Panoramas and fogs", {"t File", "n Scroll X", "n Scroll Y", "n Follow rate"},
        {{"Sky", {"Backdrop/Sky.png", 2, 0, 4}}, {"Mist", {"Backdrop/Mist.png", 3, 1, 0}}});
    Add(database, "Variables", {}, Named(VariableNames));
    Add(database, "Spare variables 1", {}, {{"Well ripples"}, {""}, {""}, {""}, {""}});
    return database;
}

}  // namespace sample
