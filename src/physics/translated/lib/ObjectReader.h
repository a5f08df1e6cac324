// Reads objects from the PC program's streams. The stream names the class of each object; the object then
// loads itself.
#pragma once

#include "physics/translated/lib/TreeMaps.h"
#include "physics/translated/lib/WideString.h"

namespace Velmora::Exact::X86 {

// Reads from one stream. The stream may refer to earlier objects by their keys, which have 16 or 32 bits. A
// reader without trees reads streams whose objects have no keys.
struct ObjectReader {
    static constexpr u32 Size = 20;

    // Four trees: two for 16-bit keys, and two for 32-bit keys. The first of each pair finds objects by their
    // keys; the second is only created and deleted here.
    static constexpr Field<ObjectReader, Ptr<Tree>> Trees{0};
    static constexpr Field<ObjectReader, Ptr<void>> Stream{16};

    enum StreamSlot : u32 { Open = 0, Close = 1, Read = 5 };
};

// Constructs a reader without a stream, which the caller must set. If `makesTrees` is 1, the reader gets
// trees for keys of 32 bits (`hasLongKeys`) or 16 bits.
Ptr<ObjectReader> ConstructReader(Cpu& cpu, Ptr<ObjectReader> reader, u8 makesTrees, u8 hasLongKeys);
// Closes the stream and deletes the reader's trees.
void DestroyReader(Cpu& cpu, Ptr<ObjectReader> reader);

// Reads the next object, and stores its address at `out`.
void ReadObject(Cpu& cpu, Ptr<ObjectReader> reader, Ptr<u32> out);

// A checksum of the name's characters. Only an empty name has the hash 0.
u32 NameHash(Cpu& cpu, Ptr<WideString> name);

}  // namespace Velmora::Exact::X86
