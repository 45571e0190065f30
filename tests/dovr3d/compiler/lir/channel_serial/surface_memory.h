// The memory behind the messages that read, write and change surfaces, from generation 7 on: a send
// handler that does what their descriptors say.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <map>
#include <vector>

#include "services/platform_descriptor.h"
#include "simulator/eu/machine.h"

namespace Dovr3D {

// A test sizes and fills the words of its surfaces, hands this object to the machine as its send
// handler and compares the words afterwards. Each message goes through Decode, which turns the
// descriptor and header into an SRequest, and then through Access once for each lane that takes
// part.
class CSurfaceMemory {
public:
    struct SSurface {
        std::vector<uint32_t> words;
        // Of a structured buffer, in bytes from element to element.
        uint32_t stride = 0;
    };
    // A texel at x, y, z of a texture has one word, here.
    static constexpr uint32_t GetTexel(uint32_t x, uint32_t y, uint32_t z) {
        // Coordinates from 0 to 3 keep texels apart and give words 0 to 63; x 1, y 2, z 3 is word
        // 1 + 8 + 48 = 57. Access puts the next component 64 words further on, so a larger
        // coordinate would run into it.
        return x + 4 * y + 16 * z;
    }

    explicit CSurfaceMemory(uint32_t generation) : generation_(generation) {}

    std::map<uint32_t, SSurface> surfaces; // by entry of the binding table
    uint32_t messages = 0;

    // Lanes are served in rising order, so atomics of several lanes on one word build on each
    // other. A binding table entry that no test has filled is created here without words, and the
    // first access to it then throws from at().
    void operator()(const eu::SMessage& message) {
        ++messages;
        const SRequest request = Decode(message);
        SSurface& surface = surfaces[message.descriptor & 0xFF];
        for (uint32_t lane = 0; lane < request.width; ++lane) {
            if (request.lanes >> lane & 1)
                Access(message, request, surface, lane);
        }
    }

private:
    enum class EAction { Read, Write, Atomic };
    struct SKind {
        uint32_t function;
        uint32_t type;
        EAction action;
        bool isTyped;
    };
    struct SRequest {
        SKind kind;
        uint32_t control;
        uint32_t width; // channels that the message is for
        uint32_t lanes; // those that take part
        uint32_t first; // register behind the header
        uint32_t parameters;
    };

    // Turns the descriptor into widths, lanes and register counts. The lanes are moved down to the
    // group of the lowest active channel: channels 0x0F00 at width 8 are shifted by 8 / 8 * 8 = 8
    // and become lanes 0x0F. Bits above the width may stay set, as the caller's loop ends at the
    // width.
    SRequest Decode(const eu::SMessage& message) const {
        static constexpr std::array<SKind, 6> kGeneration7Kinds = {
            {{10, 5, EAction::Read, false}, {10, 13, EAction::Write, false},
                {10, 6, EAction::Atomic, false}, {5, 5, EAction::Read, true},
                {5, 13, EAction::Write, true}, {5, 6, EAction::Atomic, true}}};
        static constexpr std::array<SKind, 6> kGeneration7_5Kinds = {
            {{12, 1, EAction::Read, false}, {12, 9, EAction::Write, false},
                {12, 2, EAction::Atomic, false}, {12, 5, EAction::Read, true},
                {12, 13, EAction::Write, true}, {12, 6, EAction::Atomic, true}}};
        const auto& kinds = generation_ == kGeneration7 ? kGeneration7Kinds : kGeneration7_5Kinds;
        const uint32_t type = message.descriptor >> 14 & 0xF;
        // Function and type must both match, since the type alone is ambiguous: on generation 7,
        // type 5 is an untyped read for function 10 and a typed one for function 5.
        const auto kind = std::find_if(kinds.begin(), kinds.end(), [&](const SKind& candidate) {
            return candidate.function == message.function && candidate.type == type;
        });
        // Refuse must not return, because the lines below dereference the kind.
        if (kind == kinds.end())
            eu::Refuse("message ", type, " to function ", message.function);

        const uint32_t control = message.descriptor >> 8 & 0x3F;
        const bool isAtomic = kind->action == EAction::Atomic;
        const bool hasHeader = message.descriptor >> 19 & 1;
        uint32_t width = 8;
        bool isUpperHalf = false;
        // Typed messages have 8 lanes here, and a control bit says which half of the header's mask
        // is theirs. The bit differs because an atomic's low four bits hold the operation and bit
        // 5 asks for an answer.
        if (kind->isTyped) {
            isUpperHalf = control & (isAtomic ? 0x10 : 0x20);
            EXPECT_TRUE(hasHeader);
        } else if (isAtomic) {
            width = control & 0x10 ? 8 : 16;
        } else {
            width = control >> 4 == 1 ? 16 : 8;
            EXPECT_EQ(control >> 4, width == 16 ? 1u : 2u);
        }
        // Which channels of the dispatch these are does not matter to the message.
        uint32_t lanes = message.channels >> std::countr_zero(message.channels) / width * width;
        // Element 7 of the header masks the lanes further; for the upper half its bits 8 to 15
        // count.
        if (hasHeader)
            lanes &= message.Get<uint32_t>(0, 7) >> (isUpperHalf ? 8 : 0);
        // The header is not a parameter. A payload of 5 registers with a header leaves 4, which is
        // 2 parameters at width 16 and 4 at width 8.
        const uint32_t length = message.payload.size() / eu::kRegisterSize - hasHeader;
        return {*kind, control, width, lanes, hasHeader, length / (width / 8)};
    }

