// Parses .msg files. Schema.h describes their format.
#include <algorithm>
#include <cctype>
#include <filesystem>
#include <map>
#include <set>
#include <sstream>
#include <utility>

#include "tools/schema/Schema.h"

namespace Velmora::Schema {

namespace {

// The types that ParseType accepts as a bare word. Lists and byte[N] have their own syntax and are
// handled apart.
const std::set<std::string> PlainTypes = {"u8", "u16", "u32", "u64", "wstr", "astr", "obj", "rest"};
// Names that a field cannot have, because the generated class already uses them.
const std::set<std::string> ReservedNames = {
    "AStr",   "C",    "Class",          "ClassId", "Each",     "Fixed",      "Id",       "List",
    "Object", "Read", "RegisteredName", "Rest",    "RecordOf", "SimpleName", "ToString", "Write"};

// Parses the schema of one class, from left to right.
class ClassParser {
  public:
    // Keeps references to both strings, so they must outlive the parser.
    ClassParser(const std::string& file, int line, const std::string& text)
        : _file(file), _line(line), _text(text) {}

    // Reads a name, an optional "= id", a colon and the fields, as in "A = 0x1F: B u8, C
    // byte[16]". Text left over after that is an error.
    Class Parse() {
        Class result;
        result.Schema = _text;
        result.File = _file;
        result.Line = _line;
        result.Name = Word("a class name");
        if (Accept('=')) {
            result.Id = Word("a class id");
            // Allows 1 to 8 hexadecimal digits after 0x. The value thus fits into 32 bits, and
            // std::stoul in CheckNames cannot overflow.
            if (!result.Id.starts_with("0x") || result.Id.size() < 3 || result.Id.size() > 10 ||
                result.Id.find_first_not_of("0123456789abcdefABCDEF", 2) != result.Id.npos)
                Fail("bad class id: " + result.Id);
        }
        Expect(':');
        // A class may have no fields, but Fields needs at least one, so an empty list "{}" is an
        // error.
        if (!AtEnd()) result.Fields = Fields(result.Name);
        if (!AtEnd()) Fail("unexpected '" + _text.substr(_position) + "'");
        return result;
    }

  private:
    // Reads fields up to the first one without a comma after it, and leaves what follows to the
    // caller. ParseType calls this again for the elements of a list, with their struct as the
    // owner.
    std::vector<Field> Fields(const std::string& owner) {
        std::vector<Field> fields;
        std::set<std::string> names;
        do {
            Field field;
            field.Name = Word("a field name");
            if (!std::isupper(static_cast<unsigned char>(field.Name[0])) ||
                ReservedNames.contains(field.Name) || field.Name == owner)
                Fail("no field can be called " + field.Name);
            if (!names.insert(field.Name).second) Fail("field " + field.Name + " appears twice in " + owner);
            // The check runs when another field follows, so a rest in the last place passes.
            if (!fields.empty() && fields.back().Type == "rest")
                Fail("field " + field.Name + " follows the rest of the body");
            ParseType(field, owner);
            // The struct of the elements is a member of the same class as the fields, so both
            // share one set of names. A list B rules out a field BItem, whether it comes before or
            // after.
            if (field.Item && !names.insert(field.Item->Name).second)
                Fail("the elements of " + field.Name + " need the name " + field.Item->Name);
            fields.push_back(std::move(field));
        } while (Accept(','));
        return fields;
    }

    void ParseType(Field& field, const std::string& owner) {
        if (Accept('[')) {
            const std::string width = Word("the width of a count");
            if (width != "u8" && width != "u16" && width != "u32") Fail("bad width of a count: " + width);
            Expect(']');
            Expect('{');
            field.Type = "list";
            // Turns bits into bytes: "u16" becomes 16, then 2.
            field.Size = std::stoi(width.substr(1)) / 8;
            // In C++, a class cannot contain another class with its own name.
            const std::string name = field.Name + "Item";
            // A list B inside the elements of another list B has the owner BItem, so its own
            // elements become BSubItem.
            field.Item = Record{name == owner ? field.Name + "SubItem" : name, {}};
            field.Item->Fields = Fields(field.Item->Name);
            Expect('}');
            return;
        }
        field.Type = Word("a type");
        if (field.Type == "byte") {
            Expect('[');
            const std::string size = Word("a size");
            // At most four digits, so std::stoi cannot overflow.
            if (size.find_first_not_of("0123456789") != size.npos || size.size() > 4)
                Fail("bad size: " + size);
            field.Size = std::stoi(size);
            Expect(']');
        } else if (!PlainTypes.contains(field.Type)) {
            Fail("unknown type " + field.Type);
        } else if (field.Type == "obj" && Accept('(')) {
            // A bare obj leaves ObjectClass empty, and CheckObjectClasses then accepts it.
            field.ObjectClass = Word("a class name");
            Expect(')');
        }
    }

