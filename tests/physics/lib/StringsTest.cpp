// The PC program's strings and its conversions between numbers and texts.
#include <gtest/gtest.h>

#include <optional>

#include "physics/translated/lib/NumberText.h"
#include "physics/translated/lib/ObjectReader.h"
#include "tests/support/PcLibraries.h"

namespace Velmora::Exact::X86 {
namespace {

// Checks strings in emulated memory that share reference-counted texts, and the conversions from
// text to integer and back. A string is a 4-byte slot with the address of its text; the length and
// reference count are in a header that HeaderOf finds from the string. The tests build inputs with
// Libraries and read results back through TextOf and RefsOf.
struct StringsTest : testing::Test {
    std::string TextOf(Ptr<WideString> string) { return Libraries.Text(Machine.Get(string).Text); }
    i32 RefsOf(Ptr<WideString> string) {
        return Machine.Get(HeaderOf(Machine, string)->*StringHeader::RefCount);
    }

    Cpu Machine;
    PcLibraries Libraries{Machine};
};

TEST_F(StringsTest, CopiesShareTheirTextUntilOneIsChanged) {
    const auto a = Libraries.String(u"Velmora");
    const auto b = Libraries.String(u"");
    AssignString(Machine, b, a);
    EXPECT_EQ(Machine.Get(a).Text, Machine.Get(b).Text);
    EXPECT_EQ(RefsOf(a), 2);
    // Both strings already share this text, so assigning it again must leave the count at 2.
    AssignString(Machine, b, a);
    EXPECT_EQ(RefsOf(a), 2);

    const auto longer = Libraries.String(u" drives through the city");
    // The text is still shared with a, so b needs storage of its own before the 7 characters are
    // written; otherwise a would change too.
    AssignText(Machine, b, Machine.Get(longer).Text, 7);
    EXPECT_EQ(TextOf(a), "Velmora");
    EXPECT_EQ(TextOf(b), " drives");
    AssignText(Machine, b, Machine.Get(b).Text + 1, 6);  // a part of its own text
    EXPECT_EQ(TextOf(b), "drives");

    const Ptr<WideString> joined(Machine.Alloc(4));
    JoinStrings(Machine, joined, a, longer);
    EXPECT_EQ(TextOf(joined), "Velmora drives through the city");
    EmptyString(Machine, joined);
    EXPECT_EQ(TextOf(joined), "");
}

TEST_F(StringsTest, RefusesLengthsBeyondTheStorage) {
    const auto a = Libraries.String(u"abc");
    SetStringLength(Machine, a, 3);
    EXPECT_THROW(SetStringLength(Machine, a, 4), PcException);
    EXPECT_THROW(SetStringLength(Machine, a, -1), PcException);
}

TEST_F(StringsTest, ComparesTextsByTheirFirstDifference) {
    const auto a = Libraries.String(u"abc");
    EXPECT_EQ(CompareText(Machine, a, Machine.Get(Libraries.String(u"abd")).Text), -1);
    EXPECT_EQ(CompareText(Machine, a, Machine.Get(Libraries.String(u"ab")).Text), 1);
    EXPECT_EQ(CompareText(Machine, a, Machine.Get(Libraries.String(u"abc")).Text), 0);
}

TEST_F(StringsTest, OnlyTheEmptyNameHasTheHashZero) {
    // The value matches two running sums over the bytes 41 00 42 00: the low half is 65 + 0 + 66 +
    // 0 = 131 = 0x83, the high half adds up the intermediate sums, 65 + 65 + 131 + 131 = 392 =
    // 0x188.
    EXPECT_EQ(NameHash(Machine, Libraries.String(u"AB")), 0x01880083u);
    EXPECT_EQ(NameHash(Machine, Libraries.String(u"")), 0u);
    // Both sums are 0 for a single zero character, yet the result must be 1, since 0 is kept for
    // the empty name.
    EXPECT_EQ(NameHash(Machine, Libraries.String(std::u16string_view(u"\0", 1))), 1u);
}

TEST_F(StringsTest, ParsesIntegersLikeThePcProgram) {
    struct Case {
        const char16_t* Text;
        std::optional<u32> Value;
        const char* Rest = "";
        bool Negative = false;
    };
    const u32 value = Machine.Alloc(4), sign = Machine.Alloc(4);
    // A leading 0 means octal: 0107 is 64 + 7 = 71, and 08 stops before the 8. A fraction and a
    // comma after the number are skipped, a semicolon is not. Values from 2^32 on fail.
    for (const auto& [text, wanted, rest, negative] : std::initializer_list<Case>{
             {u"  42", 42},
             {u"0x1F;", 31, ";"},
             {u"0x9aFf0", 0x9AFF0},
             {u"0xFFFFFFFF", 0xFFFFFFFF},
             {u"0x100000000", {}},
             {u"0x", {}},
             {u"0107", 71},
             {u"08", 0, "8"},
             {u"+-7", 7, "", true},
             {u"+", {}},
             {u"4294967296", {}},
             {u"12.75, x", 12, " x"},
             {u"seven", {}},
         }) {
        const auto end =
            ParseInteger(Machine, Machine.Get(Libraries.String(text)).Text, Ptr<u8>(sign), Ptr<u32>(value));
        ASSERT_EQ(static_cast<bool>(end), wanted.has_value()) << ToUtf8(text);
        if (!wanted) continue;
        EXPECT_EQ(Machine.R32(value), *wanted) << ToUtf8(text);
        EXPECT_EQ(Libraries.Text(end), rest);
        // The sign is reported apart from the value, which stays 7 for +-7. The slot is reused, so
        // positive numbers must write 0 to it.
        EXPECT_EQ(Machine.R8(sign), negative);
    }
}

TEST_F(StringsTest, FormattedNumbersSurviveTheNextCall) {
    const Ptr<WideString> first(Machine.Alloc(4)), second(Machine.Alloc(4));
    FormatInteger(Machine, first, 4'000'000'000);
    FormatInteger(Machine, second, 7);  // overwrites the stack that the first call used
    EXPECT_EQ(TextOf(first), "4000000000");
    EXPECT_EQ(Machine.Get(HeaderOf(Machine, first)->*StringHeader::Length), 10);
}

}  // namespace
}  // namespace Velmora::Exact::X86
