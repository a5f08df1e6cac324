// Objects that the PC program reads from its streams: each names its class and then loads itself.
#pragma once

#include "physics/translated/lib/TreeMaps.h"
#include "physics/translated/lib/WideString.h"

namespace Velmora::Exact::X86 {

// What a stream is read with. Objects that were read are found again by their keys, which have 16 or 32 bits;
// a reader without trees takes no keys.
struct ObjectReader {
    static constexpr u32 Size = 20;

    static constexpr Field<ObjectReader, Ptr<Tree>> Trees{0};  // a pair for each kind of key
    static constexpr Field<ObjectReader, Ptr<void>> Stream{16};

    enum StreamSlot : u32 { Open = 0, Close = 1, Read = 5 };
};

Ptr<ObjectReader> ConstructReader(Cpu& cpu, Ptr<ObjectReader> reader, u8 makesTrees, u8 hasLongKeys);
void DestroyReader(Cpu& cpu, Ptr<ObjectReader> reader);

// Stores the next object's address.
void ReadObject(Cpu& cpu, Ptr<ObjectReader> reader, Ptr<u32> out);

// Goes over the two bytes of each character; 0 only for no text.
u32 NameHash(Cpu& cpu, Ptr<WideString> name);

}  // namespace Velmora::Exact::X86
