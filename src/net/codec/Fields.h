// The types of message fields, and the two codecs that read and write them. Packet.h shows how a message
// class uses them.
#pragma once

#include <array>
#include <concepts>
#include <span>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

#include "net/codec/Wire.h"

namespace Velmora::Protocol::GameServer {

using Core::Packets::NamedPacket;
using Core::Packets::PacketOf;

// Numbers have the usual types: std::uint8_t to std::uint64_t, std::int32_t, float and bool. UTF-16 texts are
// std::u16string. The types below tell the codecs how to send all other fields.

// A text that is sent as Latin-1 instead of UTF-16.
struct AStr : std::u16string {
    using std::u16string::u16string;
    AStr(std::u16string text) : std::u16string(std::move(text)) {}
};

// Bytes that are sent with their 32-bit count in front of them.
struct Blob : ByteBuffer {
    using ByteBuffer::ByteBuffer;
    Blob(ByteBuffer bytes) : ByteBuffer(std::move(bytes)) {}
};

// Like Blob, except for the error text if a received count is too large: "need ... bytes" instead of "blob of
// ... bytes exceeds packet".
struct CountedBytes : ByteBuffer {
    using ByteBuffer::ByteBuffer;
    CountedBytes(ByteBuffer bytes) : ByteBuffer(std::move(bytes)) {}
};

// A UTF-8 text that is sent with the 32-bit count of its bytes in front of it.
struct Utf8Text : std::string {
    using std::string::string;
    Utf8Text(std::string text) : std::string(std::move(text)) {}
};

// All remaining bytes of the message, without a count. This must be the last field.
struct Rest : ByteBuffer {
    using ByteBuffer::ByteBuffer;
    Rest(ByteBuffer bytes) : ByteBuffer(std::move(bytes)) {}
};

// A block of exactly N bytes, without a count. Assigning fewer bytes fills the rest with zeros, and assigning
// more drops the rest.
template <std::size_t N> struct Fixed : std::array<std::uint8_t, N> {
    Fixed() : std::array<std::uint8_t, N>{} {}
    Fixed(const ByteBuffer& bytes) : Fixed() {
        std::copy_n(bytes.begin(), std::min(N, bytes.size()), this->begin());
    }
};

// A list that is sent with its count in front of it. The count is an integer of Width bytes.
template <class T, int Width = 4> struct List : std::vector<T> { using std::vector<T>::vector; };

// Like List<T>, except for the error if a received count is too large: reading fails at the first missing
// element, and not already at the count.
template <class T> struct Elements : std::vector<T> { using std::vector<T>::vector; };

// An embedded message of any class. The sender chooses the class, so use dynamic_cast to read the fields of a
// received one. Field lists pass it to c.Object(field, name) instead of c(field).
using Object = std::shared_ptr<Packet>;

// A group of fields without a class id: an element of a list, or a part of a message.
template <class T> struct RecordOf {
    void Write(PacketWriter& writer) const;
    void Read(PacketReader& reader);
};

// Like RecordOf, but Read returns a new record instead of changing this one.
template <class T> struct ValueRecordOf {
    void Write(PacketWriter& writer) const;
    static T Read(PacketReader& reader);
};

namespace Detail {

template <class T> inline constexpr bool IsNumber = std::is_arithmetic_v<std::remove_const_t<T>>;

// Returns how many fields from the index `From` on are numbers, up to the first other field.
template <std::size_t From, class... F> consteval std::size_t AdjacentNumbers() {
    constexpr bool isNumber[] = {IsNumber<F>...};
    std::size_t end = From;
    while (end < sizeof...(F) && isNumber[end]) ++end;
    return end - From;
}

// Calls codec.Numbers(a, b, ...) for adjacent numbers and codec.Field(field) for every other field, in their
// order. Adjacent numbers are handled together because that is faster: the remaining length is checked only
// once.
template <std::size_t From, class C, class... F>
void ForEachField(C& codec, const std::tuple<F&...>& fields) {
    constexpr std::size_t count = AdjacentNumbers<From, F...>();
    const auto passNumbers = [&]<std::size_t... I>(std::index_sequence<I...>) {
        codec.Numbers(std::get<From + I>(fields)...);
    };
    if constexpr (count > 1)
        passNumbers(std::make_index_sequence<count>());
    else
        codec.Field(std::get<From>(fields));
    constexpr std::size_t next = From + std::max<std::size_t>(count, 1);
    if constexpr (next < sizeof...(F)) ForEachField<next>(codec, fields);
}

}  // namespace Detail

// The codec for reading. The field list of a class, Each, passes all fields to it.
class FieldReader {
  public:
    static constexpr bool Reading = true;  // for field lists that do something only when reading

