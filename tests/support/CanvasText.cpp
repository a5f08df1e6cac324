/*
 * Turns a canvas or the drawn GUI items into lines of text. For a canvas, one object walks the
 * tree of rectangles depth first and appends a line for each, while it collects the textures it
 * meets and refers to them by number. The list of textures can therefore only be written after the
 * walk. Most helpers return pieces that start with a comma, or nothing for a usual value, so
 * callers can simply join them.
 */
#include "tests/support/CanvasText.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <vector>

#include "base/Numbers.h"
#include "platform/canvas/Controls.h"
#include "platform/canvas/Gui.h"
#include "tests/support/SceneText.h"

namespace Velmora::Testing {

using namespace Platform;

namespace {

std::string TextOf(float number) { return ShortFixed(number, 2); }

std::string TextOf(const Rect& area) {
    return fmt::format("{} {}, {} x {}", TextOf(area.X), TextOf(area.Y), TextOf(area.Width),
                       TextOf(area.Height));
}

// Returns an empty text for white.
std::string TextOf(const char* what, const Colour& colour) {
    // Components are scaled from 0 to 1 up to 255, so 0.5 becomes 127.5. The alpha is scaled in
    // the same way, but only mentioned if it is not 1.
    if (colour == Colour::White()) return "";
    const auto part = [](float value) { return TextOf(value * 255); };
    std::string text = fmt::format(", {} {} {} {}", what, part(colour.R), part(colour.G), part(colour.B));
    if (colour.A != 1) text += " alpha " + part(colour.A);
    return text;
}

std::string TextOf(const TextStyle& style) {
    // The value of the enum is the index, so the names must stay in its order, and a new alignment
    // needs an entry here.
    constexpr const char* aligns[] = {"upper left", "upper centre", "upper right",  "left",       "centre",
                                      "right",      "lower left",   "lower centre", "lower right"};
    std::string text = ", size " + TextOf(style.Size);
    if (style.SmallestSize > 0) text += " down to " + TextOf(style.SmallestSize);
    text += fmt::format(", {}", aligns[static_cast<std::size_t>(style.Align)]);
    if (style.Face) text += ", " + style.Face->Name;
    if (style.IsBold) text += ", bold";
    if (style.IsItalic) text += ", italic";
    if (!style.Wraps) text += ", not wrapped";
    if (style.IsCutOff) text += ", cut off";
    if (style.LineSpacing != 1) text += ", line spacing " + TextOf(style.LineSpacing);
    if (!style.HasMarkup) text += ", without markup";
    return text;
}

// Returns the mean alpha of each part of a texture that was painted in code.
std::string DescribeShape(const Texture& texture) {
    const auto texels = texture.Level(0, 0);
    // The loop below reads four bytes per texel, with the alpha as the last one, which only fits
    // this format.
    if (texels.empty() || texture.GetShape().Format != TextureFormat::Rgba8) return "";
    const auto width = static_cast<std::size_t>(texture.Width());
    const auto height = static_cast<std::size_t>(texture.Height());
    std::array<double, 16> sums{}, counts{};
    for (std::size_t i = 0; i < width * height; ++i) {
        // Rows are counted from the last stored one, which is the top of the picture. In an 8 x 8
        // texture, texel 0 gives 7 * 4 / 8 * 4 = 12, the lower left part, and texel 63 gives 3,
        // the upper right one. The integer division must come before the second factor of 4, as it
        // rounds down to a whole row of parts.
        const std::size_t part = (height - 1 - i / width) * 4 / height * 4 + i % width * 4 / width;
        sums[part] += texels[4 * i + 3];
        ++counts[part];
    }
    std::string text = ", alpha";
    // A texture with fewer than 4 texels in a direction leaves some parts without any. With a
    // width of 2, only the columns 0 and 2 are filled. Skipping the others avoids a division by
    // zero.
    for (std::size_t part = 0; part < sums.size(); ++part)
        if (counts[part] > 0) text += " " + ShortFixed(sums[part] / counts[part] / 255, 2);
    return text;
}

// Writes a text in quotation marks, on a single line.
std::string Quote(std::string text) {
    // The search can restart at the beginning each time, because the replacement contains no line
    // break itself.
    for (std::size_t end; (end = text.find('\n')) != text.npos;) text.replace(end, 1, "\\n");
    return '"' + text + '"';
}

class Description {
  public:
    std::string Text;

