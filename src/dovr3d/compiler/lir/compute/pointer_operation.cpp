/*
 * Finds what an opcode does to memory and which kind of message it takes, by searching a table of
 * opcode runs. The pointer instruction takes its operand layout and its checks from this
 * description. An opcode outside the runs gives an empty result, for which Create refuses the
 * request.
 */
#include "dovr3d/compiler/lir/compute/pointer_operation.h"

namespace Dovr3D {

namespace {

using enum EComputeOpcode;
using enum EPointerAccess;
using enum EPointerMessage;

// Opcodes from first to last, both included, that share an operation. A run relies on the order of
// the enumeration.
struct SRun {
    EComputeOpcode first;
    EComputeOpcode last;
    SPointerOperation operation;
};

constexpr SRun kRuns[] = {
    {LOAD_RAW_POINTER_MACRO, LOAD_RAW_POINTER_MACRO, {Load, None}},
    {STORE_RAW_POINTER_MACRO, STORE_RAW_POINTER_MACRO, {Store, None}},
    {ATOMIC_POINTER_MACRO_IADD, ATOMIC_POINTER_MACRO_CMPXCHG, {Atomic, None}},

    {POINTER_BLOCKREAD, POINTER_BLOCKREAD, {BlockRead, DWords}},
    {POINTER_SCATTERED_READ, POINTER_SCATTERED_READ, {Load, DWords}},
    {POINTER_SCATTERED_WRITE, POINTER_SCATTERED_WRITE, {Store, DWords}},
    {POINTER_ATOMIC_IADD, POINTER_ATOMIC_CMPXCHG, {Atomic, DWords}},

    {POINTER_ALIGNED_DWORD_SCATTERED_READ, POINTER_ALIGNED_DWORD_SCATTERED_READ,
        {Load, DWords, true}},
    {POINTER_SCATTERED_READ_VORN7, POINTER_SCATTERED_READ_VORN7, {Load, Bytes, true}},
    {POINTER_ALIGNED_UNTYPED_READ, POINTER_ALIGNED_UNTYPED_READ, {Load, Components, true}},
    {POINTER_BLOCKREAD_VORN7, POINTER_BLOCKREAD_VORN7, {BlockRead, DWords, true}},
    {POINTER_ALIGNED_DWORD_SCATTERED_WRITE, POINTER_ALIGNED_DWORD_SCATTERED_WRITE,
        {Store, DWords, true}},
    {POINTER_SCATTERED_WRITE_VORN7, POINTER_SCATTERED_WRITE_VORN7, {Store, Bytes, true}},
    {POINTER_ALIGNED_UNTYPED_WRITE, POINTER_ALIGNED_UNTYPED_WRITE, {Store, Components, true}},
    {POINTER_ATOMIC_IADD_VORN7, POINTER_ATOMIC_CMPXCHG_VORN7, {Atomic, Components, true}},
};

} // namespace

std::optional<SPointerOperation> GetPointerOperation(EComputeOpcode opcode) {
    for (const SRun& run : kRuns) {
        if (!IsBetween(opcode, run.first, run.last))
            continue;
        SPointerOperation operation = run.operation;
        // The distance from the start of the run numbers the atomic operation; a run of one opcode
        // gets 0. IsComparing expects CMPXCHG at the same distance in macros and in the messages
        // of both kinds, so the atomic runs must keep the same operations in the same order.
        operation.atomic = static_cast<uint32_t>(opcode) - static_cast<uint32_t>(run.first);
        return operation;
    }
    return {};
}

} // namespace Dovr3D