    // Reads a name or number. `what` says in the error what was expected.
    std::string Word(const std::string& what) {
        SkipSpaces();
        const std::size_t start = _position;
        while (_position < _text.size() &&
               (std::isalnum(static_cast<unsigned char>(_text[_position])) || _text[_position] == '_'))
            ++_position;
        if (start == _position) Fail("expected " + what);
        return _text.substr(start, _position - start);
    }

    // Skips the character if it is next, and returns whether it was.
    bool Accept(char c) {
        SkipSpaces();
        if (_position == _text.size() || _text[_position] != c) return false;
        ++_position;
        return true;
    }

    void Expect(char c) {
        if (!Accept(c)) Fail(std::string("expected '") + c + "'");
    }

    bool AtEnd() {
        SkipSpaces();
        return _position == _text.size();
    }

    // Skips only blanks. A tab between two words is not skipped and leads to an error.
    void SkipSpaces() {
        while (_position < _text.size() && _text[_position] == ' ') ++_position;
    }

    // Reports the line where the class begins, even if the mistake is on a continuation line.
    [[noreturn]] void Fail(const std::string& what) const { throw Error(_file, _line, what); }

    const std::string& _file;
    int _line;
    const std::string& _text;
    std::size_t _position = 0;
};

// Throws an Error if an obj in the record has an unknown class.
void CheckObjectClasses(const Record& record, const Class& type,
                        const std::map<std::string, const Class*>& known) {
    // Records do not know their place in the file, so the class around them is passed down for the
    // error.
    for (const Field& field : record.Fields) {
        if (!field.ObjectClass.empty() && !known.contains(field.ObjectClass))
            throw Error(type.File, type.Line, "there is no class " + field.ObjectClass);
        if (field.Item) CheckObjectClasses(*field.Item, type, known);
    }
}

}  // namespace

// The family is named after the file: race_rooms.msg gives race_rooms. A class starts in the first
// column, and indented lines continue it.
Family Parse(const std::string& file, const std::string& text) {
    Family family{std::filesystem::path(file).stem().string(), {}};
    std::istringstream lines(text);
    std::string heading;
    std::string schema;  // the lines of the current class
    int schemaLine = 0;
    int number = 0;
    // Parses the collected class, which is complete only when the next unindented line or the end
    // of the file is reached. Taking the heading out leaves none for the classes after it.
    auto finish = [&] {
        if (schema.empty()) return;
        family.Classes.push_back(ClassParser(file, schemaLine, schema).Parse());
        family.Classes.back().Heading = std::exchange(heading, "");
        schema.clear();
    };
    for (std::string line; std::getline(lines, line);) {
        ++number;
        // Counting \r as white space lets files with Windows line ends work. Empty lines are
        // skipped and do not end a class.
        const std::size_t first = line.find_first_not_of(" \t\r");
        if (first == line.npos) continue;
        line.erase(line.find_last_not_of(" \t\r") + 1);
        if (first > 0) {
            if (schema.empty()) throw Error(file, number, "nothing to continue");
            schema += " " + line.substr(first);
            continue;
        }
        // Must run before the line is stored, or a new heading would go to the class above it and
        // a new schema would overwrite the old one.
        finish();
        if (line[0] == '#') {
            // A line with nothing but "#" finds no other character, and std::min then makes the
            // heading empty instead of letting substr throw.
            heading = line.substr(std::min(line.find_first_not_of("# "), line.size()));
        } else {
            schema = line;
            schemaLine = number;
        }
    }
    finish();
    return family;
}

void CheckNames(const std::vector<Family>& families) {
    std::map<std::string, const Class*> known;
    std::map<unsigned long, const Class*> ids;
    // emplace keeps the first entry, so the error is reported at the second definition and points
    // to the first.
    const auto check = [](auto& classes, const auto& key, const Class& type, const std::string& what) {
        if (const auto [first, isNew] = classes.emplace(key, &type); !isNew)
            throw Error(type.File, type.Line,
                        what + " is already defined at " + first->second->File + ":" +
                            std::to_string(first->second->Line));
    };
    for (const Family& family : families)
        for (const Class& type : family.Classes) {
            check(known, type.Name, type, "class " + type.Name);
            // Ids are compared as numbers, so 0x1F and 0x001f count as the same.
            if (!type.Id.empty()) check(ids, std::stoul(type.Id, nullptr, 16), type, "class id " + type.Id);
        }
    // Needs a second pass, because an obj may name a class that comes later or belongs to another
    // family.
    for (const Family& family : families)
        for (const Class& type : family.Classes) CheckObjectClasses(type, type, known);
}

}  // namespace Velmora::Schema