    explicit FieldReader(PacketReader& reader) : In(reader) {}

    template <class... F> void operator()(F&... fields) {
        Detail::ForEachField<0>(*this, std::tie(fields...));
    }
    // Reads an embedded message. The name is only used when writing.
    void Object(GameServer::Object& object, std::string_view) { object = Wire::Obj(In); }

    PacketReader& In;

  private:
    template <std::size_t From, class C, class... F>
    friend void Detail::ForEachField(C&, const std::tuple<F&...>&);

    template <class... F> void Numbers(F&... numbers) {
        constexpr std::int32_t size = (sizeof(F) + ...);
        // If the body is too short, read the numbers one by one, so that the error gives the offset of the
        // first missing one.
        if (In.Remaining() < size) return (Field(numbers), ...);
        const std::uint8_t* bytes = In.Take(size).data();
        ((numbers = LoadNumber<F>(std::exchange(bytes, bytes + sizeof(F)))), ...);
    }
    template <class F> static F LoadNumber(const std::uint8_t* bytes) {
        if constexpr (std::is_same_v<F, bool>)
            return *bytes != 0;
        else
            return LoadLittle<F>(bytes);
    }

    // Reads one field. There is an overload for each type.
    void Field(std::uint8_t& v) { v = In.U8(); }
    void Field(bool& v) { v = In.Bool(); }
    void Field(std::uint16_t& v) { v = In.U16(); }
    void Field(std::uint32_t& v) { v = In.U32(); }
    void Field(std::int32_t& v) { v = In.I32(); }
    void Field(float& v) { v = In.F32(); }
    void Field(std::uint64_t& v) { v = In.U64(); }
    void Field(std::u16string& v) { In.WString(v); }
    void Field(AStr& v) { v = Wire::AStr(In); }
    void Field(Blob& v) { v = In.Blob(); }
    void Field(Rest& v) { v = In.Bytes(In.Remaining()); }
    void Field(CountedBytes& v) { v = In.Bytes(In.I32()); }
    void Field(Utf8Text& v);
    template <class A, class B> void Field(std::pair<A, B>& v) {
        Field(v.first);
        Field(v.second);
    }
    template <class T, std::size_t N> void Field(std::array<T, N>& v) {
        for (T& element : v) Field(element);
    }
    template <class T> void Field(Elements<T>& list) {
        const std::uint32_t count = In.U32();
        list.clear();
        // The count can be far too large. So reserve memory for only a few elements, and let the list grow
        // with those that are really there.
        list.reserve(std::min(count, 64u));
        for (std::uint32_t i = 0; i < count; ++i) Field(list.emplace_back());
    }
    template <std::size_t N> void Field(Fixed<N>& v) { std::ranges::copy(In.Take(N), v.begin()); }
    template <class T, int Width> void Field(List<T, Width>& list) {
        const std::int32_t count = Wire::Count(In, Width);
        list.clear();
        // Reserve memory for only a few elements, because an element can need much more memory than its bytes
        // in the message.
        list.reserve(static_cast<std::size_t>(std::min(count, 64)));
        for (std::int32_t i = 0; i < count; ++i) Field(list.emplace_back());
    }
    template <class T>
    requires requires(T& record, FieldReader& c) { record.Each(c); }
    void Field(T& record) { record.Each(*this); }
};

// The codec for writing. The field list of a class, Each, passes all fields to it.
class FieldWriter {
  public:
    static constexpr bool Reading = false;

    explicit FieldWriter(PacketWriter& writer) : Out(writer) {}