    uint32_t Get(const eu::SMessage& message, const SRequest& request, uint32_t parameter,
        uint32_t lane) const {
        // At width 16 a parameter takes two registers: parameter 1 behind a header begins in
        // register 1 + 1 * 16 / 8 = 3.
        return message.Get<uint32_t>(request.first + parameter * request.width / 8, lane);
    }

    // The payload holds the addresses first and then the operands or values. The number of values
    // follows from the control bits, and what is left of the parameters must be addresses.
    void Access(const eu::SMessage& message, const SRequest& request, SSurface& surface,
        uint32_t lane) const {
        const auto get = [&](uint32_t parameter) { return Get(message, request, parameter, lane); };
        const auto respond = [&](uint32_t value, uint32_t answer) {
            message.Respond(answer * request.width / 8, lane, value);
        };
        constexpr uint32_t kComponents = 4;
        // For an atomic these four bits are the operation. For reads and writes they are a mask of
        // the components to leave out, so a write with 0b1100 brings 4 - 2 = 2 values.
        const uint32_t operation = request.control & 0xF;
        const bool isAtomic = request.kind.action == EAction::Atomic;
        const uint32_t operands = operation == 5 || operation == 15 ? 0 : operation == 14 ? 2 : 1;
        uint32_t values = 0;
        if (isAtomic)
            values = operands;
        else if (request.kind.action == EAction::Write)
            values = kComponents - std::popcount(operation);

        const uint32_t addresses = request.parameters - values;
        uint32_t word;
        if (request.kind.isTyped) {
            // Coordinates that the message does not bring count as 0.
            word = GetTexel(get(0), addresses > 1 ? get(1) : 0, addresses > 2 ? get(2) : 0);
        } else {
            EXPECT_EQ(addresses, surface.stride ? 2u : 1u);
            // Addresses are in bytes, words are four of them. With a stride of 16, element 2 at
            // offset 8 is (2 * 16 + 8) / 4 = word 10.
            word = (surface.stride ? get(0) * surface.stride + get(1) : get(0)) / 4;
        }

        if (isAtomic) {
            uint32_t& memory = surface.words.at(word);
            const uint32_t old = memory;
            memory = Compute(operation, old, operands ? get(addresses) : 0,
                operands > 1 ? get(addresses + 1) : 0);
            // Bit 5 of the control asks for an answer. Operation 15 answers with the value after
            // the decrement, the others with the one before.
            if (request.control & 0x20)
                respond(operation == 15 ? memory : old, 0);
            return;
        }
        // The index moves on for enabled components alone, so values are packed in the message:
        // with mask 0b1010, component 2 is value 1.
        for (uint32_t component = 0, index = 0; component < kComponents; ++component) {
            if (request.control >> component & 1)
                continue;
            // Texels have words of their own for the other components.
            uint32_t& memory =
                surface.words.at(request.kind.isTyped ? word + 64 * component : word + component);
            if (request.kind.action == EAction::Write)
                memory = get(addresses + index++);
            else
                respond(memory, index++);
        }
    }

    // Works out the new value of the word. Operations 10 and 11 compare as signed, 12 and 13 as
    // unsigned: for 0xFFFFFFFF and 1 the maximum is 1 by operation 10 and 0xFFFFFFFF by operation
    // 12. In operation 14, a is what the word must equal and b what replaces it. Other numbers are
    // refused, which must not return either.
    static uint32_t Compute(uint32_t operation, uint32_t old, uint32_t a, uint32_t b) {
        const auto isLess = [](uint32_t x, uint32_t y) { return int32_t(x) < int32_t(y); };
        switch (operation) {
        case 1:
            return old & a;
        case 2:
            return old | a;
        case 3:
            return old ^ a;
        case 4:
            return a;
        case 5:
            return old + 1;
        case 7:
            return old + a;
        case 10:
            return isLess(old, a) ? a : old;
        case 11:
            return isLess(a, old) ? a : old;
        case 12:
            return std::max(old, a);
        case 13:
            return std::min(old, a);
        case 14:
            return old == a ? b : old;
        case 15:
            return old - 1;
        }
        eu::Refuse("atomic operation ", operation);
    }

    const uint32_t generation_;
};

} // namespace Dovr3D
