/*
 * Fills the registers behind a message's header with vectors, one after the other. Add goes
 * through the sources and moves those that are not in place, by AddPair where one instruction can
 * fill a register that holds two, and otherwise by Move. vectorCount_ is the next place to fill
 * and carries over from one Add to the next.
 */
#include "dovr3d/compiler/lir/urb/vector_payload.h"

namespace Dovr3D {

namespace {

using EMask = CNativeEmitter::EMask;

constexpr uint32_t kComponents = CVectorEmitter::kComponents;

} // namespace

bool CVectorPayloadWriter::IsInPlace(uint32_t vector) const {
    return !instruction_.NeedsPayloadCopy(perRegister_ + vector, 1);
}

void CVectorPayloadWriter::Move(uint32_t channels, const SNativeOperand& source) {
    // With two vectors to a register, vector 5 goes to the third register, at element 4.
    const uint32_t element = vectorCount_ % perRegister_ * kComponents;
    const SNativeOperand place =
        emitter_.GetPayload(firstRegister_ + vectorCount_ / perRegister_, type_).Skip(element);
    // Where a register has two vectors, the thread's channel mask covers only the first.
    const EMask mask = perRegister_ == 1 ? EMask::Own : EMask::All;
    emitter_.EmitVector(EUOpcode::Mov, {.channels = channels, .mask = mask}, place, source);
}

void CVectorPayloadWriter::Add(uint32_t firstSource, uint32_t count) {
    const uint32_t channels = instruction_.GetSimdWidth();
    for (uint32_t i = firstSource; i < firstSource + count; ++i) {
        const bool isInPlace = IsInPlace(vectorCount_);
        // A pair fills one register, so it has to begin at an even place, and neither half may be
        // in place already, as the move would write over it.
        const bool canBePair = perRegister_ == 2 && vectorCount_ % 2 == 0 && !isInPlace &&
                               i + 1 < firstSource + count && !IsInPlace(vectorCount_ + 1);
        if (canBePair && AddPair(i)) {
            vectorCount_ += 2;
            ++i;
            continue;
        }
        if (!isInPlace)
            Move(channels, emitter_.GetVector(i, type_));
        // A vector in place counts too, or those after it would land too early.
        ++vectorCount_;
    }
}

// Moves two vectors at once if they are the same or make up a register.
bool CVectorPayloadWriter::AddPair(uint32_t source) {
    const SNativeOperand first = emitter_.GetVector(source, type_);
    const SNativeOperand second = emitter_.GetVector(source + 1, type_);
    const bool isSameRegister = first.file == second.file && first.number == second.number &&
                                first.swizzle == second.swizzle && first.walk == second.walk;
    const bool isSame = isSameRegister && first.element == second.element;
    const bool isWhole = isSameRegister && !first.element && second.element == kComponents &&
                         first.walk == SNativeOperand::EWalk::InTurn;
    if (!isSame && !isWhole)
        return false;
    // Equal vectors are read through a region that goes over the same four elements twice; an
    // immediate needs no region.
    Move(2 * kComponents, isWhole || first.IsImmediate() ? first : first.In({0, kComponents, 1}));
    return true;
}

} // namespace Dovr3D
