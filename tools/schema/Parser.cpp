// Reads a .msg file.
#include <cctype>
#include <filesystem>
#include <map>
#include <set>
#include <sstream>
#include <utility>

#include "tools/schema/Schema.h"

namespace Velmora::Schema {

namespace {

const std::set<std::string> PlainTypes = {"u8", "u16", "u32", "u64", "wstr", "astr", "obj", "rest"};

// One class's line, taken apart from left to right.
class ClassParser {
  public:
    ClassParser(const std::string& file, int line, const std::string& text)
        : _file(file), _line(line), _text(text) {}

    Class Parse() {
        Class result;
        result.Schema = _text;
        result.File = _file;
        result.Line = _line;
        result.Name = Word("a class name");
        if (Accept('=')) result.Id = Word("a class id");
        Expect(':');
        if (!AtEnd()) result.Fields = Fields(result.Name);
        if (!AtEnd()) Fail("unexpected '" + _text.substr(_at) + "'");
        return result;
    }

  private:
    std::vector<Field> Fields(const std::string& owner) {
        std::vector<Field> fields;
        std::set<std::string> names;
        do {
            Field field;
            field.Name = Word("a field name");
            if (!names.insert(field.Name).second) Fail("field " + field.Name + " stands twice in " + owner);
            ParseType(field, owner);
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
            field.Size = std::stoi(width.substr(1)) / 8;
            // An item class cannot hold another of its own name.
            const std::string name = field.Name + "Item";
            field.Item = Record{name == owner ? field.Name + "SubItem" : name, {}};
            field.Item->Fields = Fields(field.Item->Name);
            Expect('}');
            return;
        }
        field.Type = Word("a type");
        if (field.Type == "byte") {
            Expect('[');
            const std::string size = Word("a size");
            if (size.find_first_not_of("0123456789") != size.npos || size.size() > 4)
                Fail("bad size: " + size);
            field.Size = std::stoi(size);
            Expect(']');
        } else if (!PlainTypes.contains(field.Type)) {
            Fail("unknown type " + field.Type);
        }
    }

    std::string Word(const std::string& what) {
        SkipBlanks();
        const std::size_t start = _at;
        while (_at < _text.size() &&
               (std::isalnum(static_cast<unsigned char>(_text[_at])) || _text[_at] == '_'))
            ++_at;
        if (start == _at) Fail("expected " + what);
        return _text.substr(start, _at - start);
    }

    bool Accept(char c) {
        SkipBlanks();
        if (_at == _text.size() || _text[_at] != c) return false;
        ++_at;
        return true;
    }

    void Expect(char c) {
        if (!Accept(c)) Fail(std::string("expected '") + c + "'");
    }

    bool AtEnd() {
        SkipBlanks();
        return _at == _text.size();
    }

    void SkipBlanks() {
        while (_at < _text.size() && _text[_at] == ' ') ++_at;
    }

    [[noreturn]] void Fail(const std::string& what) const { throw Error(_file, _line, what); }

    const std::string& _file;
    int _line;
    const std::string& _text;
    std::size_t _at = 0;
};

}  // namespace

Family Parse(const std::string& file, const std::string& text) {
    Family family{std::filesystem::path(file).stem().string(), {}};
    std::istringstream lines(text);
    std::string heading, pending;
    int pendingLine = 0, number = 0;
    auto finish = [&] {
        if (pending.empty()) return;
        family.Classes.push_back(ClassParser(file, pendingLine, pending).Parse());
        family.Classes.back().Heading = std::exchange(heading, "");
        pending.clear();
    };
    for (std::string line; std::getline(lines, line);) {
        ++number;
        const std::size_t first = line.find_first_not_of(" \t\r");
        if (first == line.npos) continue;
        line.erase(line.find_last_not_of(" \t\r") + 1);
        if (first > 0) {
            if (pending.empty()) throw Error(file, number, "nothing to continue");
            pending += " " + line.substr(first);
            continue;
        }
        finish();
        if (line[0] == '#') {
            heading = line.substr(line.find_first_not_of("# "));
        } else {
            pending = line;
            pendingLine = number;
        }
    }
    finish();
    return family;
}

void CheckNames(const std::vector<Family>& families) {
    std::map<std::string, const Class*> known;
    for (const Family& family : families)
        for (const Class& type : family.Classes)
            if (auto [first, isNew] = known.emplace(type.Name, &type); !isNew)
                throw Error(type.File, type.Line,
                            "class " + type.Name + " stands at " + first->second->File + ":" +
                                std::to_string(first->second->Line) + " already");
}

}  // namespace Velmora::Schema
