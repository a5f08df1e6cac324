#include <algorithm>
#include <cmath>
#include <utility>

#include "base/Text.h"
#include "platform/canvas/Controls.h"
#include "platform/canvas/TextLayout.h"
#include "platform/core/Time.h"
#include "platform/device/Host.h"

namespace Velmora::Platform {

// Lies on the object of the shown text, over it.
class TextInput::Caret : public Graphic {
  public:
    explicit Caret(TextInput* input) : _input(input) { CatchesClicks = false; }

    void AddTriangles(UiMesh& into) override {
        if (!_input || !_input->IsSelected() || !_input->Shown) return;
        constexpr float width = 2;
        const Rect& box = into.Placement().Box;
        const TextLayout& layout = _input->Shown->Layout(box);
        const float height = std::min(box.Height, layout.Size() * 1.3f),
                    low = box.Y + (box.Height - height) / 2;
        const auto [from, to] = std::minmax(_input->_caret, _input->_selectedFrom);
        if (from != to) {
            const float left = layout.EdgeAt(from);
            into.AddQuad({box.X + left, low, layout.EdgeAt(to) - left, height}, {},
                         ToBytes(_input->SelectionTint));
        }
        const bool isLit = std::fmod(Time::Unscaled(), 1.0) < 0.5;
        if (isLit)
            into.AddQuad({box.X + layout.EdgeAt(_input->_caret), low, width, height}, {},
                         ToBytes(_input->CaretTint));
    }

  private:
    Ref<TextInput> _input;
};

void TextInput::Start() {
    if (!Shown) return;
    Shown->Object()->Add<Caret>(this);
    Show();
}

std::string TextInput::Text() const { return ToUtf8(_text); }

void TextInput::SetText(const std::string& text) {
    _text = ToUtf16(text);
    _caret = _selectedFrom = _text.size();
    Show();
}

void TextInput::Show() {
    if (Placeholder) Placeholder->SetEnabled(_text.empty());
    if (!Shown) return;
    Shown->Text = ToUtf8(Mask ? std::u16string(_text.size(), Mask) : _text);
    Shown->Style.HasMarkup = Shown->Style.Wraps = false;
    Shown->Box()->ClipsChildren = true;
    if (!_align) _align = Shown->Style.Align;
    // What is too long shows its end, where the player types.
    const Rect box = Shown->Box()->Placement().Box;
    const int row = static_cast<int>(*_align) / 3;
    Shown->Style.Align =
        Shown->Layout(box).Width() > box.Width ? static_cast<TextAlign>(3 * row + 2) : *_align;
}

std::size_t TextInput::UnitAt(Vec2 at) const {
    if (!Shown) return 0;
    const UiPlacement text = Shown->Box()->Placement(), own = Object()->Get<UiRect>()->Placement();
    return Shown->Layout(text.Box).UnitAt(text.ToUnits(own.ToPixels(at)).X - text.Box.X);
}

void TextInput::Press(Vec2 at) { _caret = _selectedFrom = UnitAt(at); }
void TextInput::Drag(Vec2 at) { _caret = UnitAt(at); }

// The input that was selected last. One that was destroyed is left at the end of the frame, and another may
// have the keyboard by then.
static std::uint64_t keyboardOf = 0;

void TextInput::Enter() {
    keyboardOf = Id();
    Host::Current().ShowKeyboard(true);
}
void TextInput::Leave() {
    if (keyboardOf == Id()) Host::Current().ShowKeyboard(false);
    if (Exists()) Ended(Text());  // what was destroyed tells nobody
}
void TextInput::StopTyping() {
    if (!IsSelected()) return;
    Unselect();
    Leave();
}

void TextInput::Update() {
    Control::Update();
    if (!IsUsable) StopTyping();
}

bool TextInput::EraseSelection() {
    const auto [from, to] = std::minmax(_caret, _selectedFrom);
    const std::size_t first = from, count = to - from;
    _text.erase(first, count);
    _caret = _selectedFrom = first;
    return count > 0;
}

void TextInput::Type(const std::string& typed) {
    const std::u16string before = _text;
    bool hasEnded = false;
    for (const char16_t unit : ToUtf16(typed)) {
        if (unit == '\n') {
            hasEnded = true;
            break;
        }
        const bool isErased = EraseSelection();
        if (unit != '\b') {
            _text.insert(_caret++, 1, unit);
        } else if (!isErased && _caret > 0) {
            const auto isSecondHalf = (_text[_caret - 1] & 0xFC00) == 0xDC00;
            _selectedFrom = _caret - (isSecondHalf && _caret > 1 ? 2 : 1);
            EraseSelection();
        }
        _selectedFrom = _caret;
    }
    Show();
    if (_text != before) Changed(Text());
    if (hasEnded) StopTyping();
}

}  // namespace Velmora::Platform
