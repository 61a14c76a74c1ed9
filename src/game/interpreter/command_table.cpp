#include "interpreter/command_table.h"

#include <algorithm>

#include "interpreter/commands/commands.h"

namespace varn {
namespace {

using namespace commands;
constexpr auto Steps = nullptr;  // the compiler makes steps of these

constexpr CommandInfo Table[] = {
    // Notes, flow, branches, calls
    {0, "Blank", "", "", '-', Steps},
    {1, "Note", "", "then C note", '-', Steps},
    {2, "DebugText", "", "O text", '-', DebugText},
    {3, "WatchVariable", "n on=1, n variable", "", '-', WatchVariable},
    {4, "WatchPicture", "n on=1, v picture", "", '-', WatchPicture},
    {10, "Wait", "v frames=1", "", 'U', Wait},
    {11, "WaitUntil", "n what, v a=K, v b=K", "", 'U', WaitUntil},
    {12, "Label", "", "C name", '-', Steps},
    {13, "Jump", "", "P name", '-', Jump},
    {14, "Loop", "v count=-1, d counter=0", "", '-', Steps},
    {15, "Break", "n levels=1", "", '-', Steps},
    {16, "Continue", "n levels=1", "", '-', Steps},
    {17, "Return", "v number=0", "T text", '-', Return},
    {18, "Stop", "", "", '-', Stop},
    {20, "If", "n mode=0, then v left, n comparison, v right", "", '-', Steps},
    {21, "IfText", "n mode=0, then n comparison", "then T left, T right", '-', Steps},
    {22, "Switch", "v value, then n constant", "", '-', Steps},
    {23, "SwitchText", "", "T value, then C constant", '-', Steps},
    {30, "Case", "n number", "", '-', Steps},
    {31, "Else", "", "", '-', Steps},
    {32, "End", "", "", '-', Steps},
    {40, "Call", "v common event, d result=0, then v number", "P name, then T text", 'U', Call},
    {41, "CallPage", "v event=-1, v page=0", "", 'U', CallPage},
    {42, "Reserve", "v common event, n unused=0, then v number", "P name, then T text", '-', Reserve},
    {43, "CallFile", "n unused=0, d result=0, then v number", "P file, then T text", 'U', CallFile},

    // Numbers
    {50, "Set", "d to, v a=0, n assign=0, n calculate=0, v b=0, n flags=0", "", '-', Set},
    {51, "Fill", "d first, v count, v value=0, n assign=0, v step=0", "", '-', Fill},
    {52, "CopyRange", "d first, v count, n from", "", '-', CopyRange},
    {53, "Query", "d to, n what, v a=0, v b=0, v c=0, n assign=0", "P text", '-', Query},
    {54, "SetSelf", "v map=-1, v event, v number, v value, n assign=0", "", '-', SetSelf},

    // Texts
    {60, "SetText", "d to, n assign=0", "T text", '-', SetText},
    {61, "EditText", "d to, n what, v a=0, v b=0", "T text, T s, T t", '-', EditText},
    {62, "TextInfo", "d to, n what, v a=0", "T text, T s", '-', TextInfo},
    {63, "PickText", "d to, v index", "then T text", '-', PickText},
    {64, "SplitText", "d first, v most, d count=0", "T text, T s", '-', SplitText},
    {65, "JoinText", "d to, n from, v count", "T s", '-', JoinText},

    // Databases
    {70, "DbGet", "cell, d to, n assign=0", "P type name, P data name, P field name", '-', DbGet},
    {71, "DbSet", "cell, v value, n assign=0", "P type name, P data name, P field name", '-', DbSet},
    {72, "DbSetText", "cell, n assign=0", "P type name, P data name, P field name, T text", '-', DbSetText},
    {73, "DbInfo", "cell, n what, d to", "P type name, P data name, P field name", '-', DbInfo},
    {74, "DbResize", "n database=1, v type, v count", "P type name", '-', DbResize},
    {75, "DbInsert", "n database=1, v type, v at, v count=1", "P type name", '-', DbInsert},
    {76, "DbExtract", "n database=1, v type, v at, v count=1", "P type name", '-', DbExtract},
    {77, "DbCopy", "n database, v type, v data, n to database, v to type, v to data, v count=1",
     "P type name, P to type name", '-', DbCopy},
    {78, "DbReset", "n database=1, v type=-1, v data=-1, v count=1", "P type name", '-', DbReset},
    {79, "DbCsv", "n write=0, n database, v type, v first=0, v count=-1", "P file, P type name", '-', DbCsv},

    // Messages, choices, text input
    {80, "Message", "n go on=0", "T text", 'U', Message},
    {81, "Choices", "n cancel=-1, n options=0, v start=K, d result=0", "then T line", 'U', Choices},
    {82, "CloseWindow", "n what", "", '-', CloseWindow},
    {83, "InputText", "d to, v bytes=64, n options=1", "T start text", 'U', InputText},

    // Pictures
    {90, "Picture", "v first, v last=K, n kind=0, v columns=1, v rows=1, v x, v y, look", "P file", '-', Picture},
    {91, "PictureText", "v first, v last=K, v x, v y, look", "T text", '-', PictureText},
    {92, "PictureQuad",
     "v first, v last=K, v columns=1, v rows=1, v x0, v y0, v x1, v y1, v x2, v y2, v x3, v y3, look", "P file", '-',
     PictureQuad},
    {93, "MovePicture", "v first, v last=K, v x, v y, changed look", "", '-', MovePicture},
    {94, "MoveQuad", "v first, v last=K, v x0, v y0, v x1, v y1, v x2, v y2, v x3, v y3, changed look", "", '-',
     MoveQuad},
    {95, "ErasePicture", "v first, v last=K, v frames=0, v delay=0, v red=K, v green=K, v blue=K", "", '-',
     ErasePicture},
    {96, "PictureEffect", "v first, v last=K, n effect, v a=0, v b=0, v c=0, v frames=0", "", '-', PictureEffect},
    {97, "DropDelays", "v first, v last=K", "", '-', DropDelays},

    // Screen and sound
    {100, "Tone", "v red=100, v green=100, v blue=100, v frames=0, n wait=0", "", 'W', Tone},
    {101, "Flash", "v red=100, v green=100, v blue=100, v frames=8, n wait=0", "", 'W', Flash},
    {102, "Shake", "n axes=3, v power=-1, v speed=0, v frames=0, n wait=0", "", 'W', Shake},
    {103, "Filter", "n kind=-1, v a=0, v b=0, v c=0, v frames=0", "", '-', Filter},
    {104, "Transition", "v rule=-1, v frames=20, n wait=1", "", '-', Transition},
    {105, "HoldScreen", "", "", 'F', HoldScreen},
    {106, "ShowScreen", "n wait=1", "", 'W', ShowScreen},
    {107, "Zoom", "v percent=100, v x=K, v y=K, v frames=0, n wait=0", "", 'W', Zoom},
    {108, "Mask", "n what, v a=0, v b=0, n mode=0, n centred=0", "P file", '-', Mask},
    {109, "Display", "n what=1", "", 'F', Display},
    {110, "Sound", "n kind, v entry=-2, v frames=0, v start=0, v volume=100, v tempo=100, v third=0, v tag=-1",
     "P file", '-', Sound},
    {111, "StopSound", "n kind=3, v frames=0, v tag=-1", "", '-', StopSound},
    {112, "SoundData", "n what, n kind, v entry", "", '-', SoundData},
    {113, "ChangeMusic", "n kind, v volume=K, v tempo=K, v frames=0", "", '-', ChangeMusic},

    // Input
    {120, "ReadInput", "d to, n what=0, n when=0, v a=0", "", '-', ReadInput},
    {121, "WaitInput", "d to=0, v buttons=0, n when=1", "", 'U', WaitInput},
    {125, "SimulateInput", "n device, v value, v x=K, v y=K, v wheel=K", "", '-', SimulateInput},
    {126, "ForbidInput", "n device, v value, n allow=0", "", '-', ForbidInput},

    // Map, characters, party
    {130, "Transfer", "v map=-1, v x, v y, n flags=0, v direction=0", "", 'F', Transfer},
    {131, "Scroll", "n mode=0, v x, v y, v speed=3, n wait=0", "", 'W', Scroll},
    {132, "ScrollLock", "n on=1", "", '-', ScrollLock},
    {133, "SetTiles", "v layer, v x, v y, v tile, v width=1, v height=1, n join=1", "", '-', SetTiles},
    {134, "TileFlags", "v tile index, v flags, n what=0", "", '-', TileFlags},
    {135, "TileSet", "n what=0, v a", "P image", '-', TileSet},
    {136, "Backdrop", "n which, v number, v x=K, v y=K, v follow=K, n blend=0, v opacity=255", "P file", '-', Backdrop},
    {137, "TileImage", "v index, v frames=1, v period=1, v x=0, v y=0", "P file", '-', TileImage},
    {138, "LoadTiles", "v layer, v x, v y", "P file", '-', LoadTiles},
    {140, "Route", "v character", "", 'U', Route},
    {141, "Place", "v character, v x, v y, n half=0, v direction=0", "", '-', Place},
    {142, "EraseEvent", "v event=-1, v frames=0", "", '-', EraseEvent},
    {143, "CharacterEffect", "v character, n effect, v a=0, v b=0, v c=0, v frames=0", "", '-', CharacterEffect},
    {144, "Graphic", "v character, v slot=0", "P image", '-', Graphic},
    {145, "SetCharacter", "v character, n what, v value", "", '-', SetCharacter},
    {146, "EventsMove", "n on=1", "", '-', EventsMove},
    {150, "Party", "n what, v member=1, v other=1", "P image", '-', Party},

    // Game, saves, files, network
    {160, "Title", "", "", 'F', Title},
    {161, "EndGame", "", "", 'F', EndGame},
    {162, "Pause", "v milliseconds", "", '-', Pause},
    {163, "Clipboard", "n write=0, d to", "O text", '-', Clipboard},
    {170, "Save", "v slot=0, d ok=0", "P name", '-', Save},
    {171, "Load", "v slot=0, n replay=0, d ok=0", "P name", 'F', Load},
    {172, "ReadSave", "v slot, n variable, d to", "P name", '-', ReadSave},
    {173, "WriteSave", "v slot, n variable, v value", "P name, T text", '-', WriteSave},
    {180, "ReadFile", "d to, n form=0, d ok=0", "P file", '-', ReadFile},
    {181, "WriteFile", "n form=0, n append=0, d ok=0", "P file, O text", '-', WriteFile},
    {182, "ListFiles", "d to, n what=0, d count=0", "P folder and pattern", '-', ListFiles},
    {183, "CopyFile", "d ok=0", "P from, P to", '-', CopyFile},
    {184, "DeleteFile", "d ok=0", "P file", '-', DeleteFile},
    {185, "Screenshot", "d ok=0, v x=0, v y=0, v width=K, v height=K", "P file", '-', Screenshot},
    {186, "FileInfo", "d to, n what=0", "P file", '-', FileInfo},
    {260, "Download", "n form=0, d to=0, n flags=1", "P address, P target, P post data", 'W', Download},
    {261, "StopDownload", "", "", '-', StopDownload},
    {262, "OpenOutside", "", "P address", '-', OpenOutside},
};
static_assert(std::ranges::is_sorted(Table, {}, &CommandInfo::code));

}  // namespace

std::span<const CommandInfo> Commands() { return Table; }

const CommandInfo* FindCommand(int code) {
    const auto found = std::ranges::lower_bound(Table, code, {}, &CommandInfo::code);
    return found != std::end(Table) && found->code == code ? found : nullptr;
}

}  // namespace varn
