// Executes a kernel binary on registers that a test fills, so that the test can ask what it
// computes.
//
//     eu::CMachine machine(9, 8);
//     machine.Set(eu::R(12), {1.0f, 2.0f, 3.0f, 4.0f, 5.0f, 6.0f, 7.0f, 8.0f});
//     machine.Fill(eu::R(14), 0.5f);
//     ASSERT_TRUE(machine.RunFragment(code));
//     EXPECT_THAT(machine.Get<float>(eu::R(10)), ElementsAre(1.5f, 2.5f, ...));
//
// It is written from what each instruction means and knows nothing of the encoder. What the
// hardware would refuse ends the run; the failure then names the instruction and lists those around
// it.
#pragma once

#include <functional>
#include <initializer_list>
#include <span>
#include <vector>

#include "simulator/eu/alu.h"
#include "simulator/eu/channels.h"
#include "simulator/eu/generation.h"
#include "simulator/eu/kernel.h"
#include "simulator/eu/outcome.h"
#include "simulator/eu/refusal.h"
#include "simulator/eu/register_file.h"

namespace eu {

// What a "send" hands to one of the GPU's shared functions.
struct SMessage {
    uint32_t function; // which shared function
    uint32_t descriptor;
    bool endsThread;
    uint32_t channels;         // the channels of the dispatch that take part in the message
    uint32_t firstChannel = 0; // the channel of the dispatch that is the message's first
    size_t instruction;
    std::span<const uint8_t> payload;
    // The registers that wait for the answer, with what they hold now. What the handler doesn't
    // write keeps its value.
    std::span<uint8_t> response;

    template <class T>
    T Get(uint32_t registerNumber, uint32_t element) const {
        T value;
        std::memcpy(&value, &payload[Find<T>(payload, registerNumber, element)], sizeof(T));
        return value;
    }
    template <class T>
    void Respond(uint32_t registerNumber, uint32_t element, T value) const {
        std::memcpy(&response[Find<T>(response, registerNumber, element)], &value, sizeof(T));
    }

private:
    template <class T, class Bytes>
    static size_t Find(Bytes bytes, uint32_t registerNumber, uint32_t element) {
        const size_t offset = registerNumber * kRegisterSize + element * sizeof(T);
        if (offset + sizeof(T) > bytes.size()) {
            Refuse("the receiver looks for register ", registerNumber, " element ", element, " in ",
                bytes.size() / kRegisterSize, " registers");
        }
        return offset;
    }
};

class CMachine {
public:
    using CSendHandler = std::function<void(const SMessage&)>;

    // `generation` is one of the codes 8, 9 and 10. As many channels run as the kernel's SIMD width
    // says.
    CMachine(uint32_t generation, uint32_t width)
        : generation_(generation), alu_(registers_, generation) {
        SetChannels(uint32_t((uint64_t{1} << width) - 1));
    }
    CMachine(const CMachine&) = delete;

    // Chooses the channels that begin to run, one bit for each.
    void SetChannels(uint32_t mask) { dispatched_ = mask; }
    // The handler is called for every message that reaches a shared function. Without one, only a
    // message that ends the thread is accepted.
    void SetSendHandler(CSendHandler handler) { handler_ = std::move(handler); }
    // A run that executes more instructions than this has failed.
    void SetInstructionLimit(uint64_t limit) { limit_ = limit; }

    // Writes elements into registers, one behind the other, from the register `first` on.
    template <class T>
    void Set(SRegister first, std::initializer_list<T> elements) {
        Set(first, std::span(elements.begin(), elements.size()));
    }
    template <class T>
    void Set(SRegister first, std::span<T> elements) {
        for (size_t i = 0; i < elements.size(); ++i) {
            SetElement(first, i, elements[i]);
        }
    }
    template <class T>
    void Set(SRegister first, const std::vector<T>& elements) {
        Set(first, std::span(elements));
    }
    template <class T>
    void Fill(SRegister first, T value, size_t count = kRegisterSize / sizeof(T)) {
        Set(first, std::vector<T>(count, value));
    }
    template <class T>
    void SetElement(SRegister first, size_t element, T value) {
        registers_.Write(CRegisterFile::GetOffset(first) + uint32_t(element * sizeof(T)), value);
    }

    template <class T>
    std::vector<T> Get(SRegister first, size_t count = kRegisterSize / sizeof(T)) const {
        std::vector<T> elements(count);
        for (size_t i = 0; i < count; ++i) {
            elements[i] = GetElement<T>(first, i);
        }
        return elements;
    }
    template <class T>
    T GetElement(SRegister first, size_t element) const {
        return registers_.Read<T>(CRegisterFile::GetOffset(first) + uint32_t(element * sizeof(T)));
    }
    // Answers all general registers, to be filled at random or compared.
    std::span<uint8_t> GetGeneralRegisters() {
        return {registers_.GetBytes(0), kGeneralCount * kRegisterSize};
    }
    // Whether the general registers hold the same as another thread's.
    COutcome HoldsTheSameAs(const CMachine& other) const;

    // Runs a whole kernel, which must end its thread. Registers keep what earlier runs left in
    // them.
    COutcome Run(SCode code) { return Run(code, false); }
    // Runs code that is part of a kernel: it may also end by running off its last instruction.
    COutcome RunFragment(SCode code) { return Run(code, true); }

    // LoadFromStartOf and RunLoaded serve a kernel that runs many times, and whose end only its
    // instructions tell.
    COutcome LoadFromStartOf(SCode memory);
    COutcome RunLoaded();
    const CKernel& GetKernel() const { return kernel_; }

private:
    COutcome Run(SCode code, bool isFragment);
    COutcome RunLoaded(bool isFragment);
    COutcome Failure(const CRefusal& refusal, size_t instruction) const;
    void Execute(bool isFragment);

    // Each of these functions executes one instruction and answers the index of the one that runs
    // next.
    size_t Compute(const SInstruction& in);
    size_t Branch(const SInstruction& in);
    size_t BranchFar(const SInstruction& in, uint32_t channels);
    size_t Call(const SInstruction& in, uint32_t channels);
    size_t Return(const SInstruction& in, uint32_t channels);
    size_t Fork(const SInstruction& in);
    size_t Leave(uint32_t channels, size_t to, size_t near);
    void Wait(const SInstruction& in);
    bool Send(const SInstruction& in); // answers true at the thread's end

    uint32_t GetPredicate(const SInstruction& in) const;
    void SetFlags(const SInstruction& in, uint32_t enabled, uint32_t values);
    void UpdateState();
    void ApplyRoundingMode() const;

    const uint32_t generation_;
    CRegisterFile registers_;
    CAlu alu_;
    CKernel kernel_;
    CChannels channels_;
    CSendHandler handler_;
    uint32_t dispatched_ = 0;
    uint64_t limit_ = 100'000;
    uint64_t executed_ = 0;
    size_t current_ = 0;
};

} // namespace eu
