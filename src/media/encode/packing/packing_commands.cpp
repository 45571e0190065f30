#include "media/encode/packing/packing_commands.h"

#include <algorithm>

#include "commands/video_encode.h"
#include "media/encode/encode_context.h"

namespace Media {

using namespace V6HDL;

CPackingCommands::CPackingCommands(const CEncodeContext& context, const SVideoDialect& dialect)
    : CVideoCommands(context.device, dialect, context.GetPackingSlot()),
      headers_(context.GetHeaderBuffer()) {}

void CPackingCommands::Insert(
    std::span<const uint8_t> bytes, uint32_t bitCount, SInsertion insertion) {
    while (bitCount > 0) {
        const uint32_t bits = std::min(bitCount, 8 * kLargestInsertion);
        const uint32_t size = (bits + 7) / 8;
        bitCount -= bits;
        InsertBits insert;
        insert.Set(insert.kVorn6Form, GetDialect().isVorn6);
        insert.Set(insert.kWordsOfBits, (size + 3) / 4);
        insert.Set(insert.kBitsInLastWord, (bits - 1) % 32 + 1);
        insert.Set(insert.kEndsSlice, insertion.endsSlice && bitCount == 0);
        insert.Set(insert.kIsLastHeader, insertion.isLastHeader && bitCount == 0);
        insert.Set(insert.kIsEscaped, insertion.isEscaped);
        insert.Set(insert.kUnescapedBytes, insertion.unescapedBytes);
        Write(insert);
        WriteBytes(bytes.data(), size);
        WriteZeros(-size % 4);
        bytes = bytes.subspan(size);
    }
}

void CPackingCommands::Call(const MediaOsResource& batch, uint32_t offset) {
    WithAddresses<JumpToVideoBatch> jump;
    jump.Set(jump.kOwnAddressSpace, !IsGlobal(GetDialect().patchIds.video.batchStart));
    jump.Set(jump.kSecondLevel, GetDialect().marksSecondLevel);
    jump[0] = Read(batch, offset);
    WriteAddressed(jump);
}

void CPackingCommands::WriteMatrix(uint32_t kind, std::span<const uint8_t> values) {
    Write(QuantMatrix(kind, values));
}

void CPackingCommands::WriteForwardMatrix(uint32_t kind, std::span<const uint8_t> values) {
    const uint32_t side = values.size() == 64 ? 8 : 4;
    ForwardQuantMatrix matrix;
    matrix.Set(matrix.kKind, kind);
    for (uint32_t i = 0; i < values.size(); ++i)
        matrix.Set(matrix.Entry(i), GetReciprocal(values[GetTransposed(i, side)]));
    Write(matrix);
}

void CPackingCommands::Flush() {
    FlushAndStore({}, 0);
}

void CPackingCommands::FlushAndStore(SAddress address, uint32_t value) {
    WithAddresses<VideoFlush> flush;
    flush.Set(flush.kGlobalAddress, IsGlobal(GetDialect().patchIds.video.flush));
    flush.Set(flush.kStoresValue, address.allocation != 0);
    flush.Set(flush.kValue, value);
    flush[0] = address;
    WriteAddressed(flush);
}

void CPackingCommands::Store(SAddress address, uint32_t value) {
    WithAddresses<WriteVideoWord> store;
    store.Set(store.kGlobalAddress, IsGlobal(GetDialect().patchIds.video.store));
    store.Set(store.kValue, value);
    store[0] = address;
    WriteAddressed(store);
}

void CPackingCommands::SaveRegister(uint32_t reg, SAddress address) {
    WithAddresses<SaveVideoRegister> save;
    save.Set(save.kGlobalAddress, IsGlobal(GetDialect().patchIds.video.registerStore));
    save.Set(save.kRegister, reg);
    save[0] = address;
    WriteAddressed(save);
}

void CPackingCommands::EndUnlessSet(SAddress address) {
    WithAddresses<ConditionalEnd> end;
    end.Set(end.kGlobalAddress, IsGlobal(GetDialect().patchIds.video.conditionalEnd));
    end[0] = address;
    WriteAddressed(end);
}

} // namespace Media
