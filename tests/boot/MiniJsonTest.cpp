/*
 * Parses short texts and checks the values read from them, the conversion of numbers to integers,
 * and the message of the exception that a malformed text causes.
 */
#include "boot/update/MiniJson.h"

#include <gtest/gtest.h>

#include "base/Errors.h"

namespace Velmora::Boot {
namespace {

// Returns the error of a text that is not JSON, or "none".
std::string ErrorOf(std::string_view text) try {
    MiniJson::Parse(text);
    return "none";
} catch (const InvalidDataException& error) {
    return error.what();
}

TEST(MiniJsonTest, ReadsAllKindsOfValues) {
    const auto json = MiniJson::Parse(
        "\t{ \"none\":[ ], \"a\" : 1, \"a\": 2, \"t\":\"\\u00e9\\ud83d\\ude00 ไ\\n\\/\",\"n\":-2.9, "
        "\"e\":[1e3,+.5,true,null,-1e999]}\r\n ");
    // A key that occurs twice has its last value: 2, not 1.
    EXPECT_EQ(MiniJson::Integer(&json, "a"), 2);
    EXPECT_EQ(MiniJson::Str(&json, "t"), "é😀 ไ\n/");
    // -2.9 is cut towards zero and not rounded down to -3.
    EXPECT_EQ(MiniJson::Integer(&json, "n"), -2);
    const auto& list = *MiniJson::Get(&json, "e")->As<MiniJson::Array>();
    ASSERT_EQ(list.size(), 5u);
    EXPECT_EQ(*list[0].As<double>(), 1000);
    EXPECT_EQ(*list[1].As<double>(), 0.5);
    EXPECT_EQ(MiniJson::ToInteger(*list[4].As<double>()), INT64_MIN);
    // A value of the wrong kind counts as 0 here, and as no text in the next line.
    EXPECT_EQ(MiniJson::Integer(&json, "t"), 0);
    EXPECT_EQ(MiniJson::Str(&json, "a"), std::nullopt);
    EXPECT_EQ(MiniJson::Get(nullptr, "a"), nullptr);
    EXPECT_EQ(MiniJson::ToInteger(1e300), INT64_MAX);
}

TEST(MiniJsonTest, SaysWhereATextIsWrong) {
    // Positions start at 0 and count characters, not bytes: the three Thai letters take nine bytes
    // in UTF-8, yet the minus sign after the closing quote is at 5.
    const std::pair<std::string, const char*> cases[] = {
        {"", "end of text"},
        {"[1,]", "value at 3"},
        {"[1 2]", "] at 3"},
        {"truex", "text after the value at 4"},
        {"{a", "key at 1"},
        {"{\"a\" 1}", ": at 5"},
        {"{\"a\":1]", "} at 6"},
        {"\"ไทย\"-", "text after the value at 5"},
        {"\"a\\", "open string"},
        {"\"\\u12", "\\u at 3"},
        {"1e", "value at 0"},
        {"+-1", "value at 0"},
        {std::string(100'000, '['), "nesting at 64"},
    };
    for (const auto& [text, error] : cases) EXPECT_EQ(ErrorOf(text), error) << text.substr(0, 20);
}

}  // namespace
}  // namespace Velmora::Boot
