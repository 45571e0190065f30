/*
 * Runs hull and domain kernels against a small URB of entries found by handle. A hull patch has
 * several instances that meet at barriers, so CPatchRun gives each a host thread and passes a
 * single turn around with semaphores; the entries, the counter and the kernel's memory are shared
 * without locks because of that. A domain kernel runs once, for one or two points, straight on the
 * caller's thread. Entries start out filled with kUnwritten, so what a kernel leaves out shows in
 * the result.
 */
#include "support/shader_run/patch_kernels.h"

#include <deque>
#include <semaphore>
#include <stdexcept>
#include <thread>

namespace shader_run {

using namespace Dovr3D;

namespace {

constexpr uint32_t kGateway = 3, kUrb = 6;
constexpr uint32_t kPatchHandle = 0x30, kFirstVertexHandle = 0x100;

constexpr uint32_t Field(uint32_t word, uint32_t high, uint32_t low) {
    return word >> low & ((2u << (high - low)) - 1);
}

void Require(bool holds, const char* what) {
    if (!holds)
        throw std::runtime_error(what);
}

std::span<const uint8_t> GetCode(CKernelProgram& program) {
    CKernelProgram::CKernelStream& binary = program.GetKernelBinary();
    return {binary.GetLinearBuffer(), binary.GetSize()};
}

// Answers the register behind them.
uint32_t PushRows(eu::CMachine& machine, uint32_t first, const CUrbEntry& entry,
    const CVorn6KernelProgram& program) {
    // Length and offset count rows of two vectors, or eight dwords: with offset 1, dword 13 comes
    // from vector 2 + 3 = 5, component 1. An entry that is too short throws.
    for (uint32_t i = 0; i < 8 * program.GetInputReadLength(); ++i) {
        machine.SetElement(
            eu::R(first), i, entry.at(2 * program.GetInputReadOffset() + i / 4).bits[i % 4]);
    }
    return first + program.GetInputReadLength();
}

// Reads and writes of entries. An entry that is given back is gone.
struct SUrb {
    // Each object has its own handle, offset and four channels, and is skipped if none of those is
    // enabled. Anything but a read goes to Write, which refuses operations it does not know.
    void Take(const eu::SMessage& message) {
        const uint32_t d = message.descriptor;
        const bool isForTwo = Field(d, 14, 14);
        for (uint32_t object = 0; object <= isForTwo; ++object) {
            if (isForTwo && !(message.channels >> 4 * object & 0xF))
                continue;
            const uint32_t handle = message.Get<uint32_t>(0, object);
            Require(entries.contains(handle), "a handle that names no entry");
            const uint32_t offset =
                Field(d, 13, 3) + (Field(d, 16, 16) ? message.Get<uint32_t>(0, 3 + object) : 0);
            if (Field(d, 2, 0) != kReadVector) {
                Write(message, entries[handle], offset, object);
                continue;
            }
            for (uint32_t c = 0; c < 4; ++c)
                message.Respond(0, 4 * object + c, entries[handle].at(offset).bits[c]);
            if (Field(d, 15, 15))
                entries.erase(handle);
        }
    }

    // A row write for one object has two vectors in a register, all others have one per object. At
    // offset 3, its dword 13 comes from the second data register, channel 5, and goes to vector 2
    // * 3 + 3 = 9, component 1. A component whose channel is masked out keeps its old value.
    static void Write(
        const eu::SMessage& message, CUrbEntry& entry, uint32_t offset, uint32_t object) {
        const uint32_t operation = Field(message.descriptor, 2, 0);
        Require(operation <= kWriteVector, "an unknown message");
        const bool hasRows = operation == kWriteRows && !Field(message.descriptor, 14, 14);
        const uint32_t vectors =
            (hasRows ? 2 : 1) * (message.payload.size() / eu::kRegisterSize - 1);
        for (uint32_t i = 0; i < 4 * vectors; ++i) {
            const uint32_t channel = hasRows ? i % 8 : 4 * object + i % 4;
            if (Field(message.Get<uint32_t>(0, 5), 15, 8) >> channel & 1) {
                entry.at((operation == kWriteRows ? 2 * offset : offset) + i / 4).bits[i % 4] =
                    message.Get<uint32_t>(1 + i / (hasRows ? 8 : 4), channel);
            }
        }
    }

