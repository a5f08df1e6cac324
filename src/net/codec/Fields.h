// The field types of messages that plain C++ types do not tell apart, and the two codecs that a class's list
// of fields runs through.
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

// Plain fields are std::uint8_t, 16, 32 and 64, std::int32_t, float, bool, and std::u16string for UTF-16
// texts.

// A text that travels as Latin-1.
struct AStr : std::u16string {
    using std::u16string::u16string;
    AStr(std::u16string text) : std::u16string(std::move(text)) {}
};

// Bytes with a 32-bit count.
struct Blob : ByteBuffer {
    using ByteBuffer::ByteBuffer;
    Blob(ByteBuffer bytes) : ByteBuffer(std::move(bytes)) {}
};

// The same without a check of the count: where it is too large, the read of the bytes fails.
struct CountedBytes : ByteBuffer {
    using ByteBuffer::ByteBuffer;
    CountedBytes(ByteBuffer bytes) : ByteBuffer(std::move(bytes)) {}
};

// A UTF-8 text with a 32-bit count of its bytes, unchecked likewise.
struct Utf8Text : std::string {
    using std::string::string;
    Utf8Text(std::string text) : std::string(std::move(text)) {}
};

// Every byte up to the end of the body.
struct Rest : ByteBuffer {
    using ByteBuffer::ByteBuffer;
    Rest(ByteBuffer bytes) : ByteBuffer(std::move(bytes)) {}
};

// Exactly N bytes; what is assigned is cut, or filled up with zeros.
template <std::size_t N> struct Fixed : std::array<std::uint8_t, N> {
    Fixed() : std::array<std::uint8_t, N>{} {}
    Fixed(const ByteBuffer& bytes) : Fixed() {
        std::copy_n(bytes.begin(), std::min(N, bytes.size()), this->begin());
    }
};

// A list whose count takes Width bytes. Its elements are plain fields or records.
template <class T, int Width = 4> struct List : std::vector<T> { using std::vector<T>::vector; };

// A list with a 32-bit count that is not compared with the bytes left: where it is too large, the read of the
// first missing element fails.
template <class T> struct Elements : std::vector<T> { using std::vector<T>::vector; };

// An embedded object of any class.
using Object = std::shared_ptr<Packet>;

// A record without a class id: an item of a list, or a part of a message.
template <class T> struct RecordOf {
    void Write(PacketWriter& writer) const;
    void Read(PacketReader& reader);
};

// The same, for records that are read as new values.
template <class T> struct ValueRecordOf {
    void Write(PacketWriter& writer) const;
    static T Read(PacketReader& reader);
};

namespace Detail {

// Numbers that stand side by side in a list of fields make one run, whose bounds are checked once.
template <class T> inline constexpr bool IsNumber = std::is_arithmetic_v<std::remove_const_t<T>>;

template <std::size_t From, class... F> consteval std::size_t RunLength() {
    constexpr bool isNumber[] = {IsNumber<F>...};
    std::size_t end = From;
    while (end < sizeof...(F) && isNumber[end]) ++end;
    return end - From;
}

// Calls codec.Run(numbers…) for each run and codec.Field(field) for each other field, in order.
template <std::size_t From, class C, class... F> void ForEachRun(C& codec, const std::tuple<F&...>& fields) {
    constexpr std::size_t length = RunLength<From, F...>();
    const auto run = [&]<std::size_t... I>(std::index_sequence<I...>) {
        codec.Run(std::get<From + I>(fields)...);
    };
    if constexpr (length > 1)
        run(std::make_index_sequence<length>());
    else
        codec.Field(std::get<From>(fields));
    constexpr std::size_t next = From + std::max<std::size_t>(length, 1);
    if constexpr (next < sizeof...(F)) ForEachRun<next>(codec, fields);
}

}  // namespace Detail

class FieldReader {
  public:
    static constexpr bool Reading = true;

    explicit FieldReader(PacketReader& reader) : In(reader) {}

    template <class... F> void operator()(F&... fields) { Detail::ForEachRun<0>(*this, std::tie(fields...)); }
    void Object(GameServer::Object& object, std::string_view) { object = Wire::Obj(In); }

    PacketReader& In;

  private:
    template <std::size_t From, class C, class... F>
    friend void Detail::ForEachRun(C&, const std::tuple<F&...>&);

    template <class... F> void Run(F&... numbers) {
        constexpr std::int32_t size = (sizeof(F) + ...);
        if (In.Remaining() < size) return (Field(numbers), ...);  // one of them names what is missing
        const std::uint8_t* at = In.Take(size).data();
        ((numbers = LoadNumber<F>(std::exchange(at, at + sizeof(F)))), ...);
    }
    template <class F> static F LoadNumber(const std::uint8_t* at) {
        if constexpr (std::is_same_v<F, bool>)
            return *at != 0;
        else
            return LoadLittle<F>(at);
    }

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
    template <class A, class B> void Field(std::pair<A, B>& v) { Field(v.first), Field(v.second); }
    template <class T, std::size_t N> void Field(std::array<T, N>& v) {
        for (T& element : v) Field(element);
    }
    template <class T> void Field(Elements<T>& list) {
        const std::uint32_t count = In.U32();
        list.clear();
        list.reserve(std::min(count, 64u));
        for (std::uint32_t i = 0; i < count; ++i) Field(list.emplace_back());
    }
    template <std::size_t N> void Field(Fixed<N>& v) { std::ranges::copy(In.Take(N), v.begin()); }
    template <class T, int Width> void Field(List<T, Width>& list) {
        const std::int32_t count = Wire::Count(In, Width);
        list.clear();
        // A short body may claim a great many elements, so the list grows with what really arrives.
        list.reserve(static_cast<std::size_t>(std::min(count, 64)));
        for (std::int32_t i = 0; i < count; ++i) Field(list.emplace_back());
    }
    template <class T>
    requires requires(T& record, FieldReader& c) { record.Each(c); }
    void Field(T& record) { record.Each(*this); }
};

class FieldWriter {
  public:
    static constexpr bool Reading = false;

    explicit FieldWriter(PacketWriter& writer) : Out(writer) {}

    template <class... F> void operator()(const F&... fields) {
        Detail::ForEachRun<0>(*this, std::tie(fields...));
    }
    void Object(const GameServer::Object& object, std::string_view name) {
        if (!object) FailMissing(name);
        Wire::Obj(Out, *object);
    }
    // The fields of one of a record's lists. It serves both directions, so it is no const function; this
    // codec only looks.
    template <class T> void Part(const T& record, void (T::*list)(FieldWriter&)) {
        (const_cast<T&>(record).*list)(*this);
    }

    PacketWriter& Out;

  private:
    template <std::size_t From, class C, class... F>
    friend void Detail::ForEachRun(C&, const std::tuple<F&...>&);

    [[noreturn]] static void FailMissing(std::string_view name);

    template <class... F> void Run(const F&... numbers) {
        std::uint8_t* at = Out.Grow((sizeof(F) + ...)).data();
        (StoreLittle(std::exchange(at, at + sizeof(F)), numbers), ...);
    }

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
    template <class A, class B> void Field(const std::pair<A, B>& v) { Field(v.first), Field(v.second); }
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
    void Field(const T& record) { Part(record, &T::template Each<FieldWriter>); }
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

// Makes the code that reads and writes a class, after its Each in the .cpp file.
#define PACKET_CODE(type)                                                    \
    template void type::Each(::Velmora::Protocol::GameServer::FieldReader&); \
    template void type::Each(::Velmora::Protocol::GameServer::FieldWriter&);
