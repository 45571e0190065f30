// The commands that steer a batch, move values between registers and memory, and flush.
#pragma once

#include "commands/batch_records.h"
#include "commands/field.h"

namespace V6HDL {

struct Idle : Command<0x00000000, 1> {
    static constexpr Flag kStoresTag{0, 22};
    static constexpr Field<> kTag{0, 21, 0};
};

struct YieldPoint : Command<0x02800000, 1> {};

struct SwitchWord : Command<0x04000000, 1> {
    static constexpr Flag kOn{0, 0};
};

struct EndBatch : Command<0x05000000, 1> {};

struct JumpToBatch : Command<0x18800000, 2> {
    static constexpr Offset kAddress{1, 31, 2};
};

enum class EPredicateLoad : uint32_t { Keep = 0, Load = 2, LoadInverted = 3 };
enum class EPredicateCombination : uint32_t { Set, And, Or, ExclusiveOr };
enum class EPredicateComparison : uint32_t { True, False, SourcesEqual, DeltasEqual };

// The registers with the two values of 64 bits that CombinePredicate compares, and the one with the
// outcome.
inline constexpr uint32_t kLeftPredicateRegister = 0x2400;
inline constexpr uint32_t kRightPredicateRegister = 0x2408;
inline constexpr uint32_t kPredicateRegister = 0x2418;

// Sets the predicate from the two values in these registers. Exists from generation 7 on.
struct CombinePredicate : Command<0x06000000, 1> {
    static constexpr Field<EPredicateLoad> kLoad{0, 7, 6};
    static constexpr Field<EPredicateCombination> kCombination{0, 4, 3};
    static constexpr Field<EPredicateComparison> kComparison{0, 1, 0};
};

// Has the GPU skip draws that don't have a certain topology; 0 lets all through. Exists from
// generation 7 on.
struct FilterTopology : Command<0x06800000, 1> {
    static constexpr Field<> kTopology{0, 5, 0};
};

// Exists from generation 7 on. Start and length count units of 32 bytes.
struct ClearUrbRange : Command<0x0C800000, 2> {
    static constexpr Field<> kLength{1, 28, 16};
    static constexpr Field<> kStart{1, 13, 0};
};

struct WriteMemory : Command<0x10400000, 5> {
    static constexpr Offset kAddress{2, 31, 2};
    static constexpr Word<> kLow{3};
    static constexpr Word<> kHigh{4};
};

struct SetRegister : Command<0x11000000, 3> {
    static constexpr Offset kRegister{1, 31, 2};
    static constexpr Word<> kValue{2};

    constexpr SetRegister() = default;
    constexpr SetRegister(uint32_t reg, uint32_t value) {
        Set(kRegister, reg);
        Set(kValue, value);
    }
};

template <uint32_t Opening>
struct MoveRegister : Command<Opening, 3> {
    static constexpr Offset kRegister{1, 25, 2};
    static constexpr Offset kAddress{2, 31, 2};

    constexpr MoveRegister() = default;
    constexpr MoveRegister(uint32_t reg, uint32_t address) {
        this->Set(kRegister, reg);
        this->Set(kAddress, address);
    }
};
using SaveRegister = MoveRegister<0x12000000>;
// Loads a register from memory. Exists from generation 7 on.
using RestoreRegister = MoveRegister<0x14800000>;

struct SaveCounterReport : Command<0x14000000, 3> {
    static constexpr Offset kAddress{1, 31, 6};
    static constexpr Flag kGlobalAddress{1, 0};
};

// What a flush stores as 64 bits when it is done.
enum class EPostSync : uint32_t { None, Data, DepthCount, Timestamp };

struct FlushAndWrite : PipelineCommand<0x7A00, 5> {
    static constexpr Flag kDepthCache{1, 0};
    static constexpr Flag kPixelStall{1, 1}; // from generation 7 on
    static constexpr Flag kStateCache{1, 2};
    static constexpr Flag kConstantCache{1, 3};
    static constexpr Flag kVertexCache{1, 4};
    static constexpr Flag kDataPortCache{1, 5}; // from generation 7 on
    static constexpr Flag kTextureCache{1, 10};
    static constexpr Flag kInstructionCache{1, 11};
    static constexpr Flag kRenderTargetCache{1, 12};
    static constexpr Flag kDepthStall{1, 13};
    static constexpr Field<EPostSync> kPostSync{1, 15, 14};
    static constexpr Flag kStall{1, 20};
    // Says that the flush stores to a global address. The bit lies elsewhere on each generation,
    // and is always set.
    static constexpr Flag kVorn7GlobalAddress{1, 24};
    static constexpr Flag kVorn6GlobalAddress{2, 2};
    static constexpr Offset kAddress{2, 31, 3};
    static constexpr Word<> kLow{3};
    static constexpr Word<> kHigh{4};
};

static_assert(sizeof(WriteMemory) == 20 && WriteMemory::kHeader == 0x10400003);
static_assert(sizeof(SetRegister) == 12 && SetRegister::kHeader == 0x11000001);
static_assert(sizeof(FlushAndWrite) == 20 && FlushAndWrite::kHeader == 0x7A000003);
static_assert(AddressRecord::MarkerOf(WriteMemory::kHeader) == 0x90000001);
static_assert(AddressRecord::MarkerOf(RestoreRegister::kHeader) == 0x94800001);
static_assert(AddressRecord::MarkerOf(FlushAndWrite::kHeader) == 0xFA000001);

} // namespace V6HDL