    void Add(const SceneObject& object, const std::string& indent) {
        const Ref<UiRect> rect = object.Get<UiRect>();
        // This also skips everything below an object without a rectangle. Hidden objects, in
        // contrast, are described with their children.
        if (!rect) return;
        Text += indent + object.Name;
        if (const auto canvas = object.Get<Canvas>()) Text += fmt::format(", order {}", canvas->Order);
        Text += ": " + TextOf(rect->Placement().Pixels());
        if (rect->ClipsChildren) Text += ", clips";
        if (!object.IsActive()) Text += ", hidden";
        object.ForEachComponent<Graphic>([&](const Graphic& graphic) { Add(graphic); });
        object.ForEachComponent<Control>([&](const Control& control) { Add(control.Tints); });
        Text += '\n';
        for (std::size_t i = 0; i < object.ChildCount(); ++i) Add(*object.Child(i), indent + "  ");
    }

    void AddTextures() {
        for (std::size_t i = 0; i < _textures.size(); ++i) {
            Text += fmt::format("texture {}: {}", i, DescribeTexture(*_textures[i]));
            // A missing name is taken as the sign that a texture was painted in code.
            if (_textures[i]->Name.empty()) Text += DescribeShape(*_textures[i]);
            Text += '\n';
        }
    }

  private:
    void Add(const Graphic& graphic) {
        if (const auto* label = dynamic_cast<const Label*>(&graphic))
            Text += ", " + Quote(label->Text) + TextOf(label->Style);
        else if (const auto* image = dynamic_cast<const Image*>(&graphic))
            Add(image->Shown);
        Text += TextOf("colour", graphic.CurrentTint());
        if (graphic.Edge)
            Text += fmt::format("{}, moved by {} {}", TextOf("outline", graphic.Edge->Tint),
                                TextOf(graphic.Edge->Offset.X), TextOf(graphic.Edge->Offset.Y));
        if (graphic.Material) Text += ", shader " + graphic.Material->GetShader()->Name;
        if (graphic.CatchesClicks) Text += ", catches clicks";
        if (!graphic.IsEnabled()) Text += ", disabled";
    }

    void Add(const Control::StateTints& tints) {
        // White tints vanish from the text, but the fading time is always written, so every
        // control leaves a trace.
        Text += TextOf("normal", tints.Normal) + TextOf("highlighted", tints.Highlighted) +
                TextOf("pressed", tints.Pressed) + TextOf("selected", tints.Selected) +
                TextOf("disabled", tints.Disabled) + ", fades in " + TextOf(tints.FadeSeconds) + " s";
    }

    void Add(const Sprite& sprite) {
        if (!sprite.Texture) return;
        const auto found = std::ranges::find(_textures, sprite.Texture);
        // For a new texture, `found` is the end, so the number equals the current size, which is
        // the index that it gets on the next line. The number has to be written first, since
        // push_back can invalidate the iterator.
        Text += fmt::format(", texture {}", found - _textures.begin());
        if (found == _textures.end()) _textures.push_back(sprite.Texture);
        if (sprite.Border != 0) Text += " with border " + TextOf(sprite.Border);
        if (sprite.Part != Rect{0, 0, 1, 1}) Text += ", part " + TextOf(sprite.Part);
    }

    std::vector<Asset<Texture>> _textures;
};

}  // namespace

std::string DescribeCanvas(const Ref<SceneObject>& canvas) {
    Description description;
    description.Add(*canvas, "");
    description.AddTextures();
    return description.Text;
}

std::string DescribeGui() {
    std::string text;
    for (const Gui::Item& item : Gui::Drawn()) {
        text += fmt::format("{}, depth {}{}", TextOf(item.Area), item.Depth, TextOf("colour", item.Tint));
        if (!item.Text.empty()) text += ", " + Quote(item.Text) + TextOf(item.Style);
        text += item.IsButton ? ", button\n" : "\n";
    }
    return text;
}

}  // namespace Velmora::Testing
