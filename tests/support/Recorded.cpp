/*
 * Compares a text that a test has produced with a recorded file, or writes that file anew when
 * recording is on. IsAsRecorded chooses between the two and turns the result of Differences into a
 * test result. Differences walks through the lines of both texts in parallel and, after a
 * mismatch, looks for the nearest place where they agree again. Lines count as the same if
 * IsNearlySame finds equal text around numbers that lie within the tolerance.
 */
#include "tests/support/Recorded.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>
#include <vector>

#include "base/Files.h"
#include "base/Numbers.h"

namespace Velmora::Testing {

bool IsRecording() {
    const char* const value = std::getenv("RECORD");
    return value && std::string_view(value) == "1";
}

std::string RecordPath(const std::string& name) { return Files::Join(TESTS_FOLDER, name); }

namespace {

// The lines are views into the text, which must outlive them. A final line break adds no empty
// line, so "a" and "a\n" give the same result, while "a\n\nb" gives three lines.
std::vector<std::string_view> LinesOf(std::string_view text) {
    std::vector<std::string_view> lines;
    while (!text.empty()) {
        const std::size_t end = std::min(text.find('\n'), text.size());
        lines.push_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return lines;
}

// Removes the number at the start of the text and returns it. Returns an empty text if there is no number.
std::string_view TakeNumber(std::string_view& text) {
    // This is 1 if there is a minus, and the digits are searched from there. In "-12.5s", the
    // digits end at 3 and the fraction at 5, so "-12.5" is taken and "s" remains. A minus without
    // a digit behind it is no number and stays in the text.
    const std::size_t sign = text.starts_with('-');
    std::size_t end = std::min(text.find_first_not_of("0123456789", sign), text.size());
    if (end == sign) return {};
    if (end < text.size() && text[end] == '.')
        end = std::min(text.find_first_not_of("0123456789", end + 1), text.size());
    const std::string_view number = text.substr(0, end);
    text.remove_prefix(end);
    return number;
}

bool IsNearlySame(std::string_view a, std::string_view b, double tolerance) {
    if (a == b) return true;
    if (tolerance == 0) return false;
    // Each pass takes either a whole number or one other character from both texts. With a
    // tolerance of 0.01, "x 1.5" and "x 1.505" are the same, although their lengths differ.
    while (!a.empty() && !b.empty()) {
        const std::string_view first = TakeNumber(a);
        const std::string_view second = TakeNumber(b);
        if (first.empty() != second.empty()) return false;
        if (first.empty()) {
            if (a[0] != b[0]) return false;
            a.remove_prefix(1);
            b.remove_prefix(1);
        } else if (first != second) {
            const auto x = ToNumber<double>(first);
            const auto y = ToNumber<double>(second);
            if (!x || !y || std::abs(*x - *y) > tolerance) return false;
        }
    }
    return a.empty() && b.empty();
}

}  // namespace

std::vector<std::string> Differences(std::string_view before, std::string_view now, double tolerance) {
    const auto linesBefore = LinesOf(before);
    const auto linesNow = LinesOf(now);
    const auto isSame = [&](std::size_t i, std::size_t j) {
        // The limits matter, because findNextSame also tries positions behind the end of either
        // text.
        return i < linesBefore.size() && j < linesNow.size() &&
               IsNearlySame(linesBefore[i], linesNow[j], tolerance);
    };
    // Returns how many lines of `before` and of `now` to skip until the next lines are the same again.
    const auto findNextSame = [&](std::size_t i, std::size_t j) {
        constexpr std::size_t maxSkipped = 200;
        // Tries the smallest total of skipped lines first, so the reported difference stays short.
        // If A B C becomes A X B C, the search starts at B and X and finds (0, 1): only X is new.
        // The limit bounds the work for texts that have little in common.
        for (std::size_t skipped = 1; skipped < maxSkipped; ++skipped)
            for (std::size_t removed = 0; removed <= skipped; ++removed)
                if (isSame(i + removed, j + skipped - removed)) return std::pair(removed, skipped - removed);
        // Without a match, one line of each text counts as different and the search goes on from
        // the next ones.
        return std::pair<std::size_t, std::size_t>(1, 1);
    };

    std::vector<std::string> differences;
    const auto add = [&](const char* sign, std::size_t index, std::string_view line) {
        // Line numbers count from 1, in the recorded text for a minus and in the new text for a
        // plus.
        differences.push_back(fmt::format("{:5} {} {}", index + 1, sign, line));
    };
    for (std::size_t i = 0, j = 0; i < linesBefore.size() || j < linesNow.size();) {
        if (isSame(i, j)) {
            ++i;
            ++j;
            continue;
        }
        const auto [removed, added] = findNextSame(i, j);
        // The fallback (1, 1) can reach past the end of a text that is already used up, hence the
        // limit. The other text still advances, so the outer loop ends.
        for (const std::size_t end = std::min(i + removed, linesBefore.size()); i < end; ++i)
            add("-", i, linesBefore[i]);
        for (const std::size_t end = std::min(j + added, linesNow.size()); j < end; ++j)
            add("+", j, linesNow[j]);
    }
    return differences;
}

testing::AssertionResult IsAsRecorded(const std::string& name, std::string_view text, double tolerance) {
    const std::string path = RecordPath(name);
    // Recording replaces the file without any comparison, so the test passes whatever the text is.
    if (IsRecording()) {
        Files::CreateFolders(Files::Parent(path));
        Files::Replace(path, text);
        return testing::AssertionSuccess();
    }
    const std::string howToRecord =
        "\nIf this is deliberate, record the result anew with RECORD=1 ./test PATTERN, and review the file.";
    if (!Files::Exists(path)) return testing::AssertionFailure() << path << " is missing." << howToRecord;
    const auto differences = Differences(Files::ReadText(path), text, tolerance);
    if (differences.empty()) return testing::AssertionSuccess();
    constexpr std::size_t maxShown = 40;
    std::string shown;
    for (std::size_t i = 0; i < std::min(differences.size(), maxShown); ++i) shown += differences[i] + "\n";
    if (differences.size() > maxShown)
        shown += fmt::format("and {} further lines\n", differences.size() - maxShown);
    return testing::AssertionFailure()
           << path << " is different. Recorded lines have a minus, new ones a plus:\n"
           << shown << howToRecord;
}

}  // namespace Velmora::Testing
