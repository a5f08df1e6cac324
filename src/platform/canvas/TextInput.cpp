#include "platform/canvas/TextInput.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/Text.h"
#include "platform/canvas/EventSystem.h"
#include "platform/canvas/Graphemes.h"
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
        const Rect& box = into.Placement().Box;
        const TextLayout& layout = _input->Shown->Layout(box);
        const float height = std::min(box.Height, layout.Size() * 1.3f);
        const float low = box.Y + (box.Height - height) / 2;
        const auto [from, to] = std::minmax(_input->_caret, _input->_selectionStart);
        const float textX = box.X + _input->Shown->Shift;
        if (from != to) {
            const float left = layout.XOf(from);
            into.AddQuad({textX + left, low, layout.XOf(to) - left, height}, {},
                         ToBytes(_input->SelectionTint));
        }
        // The caret blinks, except in a pause.
        const bool isVisible = Time::IsPaused() || std::fmod(Time::Unscaled(), 1.0) < 0.5;
        if (!isVisible) return;
        // Behind a text that reaches the right edge, the caret would be outside of the label.
        const float pixel = std::min(1 / into.Placement().Scale.X, box.Width);  // not infinite if Scale is 0
        const float width = std::max(2.0f, pixel);
        const float x = std::min(textX + layout.XOf(_input->_caret), box.X + box.Width - width);
        into.AddQuad({std::max(x, box.X), low, width, height}, {}, ToBytes(_input->CaretTint));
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
    const std::u16string last = std::exchange(_text, ToUtf16(text));
    if (_text == last) return;
    _caret = _selectionStart = _text.size();
    ShowText();
}

void TextInput::ShowText() {
    if (_isGettingLetters) return;
    _shownMask = Mask;
    if (Placeholder) Placeholder->SetEnabled(_text.empty());
    if (!Shown) return;
    const Rect box = Shown->Box()->Placement().Box;
    const float start = Shown->Layout(box).XOf(0) + Shown->Shift;
    Shown->Text = ToUtf8(Mask ? std::u16string(_text.size(), Mask) : _text);
    Shown->Style.HasMarkup = Shown->Style.Wraps = false;
    Shown->Box()->ClipsChildren = true;
    _pressedAt.reset();
    _isHeld = false;
    // While the player types in a long text, its beginning stays where it is, unless PlaceText has to scroll.
    Shown->Shift = start - Shown->Layout(box).XOf(0);
    PlaceText();
}

void TextInput::PlaceText() {
    if (!Shown) return;
    const Rect box = Shown->Box()->Placement().Box;
    const float width = std::max(box.Width, 0.0f);
    constexpr float tolerance = 0.01f;  // for rounding errors
    const TextLayout& layout = Shown->Layout(box);
    const float start = layout.XOf(0);
    const float end = layout.XOf(_text.size());  // includes spaces at the end, which the alignment ignores
    const float caret = layout.XOf(_caret);
    const bool fits = end - start <= width + tolerance;
    float shift = fits ? 0 : Shown->Shift;
    if (!fits && !_isHeld) {
        // Also show the letters beside the caret, so that the player sees what the backspace key erases.
        const float margin = std::min(layout.Size(), width / 4);
        shift = std::clamp(shift, margin - caret, width - margin - caret);
    }
    // Leave no free space beside a long text, and keep a short one inside the label.
    const auto [lowest, highest] = std::minmax({-start, width - end});
    shift = std::clamp(shift, lowest, highest);
    Shown->Shift = std::abs(shift) < tolerance ? 0 : shift;
}

void TextInput::LateUpdate() {
    if (Mask != _shownMask) ShowText();
    PlaceText();
    _isHeld = false;
}

float TextInput::XOnLabel(Vec2 position) const {
    const UiPlacement label = Shown->Box()->Placement();
    const Vec2 pixel = Object()->Get<UiRect>()->Placement().ToPixels(position);
    return label.ToUnits(pixel).X - label.Box.X;
}

std::size_t TextInput::IndexAt(float x) const {
    const Rect box = Shown->Box()->Placement().Box;
    const float visibleX = std::clamp(x, 0.0f, std::max(box.Width, 0.0f));
    std::size_t index = Shown->Layout(box).IndexAt(visibleX - Shown->Shift);
    while (!IsGraphemeStart(_text, index)) ++index;  // the label may show a mask, which has other characters
    return std::min(index, _text.size());
}

void TextInput::OnPressed(Vec2 position) {
    if (!Shown) return;
    _pressedAt = XOnLabel(position);
    _isHeld = true;
    _isSelecting = false;
    // Do not wait until the finger is lifted, because the phone may move the image for the keyboard before.
    _caret = _selectionStart = IndexAt(*_pressedAt);
}

void TextInput::OnDragged(Vec2 position) {
    if (!Shown || !_pressedAt) return;
    _isHeld = true;
    const UiPlacement label = Shown->Box()->Placement();
    const float size = Shown->Layout(label.Box).Size();
    const float x = XOnLabel(position);
    const float distance = x - *_pressedAt;
    // A finger also moves a little during a tap, which must not select anything.
    constexpr float longestTap = 12;  // how far it may move at least, in pixels
    if (!_isSelecting) {
        if (std::abs(distance) <= std::max(size / 2, longestTap / label.Scale.X)) return;
        _isSelecting = true;
        _selectionStart = IndexAt(*_pressedAt);
    }

    // If the finger was dragged to an edge of the label or beyond it, scroll, even while the finger rests
    // there.
    const float margin = std::min(size, label.Box.Width / 4);
    const float beyond =
        distance < 0 ? std::min(x - margin, 0.0f) : std::max(x - (label.Box.Width - margin), 0.0f);
    constexpr float speed = 10;  // units per second, for each unit that the finger is beyond the margin
    Shown->Shift -= speed * std::clamp(beyond, -3 * size, 3 * size) * Time::RealDelta();
    PlaceText();
    _caret = IndexAt(x);
}