    // The values of bits 2 to 0 of a descriptor. The atomics must stay last, as CPatchRun::Take
    // sends everything from kAtomicMove on to Count.
    enum { kWriteRows, kWriteVector, kReadVector = 3, kAtomicMove, kAtomicIncrement };
    std::map<uint32_t, CUrbEntry> entries;
};

} // namespace

// The machine cannot stop in the middle of a kernel, so each instance has a thread of the host.
// Only one runs at a time.
class CHullKernel::CPatchRun {
public:
    CPatchRun(CHullKernel& kernel, const std::vector<CRegisters>& points)
        : kernel_(kernel), program_(kernel.GetProgram()), dispatch_(program_.GetDispatch()),
          instances_(dispatch_.instanceCount) {
        // In rows of two vectors: with 2 rows of patch constants and 3 control points of 1 row
        // each, 1 + 2 + 3 = 6 rows, or 12 vectors.
        const uint32_t rows = 1 + dispatch_.patchConstantLength +
                              program_.GetOutputEntryLength() * dispatch_.outputControlPointCount;
        urb_.entries[kPatchHandle].assign(2 * rows, Ints(kUnwritten));
        for (uint32_t point = 0; point < points.size(); ++point) {
            CUrbEntry& vertex = urb_.entries[kFirstVertexHandle + point];
            vertex.assign(2 * kernel.headerRows + kPatchRegisterCount, Ints(kUnwritten));
            // Registers stand at their own numbers behind the header, so a number must be below
            // kPatchRegisterCount.
            for (const auto& [reg, vector] : points[point])
                vertex[2 * kernel.headerRows + reg] = vector;
        }
    }

    // Each round lets every instance that is still running go on to its next barrier or its end. A
    // round in which none ends counts as one barrier: with a single barrier, the first round adds
    // 1 and the second ends them all. After a failure the rounds go on, as each thread has to end
    // before it can be joined.
    CUrbEntry Run(bool isLastFirst) {
        for (uint32_t number = 0; number < instances_.size(); ++number)
            instances_[number].thread = std::jthread([this, number] { RunInstance(number); });
        kernel_.barriers = 0;
        for (size_t ended = 0; ended < instances_.size(); kernel_.barriers += !ended) {
            for (size_t i = 0; i < instances_.size(); ++i) {
                SInstance& instance = instances_[isLastFirst ? instances_.size() - 1 - i : i];
                if (instance.hasEnded)
                    continue;
                instance.turn.release();
                turn_.acquire();
                ended += instance.hasEnded;
            }
            if (ended && ended < instances_.size() && failure_.empty())
                failure_ = "some instances wait for others that have ended";
        }
        // The first failure is the one reported. Where inputs are pulled, only the patch's own
        // entry may be left.
        Require(failure_.empty(), failure_.c_str());
        Require(!dispatch_.pullsInputs || urb_.entries.size() == 1, "inputs were not given back");
        Require(counter_ == 0, "the next patch would not count from 0");
        return urb_.entries[kPatchHandle];
    }

private:
    // FillPayload hands these to the kernel, and Wait and Count check that they come back.
    static constexpr uint32_t kBarrier = 9, kCounterPlace = 5, kCounterHandle = 0x123;

    struct SInstance {
        std::binary_semaphore turn{0};
        bool hasEnded = false;
        std::jthread thread;
    };

    // Waits for its turn before touching the shared memory. An exception must not leave the
    // thread, which would end the process, so its text is kept for Run. The end is noted before
    // the turn goes back, because Run reads it right after.
    void RunInstance(uint32_t number) {
        instances_[number].turn.acquire();
        try {
            eu::CMachine machine(kernel_.setup_.generation, 8);
            kernel_.SetUpMachine(machine);
            FillPayload(machine, number);
            kernel_.Execute(machine, program_, GetCode(program_),
                [&](const eu::SMessage& message) { return Take(message, machine, number); });
        } catch (const std::exception& error) {
            if (failure_.empty())
                failure_ = error.what();
        }
        instances_[number].hasEnded = true;
        turn_.release();
    }

    void FillPayload(eu::CMachine& machine, uint32_t instance) {
        // Barrier and instance begin at bit 12 on generation 7 and at bit 13 otherwise. Instance 2
        // on generation 7 gives 0x29 << 12, and the whole dword is 0x05029123.
        const uint32_t shift = kernel_.setup_.generation == kGeneration7 ? 12 : 13;
        machine.Set(eu::R(0),
            {kPatchHandle, kPrimitiveId,
                kCounterPlace << 24 | (instance << 4 | kBarrier) << shift | kCounterHandle});
        uint32_t next = kernel_.PushConstants(machine, program_, dispatch_.firstPayloadRegister);
        for (uint32_t point = 0; point < dispatch_.inputControlPointCount; ++point) {
            if (dispatch_.pullsInputs)
                machine.SetElement(eu::R(1), point, kFirstVertexHandle + point);
            next = PushRows(machine, next, urb_.entries.at(kFirstVertexHandle + point), program_);
        }
    }

    bool Take(const eu::SMessage& message, eu::CMachine& machine, uint32_t number) {
        if (message.function == kGateway) {
            Wait(message.Get<uint32_t>(0, 2), number);
            // Set only once Wait has returned, so the kernel finds its notification when the
            // others have reached the barrier too.
            machine.SetElement(eu::kNotification, 0, 1u);
        } else if (message.function == kUrb &&
                   Field(message.descriptor, 2, 0) >= SUrb::kAtomicMove) {
            Count(message);
        } else if (message.function == kUrb) {
            urb_.Take(message);
        }
        return message.function == kGateway || message.function == kUrb;
    }

