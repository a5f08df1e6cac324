#include <algorithm>
#include <cmath>
#include <utility>

#include "base/Text.h"
#include "platform/canvas/Controls.h"
#include "platform/canvas/TextLayout.h"
#include "platform/core/Time.h"
#include "platform/device/Host.h"
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

// Draws the caret and the selection. It is on the object of the label that shows the text, and is drawn over
// it.
class TextInput::Caret : public Graphic {
  public:
    explicit Caret(TextInput* input) : _input(input) { CatchesClicks = false; }

    void AddTriangles(UiMesh& into) override {
        if (!_input || !_input->IsSelected() || !_input->Shown) return;
        constexpr float width = 2;
        const Rect& box = into.Placement().Box;
        const TextLayout& layout = _input->Shown->Layout(box);
        const float height = std::min(box.Height, layout.Size() * 1.3f);
        const float low = box.Y + (box.Height - height) / 2;
        const auto [from, to] = std::minmax(_input->_caret, _input->_selectionStart);
        if (from != to) {
            const float left = layout.XOf(from);
            into.AddQuad({box.X + left, low, layout.XOf(to) - left, height}, {},
                         ToBytes(_input->SelectionTint));
        }
        const bool isVisible = std::fmod(Time::Unscaled(), 1.0) < 0.5;  // the caret blinks
        if (isVisible)
            into.AddQuad({box.X + layout.XOf(_input->_caret), low, width, height}, {},
                         ToBytes(_input->CaretTint));
    }

  private:
    Ref<TextInput> _input;
};

void TextInput::Start() {
    if (!Shown) return;
    Shown->Object()->Add<Caret>(this);
    ShowText();
}

std::string TextInput::Text() const { return ToUtf8(_text); }

void TextInput::SetText(const std::string& text) {
    _text = ToUtf16(text);
    _caret = _selectionStart = _text.size();
    ShowText();
}

void TextInput::ShowText() {
    if (Placeholder) Placeholder->SetEnabled(_text.empty());
    if (!Shown) return;
    Shown->Text = ToUtf8(Mask ? std::u16string(_text.size(), Mask) : _text);
    Shown->Style.HasMarkup = Shown->Style.Wraps = false;
    Shown->Box()->ClipsChildren = true;
    if (!_align) _align = Shown->Style.Align;
    // If the text is too long, align it to the right to show its end, where the player types.
    const Rect box = Shown->Box()->Placement().Box;
    const int row = static_cast<int>(*_align) / 3;
    const auto rightAligned = static_cast<TextAlign>(3 * row + 2);
    Shown->Style.Align = Shown->Layout(box).Width() > box.Width ? rightAligned : *_align;
}

std::size_t TextInput::IndexAt(Vec2 position) const {
    if (!Shown) return 0;
    const UiPlacement label = Shown->Box()->Placement();
    const Vec2 pixel = Object()->Get<UiRect>()->Placement().ToPixels(position);
    return Shown->Layout(label.Box).IndexAt(label.ToUnits(pixel).X - label.Box.X);
}

void TextInput::OnPressed(Vec2 position) { _caret = _selectionStart = IndexAt(position); }
void TextInput::OnDragged(Vec2 position) { _caret = IndexAt(position); }

// The id of the input that opened the phone's keyboard last. An input that is destroyed hears of it only at
// the end of the frame, when another one may already use the keyboard, which must then stay open.
static std::uint64_t keyboardOwner = 0;

void TextInput::ReportArea() { Host::Current().SetTypingArea(Object()->Get<UiRect>()->Placement().Pixels()); }

void TextInput::OnSelected() {
    keyboardOwner = Id();
    ReportArea();
    Host::Current().ShowKeyboard(true);
}
void TextInput::OnUnselected() {
    if (Exists()) Scene::CallAndLogErrors("end of typing", [&] { Ended(Text()); });
    // If the player goes on typing in another input, the keyboard stays open.
    const Ref<EventSystem> events = EventSystem::Current();
    const Ref<Control> next = events ? events->_selected : nullptr;
    const bool isTypingNext =
        EventSystem::CanUse(next) && next != Ref<Control>(this) && dynamic_cast<TextInput*>(&*next);
    if (keyboardOwner == Id() && !isTypingNext) Host::Current().ShowKeyboard(false);
}
void TextInput::StopTyping() {
    if (!IsSelected()) return;
    Unselect();
    OnUnselected();
}

void TextInput::Update() {
    Control::Update();
    if (!IsUsable) StopTyping();
    if (IsSelected()) ReportArea();
}

bool TextInput::EraseSelection() {
    const auto [from, to] = std::minmax(_caret, _selectionStart);
    const std::size_t first = from;  // a copy, because `from` refers to a field that changes below
    const std::size_t count = to - from;
    _text.erase(first, count);
    _caret = _selectionStart = first;
    return count > 0;
}

void TextInput::OnTyped(const std::string& typed) {
    const std::u16string before = _text;
    bool hasEnded = false;
    for (const char16_t unit : ToUtf16(typed)) {
        if (unit == '\n') {
            hasEnded = true;
            break;
        }
        const bool hadSelection = EraseSelection();
        if (unit != '\b') {
            _text.insert(_caret++, 1, unit);
        } else if (!hadSelection && _caret > 0) {
            // Some characters take two UTF-16 code units.
            const bool isSecondHalf = (_text[_caret - 1] & 0xFC00) == 0xDC00;
            _selectionStart = _caret - (isSecondHalf && _caret > 1 ? 2 : 1);
            EraseSelection();
        }
        _selectionStart = _caret;
    }
    ShowText();
    if (_text != before) Changed(Text());
    if (hasEnded) StopTyping();
}

}  // namespace Velmora::Platform
