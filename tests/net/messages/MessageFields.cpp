/*
 * Turns one list of field names per class into messages whose fields hold recognizable bytes, and
 * into short texts for tests. Each MESSAGE line specializes Named, whose Visit hands names and
 * fields to a visitor, and during static initialization stores two functions under the address of
 * the class. MakeMarked and Describe find these functions through the class. Marker fills a new
 * message with marks from FieldMarks, and LayoutOf uses the same marks to turn serialized bytes
 * back into names.
 */
#include "tests/net/messages/MessageFields.h"

#include <fmt/format.h>

#include <map>
#include <stdexcept>

#include "base/Numbers.h"
#include "base/Text.h"
#include "net/catalogue/field/field.h"
#include "net/catalogue/login/login.h"
#include "net/codec/PacketRegistry.h"
#include "net/messages/Agents.h"
#include "net/messages/CarStates.h"
#include "net/messages/Cars.h"
#include "net/messages/Characters.h"
#include "net/messages/FieldEntry.h"
#include "net/messages/Handshake.h"
#include "net/messages/Inventory.h"
#include "net/messages/LoginMessages.h"
#include "net/messages/Npcs.h"
#include "net/messages/Peers.h"
#include "net/messages/Propagate.h"
#include "net/messages/Quests.h"
#include "net/messages/Relay.h"
#include "net/messages/ServerTables.h"

namespace Velmora::Testing {

using namespace Protocol::GameServer;
using Core::Packets::ClassOf;
using Core::Packets::PacketRegistry;

namespace {

// A copy of a T that passes its fields to a visitor, each with its name.
template <class T> struct Named;
// Named has no general definition, so sizeof is valid only for a type with a FIELDS line. That
// line has to stand above the messages that contain the record, because the answer for a type must
// not change within the file.
template <class T>
concept HasNames = requires {
    sizeof(Named<T>);
};

// The macros pass the fields twice, as one text and as arguments: "V1, V2, Shift" is split into
// three names for three references. The fold runs from left to right, so i keeps names and fields
// in step. Without fields, nothing is visited.
template <class V, class... F> void VisitAll(V& visit, std::string_view names, F&... fields) {
    const std::vector<std::string_view> each = Split(names, ',');
    std::size_t i = 0;
    (visit(std::string(Trim(each[i++])), fields), ...);
}

// Returns an empty text for 0, for empty texts and lists, and for lists of zeros.
template <class F> std::string TextOf(const F& value) {
    if constexpr (std::is_floating_point_v<F>) {
        return value == 0 ? "" : ShortFixed(value, 3);
    } else if constexpr (std::is_arithmetic_v<F>) {
        return value == 0 ? "" : std::to_string(value);
    } else if constexpr (std::is_convertible_v<F, std::u16string_view>) {
        // Texts and byte buffers also have begin(), so they have to be handled above the branch
        // for lists, which would print them number by number.
        return value.empty() ? "" : "'" + ToUtf8(value) + "'";
    } else if constexpr (std::is_convertible_v<const F&, const ByteBuffer&>) {
        return value.empty() ? "" : fmt::format("{} bytes", value.size());
    } else if constexpr (requires { value.begin(); }) {
        std::string texts;
        bool isEmpty = true;
        for (const auto& element : value) {
            const std::string text = TextOf(element);
            isEmpty &= text.empty();
            // A zero inside a list is written out to keep the others in their places: {0, 5} gives
            // "(0 5)", while {0, 0} gives an empty text.
            texts += (texts.empty() ? "" : " ") + (text.empty() ? "0" : text);
        }
        return isEmpty ? "" : "(" + texts + ")";
    } else if constexpr (requires { value.has_value(); }) {
        return value ? TextOf(*value) : "";
    } else {
        return "...";  // a record or an embedded message
    }
}

// Follows the order of the FIELDS line. Each entry begins with a space, so the text can be
// appended directly to a class name or to another description.
template <class T> std::string DescribeFields(const T& record) {
    std::string text;
    Named<T>(record).Visit([&](const std::string& name, const auto& field) {
        if (const std::string value = TextOf(field); !value.empty()) text += " " + name + "=" + value;
    });
    return text;
}

// Gives fields their marks as values. A name begins with those of the records that contain the field.
struct Marker {
    FieldMarks& Marks;