    // Gives the turn back to Run and sleeps until the next round. Meanwhile other instances fill
    // and write the same scratch surface, so this one's content is saved before and put back
    // after.
    void Wait(uint32_t fields, uint32_t number) {
        Require(Field(fields, 27, 24) == kBarrier && Field(fields, 14, 9) == instances_.size(),
            "another barrier, or another number of threads");
        std::vector<uint32_t>& scratch = kernel_.memory.surfaces[eu::CDataPort::kScratch];
        const std::vector<uint32_t> own = scratch;
        turn_.release();
        instances_[number].turn.acquire();
        scratch = own;
    }

    void Count(const eu::SMessage& message) {
        Require(Field(message.descriptor, 13, 3) == kCounterPlace &&
                    Field(message.Get<uint32_t>(0, 0), 11, 0) == kCounterHandle,
            "not the patch's counter");
        // An increment answers the value before it, so the first one after a reset gets 0. A move
        // sets the counter, and Run demands that it ends at 0.
        if (Field(message.descriptor, 2, 0) == SUrb::kAtomicIncrement)
            message.Respond(0, 0, counter_++);
        else
            counter_ = message.Get<uint32_t>(0, 2);
    }

    CHullKernel& kernel_;
    CProgram& program_;
    const SHullDispatch& dispatch_;
    SUrb urb_;
    uint32_t counter_ = 0;
    std::string failure_;
    std::binary_semaphore turn_{0};
    // Declared last and so destroyed first: its threads are joined while the semaphore and the
    // entries they use still exist.
    std::deque<SInstance> instances_;
};

CHullKernel::CHullKernel(
    std::string_view text, uint32_t inputPoints, uint32_t outputPoints, const SSetup& setup)
    : CKernelFixture(setup), shader_(il_text::MakeShader<CHullShader>("")) {
    // The patch sizes have to be known before Prepare compiles the shader.
    shader_->SetInputPatchSize(inputPoints);
    shader_->SetOutputPatchSize(outputPoints);
    if (!Prepare(*shader_, text))
        return;
    CProgram* program;
    result_ = CProgram::Create(GetTarget(), {.shader = shader_.get()}, program);
    program_.reset(program);
}

CHullKernel::CProgram& CHullKernel::GetProgram() const {
    RequireSuccess();
    return *program_;
}

std::string CHullKernel::List() const {
    return CKernelFixture::List(GetCode(GetProgram()));
}

// Runs the patch twice, each time with fresh entries, in rising and then in falling order of
// instances. A difference means that an instance relies on another without a barrier; `barriers`
// is left from the second run.
CUrbEntry CHullKernel::Run(const std::vector<CRegisters>& points) {
    const CUrbEntry entry = CPatchRun(*this, points).Run(false);
    Require(CPatchRun(*this, points).Run(true) == entry, "the order of the instances matters");
    return entry;
}

CDomainKernel::CDomainKernel(std::string_view text, uint32_t points, const SSetup& setup)
    : CKernelFixture(setup), shader_(il_text::MakeShader<CDomainShader>("")) {
    shader_->SetControlPointCount(points);
    if (!Prepare(*shader_, text))
        return;
    CProgram* program;
    result_ = CProgram::Create(GetTarget(), {.shader = shader_.get()}, program);
    program_.reset(program);
}

CDomainKernel::CProgram& CDomainKernel::GetProgram() const {
    RequireSuccess();
    return *program_;
}

std::string CDomainKernel::List() const {
    return CKernelFixture::List(GetCode(GetProgram()));
}

std::vector<SVertex> CDomainKernel::Run(
    const CUrbEntry& patch, const std::vector<SVector>& points) {
    CProgram& program = GetProgram();
    eu::CMachine machine(setup_.generation, 8);
    SetUpMachine(machine);
    // Four channels for each point: 0x0F for one, 0xFF for two. The payload below has room for no
    // more than two.
    machine.SetChannels((1u << 4 * points.size()) - 1);
    SUrb urb = {{{kPatchHandle, patch}}};
    for (uint32_t i = 0; i < points.size(); ++i) {
        urb.entries[kFirstVertexHandle + i].assign(
            2 * program.GetOutputEntryLength(), Ints(kUnwritten));
        machine.SetElement(eu::R(0), i, kFirstVertexHandle + i);
        for (uint32_t c = 0; c < 3; ++c)
            machine.SetElement(eu::R(1), 4 * i + c, points[i].bits[c]);
    }
    // The points use three elements of each half of R1, which leaves the fourth ones, 3 and 7, for
    // the patch handle and the primitive ID.
    machine.SetElement(eu::R(1), 3, kPatchHandle);
    machine.SetElement(eu::R(1), 7, kPrimitiveId);
    PushRows(machine, PushConstants(machine, program, program.GetDispatch().firstPayloadRegister),
        patch, program);

    Execute(machine, program, GetCode(program), [&](const eu::SMessage& message) {
        if (message.function == kUrb)
            urb.Take(message);
        return message.function == kUrb;
    });
    std::vector<SVertex> vertices;
    for (uint32_t i = 0; i < points.size(); ++i)
        vertices.push_back(ReadVertex(urb.entries[kFirstVertexHandle + i], shader_->GetData()));
    return vertices;
}

} // namespace shader_run
