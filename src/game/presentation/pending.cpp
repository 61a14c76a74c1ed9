// Texts and windows that are still to come.
#include "core/handles.h"
#include "game.h"
#include "presentation/text_codes.h"

namespace varn {

struct TextLayout {};

Graphic::Graphic(int handle) : handle(handle) {}
Graphic::~Graphic() { DoRir::DeleteHandle(handle); }
GraphicPtr LoadGraphic(Game&, std::string_view) { return {}; }
GraphicPtr LoadOwnGraphic(const Game&, std::string_view, bool) { return {}; }
void ReleaseGraphicCache(Game& game) { game.graphics.clear(); }

std::string ExpandEscapeCodes(Game&, std::string_view text, const EscapeContext&) { return std::string(text); }
std::string RestoreEscapeCodes(std::string_view text) { return std::string(text); }

void TextState::SetText(std::string_view newText) { text = newText; }
void TextState::Type(Game&) { shown += waitFrames + int(next); }
bool TextState::IsTyped() const { return true; }
DoRir::Size TextState::MeasureText(Game&) { return {}; }
const TextLayout& TextState::GetLayout(Game&) { return *(layout = std::make_shared<TextLayout>()); }
void TextState::DrawText(Game&, double, DoRir::PointF) {}

DoRir::Size MeasureMessage(Game&, std::string_view) { return {}; }

void MessageWindow::LoadGraphics(Game&) {}
void MessageWindow::Update(Game&) {}
void MessageWindow::Draw(Game&) {}
void MessageWindow::Reset(Game&) {}
void ChoiceWindow::LoadGraphics(Game&) {}
void ChoiceWindow::ReleaseGraphics() {}
void ChoiceWindow::Update(Game&) {}
void ChoiceWindow::Draw(Game&) {}
void ChoiceWindow::Close(Game&) {}
void ChoiceWindow::Reset(Game&) {}

void SetupFontFaces(Game&) {}
void LoadTextIcons(Game&) {}
void ClearFontCache(Game&) {}
void SetFontSlotFace(Game&, int, std::string_view) {}

void ScreenMaskLayer::Fill(int) {}
void ScreenMaskLayer::DrawMaskFile(Game&, DoRir::Point, int, bool, std::string_view) {}
void ScreenMaskLayer::Clear() {}

}  // namespace varn