// ---- The phone's keyboard

// Whether an input was selected since the last UpdateKeyboard. It may have been selected before, but the
// player may have closed the keyboard with the back button.
static bool wasSelected = false;
static bool isKeyboardOpen = false;  // unless the player has closed it

Ref<TextInput> TextInput::Current() {
    const Ref<Control>& selected = EventSystem::_selected;
    return selected ? dynamic_cast<TextInput*>(&*selected) : nullptr;
}

void TextInput::UpdateKeyboard() {
    const Ref<TextInput> input = Current();
    const bool isTyping = static_cast<bool>(input);
    Input::SetTyping(isTyping);
    if (isTyping) {
        Rect area = input->Object()->Get<UiRect>()->Placement().Pixels();
        // An iPhone moves the whole image up until it sees this area above the keyboard. An input that was
        // scrolled far below the screen would take the image with it.
        area.Y = std::max(area.Y, 0.0f);
        Host::Current().SetTypingArea(area);
    }
    const bool mustCall = isTyping ? wasSelected : isKeyboardOpen;
    wasSelected = false;
    isKeyboardOpen = isTyping;
    if (mustCall) Host::Current().ShowKeyboard(isTyping);
}

void TextInput::OnSelected() {
    wasSelected = true;
    Input::SetTyping(true);
}
void TextInput::OnUnselected() {
    Scene::CallAndLogErrors("end of typing", [&] { Ended(Text()); });
}
void TextInput::StopTyping() {
    if (IsSelected()) EventSystem::Select({});
}
void TextInput::Update() {
    Control::Update();
    if (!IsUsable) StopTyping();
}

// ---- Typing

void TextInput::EraseSelection() {
    const auto [from, to] = std::minmax(_caret, _selectionStart);
    const std::size_t first = from;  // a copy, because `from` refers to a field that changes below
    _text.erase(first, to - first);
    _caret = _selectionStart = first;
}

void TextInput::Erase(std::size_t backspaces) {
    while (backspaces > 0) {
        const std::size_t end = std::max(_caret, _selectionStart);
        if (end == 0) return;
        const std::size_t start = StartOfErased(_text, end);
        const std::u16string_view last = std::u16string_view(_text).substr(start, end - start);
        // For an emoji, phones report a backspace for each of its characters, and older phones for each of
        // its UTF-16 code units. The first one erases the emoji, and the others must not erase the letters
        // before it.
        const std::size_t units = last.size();
        const auto characters = static_cast<std::size_t>(
            std::ranges::count_if(last, [](char16_t unit) { return (unit & 0xFC00) != 0xDC00; }));
        backspaces -= backspaces >= units ? units : std::min(backspaces, characters);
        if (_caret == _selectionStart) _selectionStart = start;
        EraseSelection();
    }
}

// Returns where the caret belongs after a handler has replaced the text `typed` by `corrected`: at the end if
// it was there, otherwise between the same letters, even if the handler has added or removed separators.
static std::size_t CaretAfterCorrection(std::u16string_view typed, std::size_t caret,
                                        std::u16string_view corrected, bool isErasing) {
    // The usual case. It must be fast, because a phone can paste thousands of letters in one frame.
    if (caret == typed.size()) return corrected.size();
    const auto lettersOf = [](std::u16string_view text) {
        std::u16string letters(text);
        std::erase_if(letters, IsSeparator);
        return letters;
    };
    const std::u16string letters = lettersOf(corrected);
    const std::u16string following = lettersOf(typed.substr(caret));
    // If the handler has changed the letters behind the caret, keep the number of those in front of it.
    std::size_t preceding = letters.ends_with(following) ? letters.size() - following.size()
                                                         : lettersOf(typed.substr(0, caret)).size();
    std::size_t index = 0;
    for (; preceding > 0 && index < corrected.size(); ++index)
        if (!IsSeparator(corrected[index])) --preceding;
    const auto countSeparators = [](auto begin, auto end) {
        return static_cast<std::size_t>(std::find_if_not(begin, end, IsSeparator) - begin);
    };
    if (isErasing && caret > 0) {
        // Only go behind the separators that were already in front of the caret. The backspace key would
        // never reach the letters in front of a new one.
        const auto end = typed.begin() + caret;
        const auto start = end - countSeparators(typed.rend() - caret, typed.rend());
        index += std::mismatch(start, end, corrected.begin() + index, corrected.end()).first - start;
    } else {
        // Go behind all separators, except for as many as followed the caret before.
        const std::size_t separators = countSeparators(corrected.begin() + index, corrected.end());
        index += separators - std::min(separators, countSeparators(typed.begin() + caret, typed.end()));
    }
    while (!IsGraphemeStart(corrected, index)) ++index;
    return index;
}

void TextInput::OnTyped(const std::string& typed) {
    if (typed == "\n") return StopTyping();
    const std::u16string before = _text;
    const bool isErasing = typed[0] == '\b';
    if (isErasing) {
        Erase(typed.size());
    } else {
        EraseSelection();
        const std::u16string letter = ToUtf16(typed);
        _text.insert(_caret, letter);
        _caret = _selectionStart = _caret + letter.size();
    }
    ShowText();
    if (_text == before) return;
    const std::u16string text = _text;
    const std::size_t caret = _caret;
    // Catch errors here, because the handler may have corrected the text before it failed.
    Scene::CallAndLogErrors("typing", [&] { Changed(Text()); });
    _caret = _selectionStart = _text == text ? caret : CaretAfterCorrection(text, caret, _text, isErasing);
}

}  // namespace Velmora::Platform
