// The units of an AVC stream that stand in front of a picture's slices, each with its start code.
// Nothing is escaped: the engine does that as it inserts them.
#pragma once

#include "media/encode/avc/parameter_records.h"
#include "media/encode/bit_writer.h"

namespace Media {

enum class EAvcUnit : uint32_t { Slice = 1, IdrSlice = 5, Sequence = 7, Picture, Delimiter };

// Begins at the next whole byte, and writes the unit's header, too.
void PutAvcStartCode(CBitWriter& bits, bool isReference, EAvcUnit unit);

void PutAvcDelimiter(CBitWriter& bits, EPictureType type);
// The parameters must have been settled; the lists are in zig-zag order.
void PutAvcSequenceSet(CBitWriter& bits, const SAvcSequenceParameters& sequence,
    const SAvcMatrices& lists, const SAvcVuiParameters& vui);
void PutAvcPictureSet(CBitWriter& bits, const SAvcSequenceParameters& sequence,
    const SAvcPictureParameters& picture, const SAvcMatrices& lists);

} // namespace Media