    // Chooses by type how to fill the field, and calls itself for what is inside: the parts of a
    // pair, the target of a pointer, the value of an optional. A mark is taken only at numbers and
    // at an AStr.
    template <class F> void operator()(const std::string& name, F& field) {
        if constexpr (HasNames<F>) {
            // This is a copy, so the marks reach the real field only through the assignment at the
            // end of the branch.
            Named<F> record(field);
            // The message itself has an empty name. Its field Car is therefore "Car", and a field
            // of that record is "Car.CarId".
            const std::string prefix = name.empty() ? "" : name + ".";
            record.Visit([&](const std::string& inner, auto& value) { (*this)(prefix + inner, value); });
            field = record;
        } else if constexpr (std::is_arithmetic_v<F>) {
            MarkNumbers(name, &field, 1);
        } else if constexpr (std::is_same_v<F, AStr>) {
            // One character with the mark as its code, 002A for the mark 2A. The memset for other
            // UTF-16 texts gives 2A2A.
            field = std::u16string(1, Marks.Add(name));
        } else if constexpr (requires { field.first; }) {
            (*this)(name + ".first", field.first);
            (*this)(name + ".second", field.second);
        } else if constexpr (std::is_same_v<F, Object>) {
            // The type Object does not say which class belongs in the field. A PrUdpEcho fills the
            // place, and its F10 takes the mark under the name of the field itself.
            const auto object = std::make_shared<PrUdpEcho>();
            (*this)(name, object->F10);
            field = object;
        } else if constexpr (requires { typename F::element_type; }) {
            field = std::make_shared<typename F::element_type>();
            (*this)(name, *field);
        } else if constexpr (requires { field.emplace(); }) {
            (*this)(name, field.emplace());
        } else if constexpr (std::is_same_v<F, std::vector<ByteBuffer>>) {
            // Each element is a whole object in bytes. Marks written over them would destroy its
            // class id and counts, so a CharacterInfo is marked first and serialized afterwards.
            CharacterInfo character;
            (*this)(name, character);
            field = {character.ToObjectBytes()};
        } else {
            // An empty list would leave nothing to mark, so it gets one element. A std::array has
            // no resize and keeps its length.
            if constexpr (requires { field.resize(1); })
                if (field.empty()) field.resize(1);
            // Numbers in a row share one mark: an array of 3 floats is one field of 12 bytes. In
            // other lists only the first element is marked.
            if constexpr (std::is_arithmetic_v<typename F::value_type>)
                MarkNumbers(name, field.data(), field.size());
            else
                (*this)(name, *field.begin());
        }
    }

