// Tests of the schema compiler, above all of its error messages.
#include "tools/schema/Schema.h"

#include <gtest/gtest.h>

namespace Velmora::Schema {
namespace {

std::string ErrorOf(const std::string& text) {
    try {
        CheckNames({Parse("first.msg", "PqKnown:\n"), Parse("second.msg", text)});
    } catch (const Error& error) {
        return error.what();
    }
    return "";
}

TEST(Schema, ErrorsNameTheFileTheLineAndTheFault) {
    struct Case {
        const char *Text, *Error;
    };
    for (const Case& c :
         {Case{"\nPqA: F1 u8,\n    F2 u9\n", "second.msg:2: unknown type u9"},
          Case{"PqA: F1 u8, F1 u16", "second.msg:1: field F1 appears twice in PqA"},
          Case{"PqA:\nPqKnown: F1 u8", "second.msg:2: class PqKnown is already defined at first.msg:1"},
          Case{"PqA: L1 [u32]{V0 u8", "second.msg:1: expected '}'"},
          Case{"PqA: L1 [u64]{V0 u8}", "second.msg:1: bad width of a count: u64"},
          Case{"PqA: F1 u8 F2 u8", "second.msg:1: unexpected 'F2 u8'"},
          Case{"    F1 u8", "second.msg:1: nothing to continue"},
          Case{"#\nPqA: while u8", "second.msg:2: no field can be called while"},
          Case{"PqA: Id u8", "second.msg:1: no field can be called Id"},
          Case{"PqA: L1 [u8]{V0 u8}, L1Item u8", "second.msg:1: field L1Item appears twice in PqA"},
          Case{"PqA: F1 rest, F2 u8", "second.msg:1: field F2 follows the rest of the body"},
          Case{"PqA: F1 obj(PqKnown), L1 [u8]{V0 obj(PqB)}", "second.msg:1: there is no class PqB"},
          Case{"PqA = twelve: F1 u8", "second.msg:1: bad class id: twelve"},
          Case{"PqA = 0x0C:\nPqB = 0xC:", "second.msg:2: class id 0xC is already defined at second.msg:1"}})
        EXPECT_EQ(ErrorOf(c.Text), c.Error);
}

TEST(Schema, NestedListsWithTheSameNameGetDifferentElementClasses) {
    const Family family = Parse("f.msg", "PqA = 0x12: L1 [u8]{L1 [u16]{V0 byte[4]}, L2 [u32]{V0 obj}}");
    // The outer L1 holds an inner L1 and an L2. The inner one cannot also call its element class
    // L1Item, so it gets L1SubItem, while L2 has no clash and keeps the usual form.
    const Record& item = *family.Classes[0].Fields[0].Item;
    EXPECT_EQ(family.Classes[0].Id, "0x12");
    EXPECT_EQ(item.Name, "L1Item");
    EXPECT_EQ(item.Fields[0].Item->Name, "L1SubItem");
    EXPECT_EQ(item.Fields[0].Item->Fields[0].Size, 4);
    EXPECT_EQ(item.Fields[1].Item->Name, "L2Item");
}

}  // namespace
}  // namespace Velmora::Schema