    template <class... F> void operator()(const F&... fields) {
        Detail::ForEachField<0>(*this, std::tie(fields...));
    }
    // Writes an embedded message. `name` is the field's name for the error if there is no message.
    void Object(const GameServer::Object& object, std::string_view name) {
        if (!object) FailMissing(name);
        Wire::Obj(Out, *object);
    }
    // Writes one of a record's field lists. A field list also serves for reading, so it is not a const
    // function, but with this codec it changes nothing.
    template <class T> void WriteFields(const T& record, void (T::*fieldList)(FieldWriter&)) {
        (const_cast<T&>(record).*fieldList)(*this);
    }

    PacketWriter& Out;

  private:
    template <std::size_t From, class C, class... F>
    friend void Detail::ForEachField(C&, const std::tuple<F&...>&);

    [[noreturn]] static void FailMissing(std::string_view name);

    template <class... F> void Numbers(const F&... numbers) {
        std::uint8_t* bytes = Out.Grow((sizeof(F) + ...)).data();
        (StoreLittle(std::exchange(bytes, bytes + sizeof(F)), numbers), ...);
    }

    // Writes one field. There is an overload for each type.
    void Field(std::uint8_t v) { Out.U8(v); }
    void Field(bool v) { Out.Bool(v); }
    void Field(std::uint16_t v) { Out.U16(v); }
    void Field(std::uint32_t v) { Out.U32(v); }
    void Field(std::int32_t v) { Out.I32(v); }
    void Field(float v) { Out.F32(v); }
    void Field(std::uint64_t v) { Out.U64(v); }
    void Field(const std::u16string& v) { Out.WString(v); }
    void Field(const AStr& v) { Wire::AStr(Out, v); }
    void Field(const Blob& v) { Out.Blob(v); }
    void Field(const Rest& v) { Out.Bytes(v); }
    void Field(const CountedBytes& v) { Out.Blob(v); }
    void Field(const Utf8Text& v) { Out.Blob({reinterpret_cast<const std::uint8_t*>(v.data()), v.size()}); }
    template <class A, class B> void Field(const std::pair<A, B>& v) {
        Field(v.first);
        Field(v.second);
    }
    template <class T, std::size_t N> void Field(const std::array<T, N>& v) {
        for (const T& element : v) Field(element);
    }
    template <class T> void Field(const Elements<T>& list) {
        Out.U32(static_cast<std::uint32_t>(list.size()));
        for (const T& element : list) Field(element);
    }
    template <std::size_t N> void Field(const Fixed<N>& v) { Out.Bytes(v); }
    template <class T, int Width> void Field(const List<T, Width>& list) {
        Wire::Count(Out, Width, static_cast<std::int32_t>(list.size()));
        for (const T& element : list) Field(element);
    }
    template <class T>
    requires requires(T& record, FieldWriter& c) { record.Each(c); }
    void Field(const T& record) { WriteFields(record, &T::template Each<FieldWriter>); }
};

template <class T> void RecordOf<T>::Write(PacketWriter& writer) const {
    FieldWriter{writer}(static_cast<const T&>(*this));
}

template <class T> void ValueRecordOf<T>::Write(PacketWriter& writer) const {
    FieldWriter{writer}(static_cast<const T&>(*this));
}

template <class T> T ValueRecordOf<T>::Read(PacketReader& reader) {
    T record;
    FieldReader{reader}(record);
    return record;
}

template <class T> void RecordOf<T>::Read(PacketReader& reader) {
    FieldReader{reader}(static_cast<T&>(*this));
}

}  // namespace Velmora::Protocol::GameServer

namespace Velmora::Core::Packets {

template <class T> void PacketOf<T>::Write(PacketWriter& writer) const {
    Protocol::GameServer::FieldWriter{writer}(static_cast<const T&>(*this));
}

template <class T> void PacketOf<T>::Read(PacketReader& reader) {
    Protocol::GameServer::FieldReader{reader}(static_cast<T&>(*this));
}

}  // namespace Velmora::Core::Packets

// Instantiates Each for both codecs. Put it after the definition of Each in the .cpp file.
#define PACKET_CODE(type)                                                    \
    template void type::Each(::Velmora::Protocol::GameServer::FieldReader&); \
    template void type::Each(::Velmora::Protocol::GameServer::FieldWriter&);