    // Adds the initial value to the name, if there is one.
    template <class T> void MarkNumbers(const std::string& name, T* numbers, std::size_t count) {
        // The mark overwrites the default value, so a default other than 0 is kept in the name: a
        // field F30 that starts as 100 becomes "F30=100".
        const std::string initial = count == 1 ? TextOf(*numbers) : "";
        const std::uint8_t mark = Marks.Add(initial.empty() ? name : name + "=" + initial);
        // All bytes of a number are equal, so byte order does not matter and LayoutOf can find the
        // size by counting.
        std::memset(numbers, mark, count * sizeof(T));
    }
};

// Functions for one class, for callers that know the class only at run time. Describe casts to
// that class, so it must get a message of it.
struct MessageFunctions {
    MarkedMessage (*MakeMarked)();
    std::string (*Describe)(const Packet&);
};

std::map<const PacketClass*, MessageFunctions>& Functions() {
    static std::map<const PacketClass*, MessageFunctions> functions;
    return functions;
}

// The result exists so that a constant can be initialized with it, which is how a MESSAGE line
// runs this function. It is false if the class already has an entry.
template <class T> bool AddFunctions() {
    const auto makeMarked = [] {
        const auto message = std::make_shared<T>();
        MarkedMessage marked{message, {}};
        Marker{marked.Marks}("", *message);
        return marked;
    };
    const auto describe = [](const Packet& message) {
        return std::string(T::SimpleName) + DescribeFields(static_cast<const T&>(message));
    };
    return Functions().emplace(&ClassOf<T>, MessageFunctions{makeMarked, describe}).second;
}

// Lists the fields of a record.
#define FIELDS(type, ...)                                                                                    \
    template <> struct Named<type> : type {                                                                  \
        explicit Named(const type& value) : type(value) {}                                                   \
        template <class V> void Visit(V visit) { VisitAll(visit, #__VA_ARGS__ __VA_OPT__(, ) __VA_ARGS__); } \
    };
// Lists the fields of a message class.
#define MESSAGE(type, ...)                  \
    FIELDS(type __VA_OPT__(, ) __VA_ARGS__) \
    const bool type##IsListed = AddFunctions<type>();

// Handshake.h
MESSAGE(PcFirstAccept, V1, V2, Shift)
MESSAGE(PqFirstPacket, Version, F14, F18, MachineName, MachineInfo, CodeDataHashA, CodeDataHashB, F84, F9C,
        FA0, DataHashes, CrashDump, CrashA, CrashB, CrashFlag)
MESSAGE(PrFirstPacket, Result, Days, TimeTicks, Settings)

// CharacterInfo.h and LoginMessages.h
FIELDS(CharacterInfo, CharacterId, Name, GarageIdx, ResidentialDistrict, SelfIntroduce, PersonalHomeUrl,
       Level, Exp, F50, F54, Money, Mileage, F30, MaxCombo, CharacterType, RelaxGauge, LastUseCarIdx,
       FieldCode, X, Y, Z, TownCode, Skills, CarSkills, CurrentRp, AccumulatedRp, F4C, FieldRace, Race,
       AcquirePoint, ImprovePoint, LegendAcquirePoint, FD8)
MESSAGE(PqUserLogin, S10, F14, F38, F3C, S18, S1C, F20, KrA, KrB, Th21, F24, B28, F40, F41, F42, F44, F48,
        F4C, W50, KrW, F54, F55, F56, F57, F58, F5C)
MESSAGE(PrUserLogin, Result, ErrorCode, AccountId, AccountState, NetId, ServerId, F30, F31, F32, TimeDays,
        TimeTicks, Objects, F44, F45, Kr46)
MESSAGE(PrCenterUserLogin, Job, Result, F18)
MESSAGE(PqCenterHello, Values)

// Inventory.h
FIELDS(InventoryItem, Idx, Cell, ItemIdx, ItemId, Bonding, Kind, F20, Opt1, Opt2, Opt3, CurEndurance,
       MaxEndurance, Count)
FIELDS(InventoryInfo, Id, Type, Size, Items, F20)
MESSAGE(Inventory, Raw)
MESSAGE(PcUpdateInventory, V0)

// Cars.h
FIELDS(CarInfo, CarIdx, CarId, Name, CarType, LastEquipInventoryIdx, Level, Exp, F3C, F40, Mileage, Fuel, F50,
       RentF54, RentF58, RentF5C, RentF60, RentF64, RentF68, RentF6C, Enchant)
FIELDS(CarUpgradeInfo, F0C, F0D, F0E, F10, Values)
MESSAGE(PqGetCarInfo, CharacterId, CarIdx, F18)
MESSAGE(PrGetCarInfo, Car, Inventory)
MESSAGE(PrGetCarInfoList)
MESSAGE(PrCarUpgrade, Result, Grade, CarClass, RedRpm, MaxRpm, Torque, BtOverRpm, BtPower, StPower, TiMu,
        Special, F34, Car, Next)
MESSAGE(MobileCarSpec, Data)
MESSAGE(PcPlayCarMove, ObjectId, F1C, F20, F24, F28, X, Y, Z)

// Characters.h
MESSAGE(PqNewCharacter, Name, F14, F18, F1A, F1C, F20, F24, F28)
MESSAGE(PrNewCharacter, Result, F11, Characters)
MESSAGE(PrCheckExistCharacter, F10, F11)
MESSAGE(PqChangeCharacterAddInfo, District, Intro, HomeUrl)
MESSAGE(PqSelectCharacter, F10)
MESSAGE(PrSelectCharacter, Character, Inv14, Inv18, Car, Inv38, Trunk, Upgrade, F44, F45, F46, Optional)
MESSAGE(PrGetCidToGuildInfo, Result, CharacterId, GuildId, F1C, F1E, F20)

// Agents.h
FIELDS(PcGameAgentList::Agent, Name, Id, Ip, Port)
MESSAGE(PcGameAgentList, Agents)
MESSAGE(PcCenterAgentList, Agents)
MESSAGE(PqLoginAgent, F10, F14, F18, Ip, Port, Name)
MESSAGE(PrLoginAgent, Result, AgentId, ClassIds)

// FieldEntry.h
MESSAGE(PqEnterField, Region, X, Y, Z, CodeA, CodeB, Channel)
MESSAGE(PrEnterField, F10, F14, F18)
MESSAGE(PqLeaveField, F14)
MESSAGE(PqMoveField, F14, V1, F4, F8, F24, F28, F2C, F30, F34, V9, F4_10, F8_11, FC, F10, F14_14)
MESSAGE(PrEnterChannel, Result, Value)
MESSAGE(PqChangeStage, Stage, F14, Extra)
MESSAGE(PqKeepAlive)
MESSAGE(PcTimeSync_GS, F10)

// Relay.h
MESSAGE(MobileUdp, Port, Token)
MESSAGE(PqUdpEcho, F10, F14)
MESSAGE(PrUdpEcho, F10)

// CarStates.h
FIELDS(TeMoveInfo, RoadKey, F18, Mode, Time, Distance, Time1, Distance1, WayId, FromLane, ToLane, NextId,
       LaneChange, Flags, V44, Pos, Dir)
FIELDS(CarMotion, Rotation, Velocity, AngularVelocity, Flags, Unused)
MESSAGE(GopCarStatus, ObjectId, Time, X, Y, Z, Rest)
MESSAGE(GopAICarMove, CarId, Move, F20)
MESSAGE(GopDelObject, ObjectId, F)

// Propagate.h
MESSAGE(PcPropagate, F10, F14, F18, F1C, Inner)

// Peers.h
FIELDS(PeerAddress, NetId, PublicIp, PrivateIp, PublicPort, PrivatePort)
MESSAGE(PcAddPeer, Peers)
MESSAGE(PcDelPeer, NetIds)
MESSAGE(PcUpdatePeer, NetIds)

// Npcs.h
FIELDS(NpcQuest, QuestId, Flag, MinUserLevel, MinCarLevel, MaxUserLevel, MaxCarLevel, Prev)
FIELDS(NpcInfo, Id, F08, F0C, X, Y, Z, LookX, LookY, LookZ, Name, F2C, F30, F32, F34A, F34B, F34C, F34D,
       Quests, F48, F4C, F50)
MESSAGE(PcAddNpc, Npcs)
MESSAGE(PcDelNpc, Ids)

// ServerTables.h
MESSAGE(MobileSkills, Json)
MESSAGE(MobileAreas, Json)
MESSAGE(PrGetServerList, Data)
MESSAGE(PrGetAuctionEntry, F14, F18, F1C, F20, V4, F2, F28, F2C, F30, F32, F34, F38, F3C, F40)
MESSAGE(PrMoveInventory2PersonalShop, F14)
MESSAGE(PrMovePersonalShop2Inventory, F14)

// Quests.h
FIELDS(QuestInfo::Condition, Kind, Value, Second)
MESSAGE(QuestInfo, QuestId, Name, Type, Flag, Text1, Text2, Text3, UserLevel, CarLevel, Conditions1,
        Conditions2, Objectives, Stage, L50, L5C, F68, F6A)
MESSAGE(QOjtParamBase, Index, Kind, Stage, Done, Needed)
MESSAGE(QOjtParamNpc, Index, Kind, Stage, Done, Needed, NpcId, NpcName)
MESSAGE(QOjtParamMile, Index, Kind, Stage, Done, Needed, Distance)
MESSAGE(DestinationItem, DestId, CX, CY, CZ, NX, NY, NZ, Name, F2C, F2E, Shape, F38, L3C, F48)
MESSAGE(QOjtParamDest, Index, Kind, Stage, Done, Needed, Dest, F18)
MESSAGE(DestinationList, F0E, Items)
MESSAGE(QrReward, QuestId, Result, Next)

// A few classes that are generated from schemas. Together they have most types of fields.
FIELDS(GopObsPosition::List2Item, V0, F4, F8, V3, F4_4, F8_5, FC)
MESSAGE(GopObsPosition, V0, F20, List2)
MESSAGE(GopMovMove, V0, V1, F4, F8, V4, V5, F4_6, F8_7, FC)
MESSAGE(GopMovTrafficRoute, V0, F20, V2, V3, F4, F8, FC)
MESSAGE(PcShutdownEvent, F14, V1, F1C)

}  // namespace

std::uint8_t FieldMarks::Add(std::string name) {
    _names.push_back(std::move(name));
    // The index of a name is its mark minus 0x10, which LayoutOf relies on. The marks from 0x10 to
    // 0xD7 are enough for 200 names.
    const std::size_t mark = FirstMark + _names.size() - 1;
    // A mark of D8 would fill a UTF-16 character with D8D8, which is one half of a surrogate pair
    // and no valid text by itself.
    if (mark > LastMark) throw std::logic_error("too many fields");
    return static_cast<std::uint8_t>(mark);
}

// Returns the name of the class or record if a class id is at the start of these bytes, or else an empty
// text.
static std::string_view ClassAt(std::span<const std::uint8_t> bytes) {
    if (bytes.size() < 4) return "";
    const auto id = LoadLittle<std::uint32_t>(bytes.data());
    if (const PacketClass* type = PacketRegistry::Find(id)) return type->Name;
    // For ids that Find does not know: these records are recognized by the hash of their name.
    for (const std::string_view record : {"CharacterInfo", "CarInfo", "CarUpgradeInfo", "TeMoveInfo"})
        if (PacketRegistry::HashName(record) == id) return record;
    return "";
}

// Tries three things at each position: a class id, a run of one mark, and otherwise a single byte
// in hexadecimal. If 2A is the mark of Name, 01 00 00 00 2A 2A 2A 2A gives " 01000000 Name[4]".
std::string FieldMarks::LayoutOf(std::span<const std::uint8_t> message) const {
    std::string text;
    std::string_view record;  // the names of the records that contain the last field, such as "Car."
    bool isAfterByte = false;
    while (!message.empty()) {
        // Ids are tried first because their bytes can have the values of marks.
        if (const std::string_view name = ClassAt(message); !name.empty()) {
            text += fmt::format("{}{} {:08x}", text.empty() ? "" : "\n    ", name,
                                LoadLittle<std::uint32_t>(message.data()));
            message = message.subspan(4);
            record = "";
            isAfterByte = false;
            continue;
        }
        const std::size_t mark = message[0];
        if (mark < FirstMark || mark - FirstMark >= _names.size()) {
            text += fmt::format("{}{:02x}", isAfterByte ? "" : " ", mark);
            message = message.subspan(1);
            isAfterByte = true;
            continue;
        }
        std::size_t size = 1;
        // A class id can begin with the same byte as the mark before it, so the run also ends
        // where an id is found.
        while (size < message.size() && message[size] == mark && ClassAt(message.subspan(size)).empty())
            ++size;
        const std::string_view name = _names[mark - FirstMark];
        // Takes all up to the last dot before the "=": "Car.Fuel=0.5" gives "Car.", whatever dots
        // the value has. Without a dot, rfind returns npos, and npos + 1 is 0, so the owner is
        // empty.
        const std::string_view owner = name.substr(0, name.rfind('.', name.find('=')) + 1);
        const bool isSameRecord = !owner.empty() && owner == record;
        // Cutting off one character less than the owner keeps the dot, so a further field of
        // "Car." appears as ".Fuel".
        text += fmt::format(" {}[{}]", isSameRecord ? name.substr(owner.size() - 1) : name, size);
        message = message.subspan(size);
        record = owner;
        isAfterByte = false;
    }
    return text;
}

static const MessageFunctions& FunctionsOf(const PacketClass& type) {
    const auto found = Functions().find(&type);
    if (found == Functions().end())
        throw std::logic_error(fmt::format("{} does not list the fields of {}", __FILE__, type.SimpleName));
    return found->second;
}

MarkedMessage MakeMarked(const PacketClass& type) { return FunctionsOf(type).MakeMarked(); }

std::string Describe(const Packet& message) {
    std::string text = FunctionsOf(message.Class()).Describe(message);
    // Rest is a single entry in the list above. If its bytes form a CarMotion, the fields of the
    // motion follow as well.
    if (const auto* state = dynamic_cast<const GopCarStatus*>(&message))
        if (const auto motion = CarMotion::Of(*state)) text += DescribeFields(*motion);
    return text;
}

}  // namespace Velmora::Testing
