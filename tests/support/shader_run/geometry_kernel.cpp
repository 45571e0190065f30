/*
 * Runs geometry kernels on the simulated machine and answers their URB messages. RunThread fills
 * the registers with one or two primitives and executes the kernel; its messages go to CUrb, which
 * speaks the protocol of the generation, or to TakeStreamed, and what neither takes falls to the
 * fixture's memory. CUrb collects written vectors by their place in an entry and makes vertices of
 * them when an entry completes (generation 6) or the thread ends (later generations). What was
 * streamed and how many inputs were released add up over the runs of one kernel object.
 */
#include "support/shader_run/geometry_kernel.h"

#include <stdexcept>

namespace shader_run {

using namespace Dovr3D;

namespace {

constexpr uint32_t kUrb = 6, kRenderCache = 5;
// As the hardware numbers them.
constexpr uint32_t kTwoInstances = 1, kTwoPrimitives = 2;
// The handles of input vertices.
constexpr uint32_t kFirstInputHandle = 0x100, kHandlesOfPrimitive = 0x40;

// Both ends are included. Starting from 2u lets a field of all 32 bits work too: 2u << 31 is 0,
// and 0 - 1 is a full mask.
constexpr uint32_t Field(uint32_t word, uint32_t high, uint32_t low) {
    return word >> low & ((2u << (high - low)) - 1);
}

SVector GetVector(const eu::SMessage& message, uint32_t reg, uint32_t half) {
    SVector vector;
    for (uint32_t c = 0; c < 4; ++c)
        vector.bits[c] = message.Get<uint32_t>(reg, 4 * half + c);
    return vector;
}

void Answer(const eu::SMessage& message, uint32_t half, const SVector& vector) {
    std::memcpy(message.response.data() + half * sizeof vector, &vector, sizeof vector);
}

void Require(bool holds, const char* what) {
    if (!holds)
        throw std::runtime_error(what);
}

} // namespace

// Serves a single thread. A vector that was not written has no place in the maps, so ReadVertex
// throws on it through at().
class CGeometryKernel::CUrb {
public:
    CUrb(CGeometryKernel& kernel, const std::vector<CPrimitive>& primitives)
        : emitted(primitives.size()), kernel_(kernel), primitives_(primitives),
          entries_(primitives.size()) {}

    // Each vertex has an entry, whose handle the answer before it has brought.
    void TakeVorn6(const eu::SMessage& message) {
        const uint32_t d = message.descriptor;
        const bool isSync = Field(d, 3, 0) == 1, completes = Field(d, 15, 15),
                   isUsed = Field(d, 14, 14);
        // Bit 0 ends a strip, bit 1 starts one, and bits 26 to 16 of the last message count the
        // streamed primitives.
        const uint32_t control = message.Get<uint32_t>(0, 2);
        if (isSync) {
            kernel_.announcedPrimitives = message.Get<uint32_t>(0, 1);
        } else if (isUsed) {
            // Checked before handle_ moves on below, so a write that also asks for a new entry is
            // judged by the one it fills.
            Require(
                handle_ && message.Get<uint32_t>(0, 0) == handle_, "a write without its handle");
            // Behind the header each register carries two vectors, and the offset counts such
            // pairs: a header and two registers at offset 1 fill vectors 2 to 5.
            for (uint32_t i = 0; i < 2 * (message.payload.size() / eu::kRegisterSize - 1); ++i)
                entries_[0][2 * Field(d, 9, 4) + i] = GetVector(message, 1 + i / 2, i % 2);
        }
        // The entry is emptied after reading, so the next vertex cannot pass with vectors left
        // over from this one.
        if (!isSync && completes && isUsed) {
            Require(Field(control, 1, 1) == (emitted[0].empty() || emitted[0].back().endsStrip),
                "a strip does not start where the last one ended");
            emitted[0].push_back({ReadVertex(0, 0), (control & 1) != 0});
            entries_[0].clear();
        }
        if (message.endsThread)
            kernel_.streamedPrimitives = Field(control, 26, 16);
        // Bit 13 asks for a new entry: the first such message raises handle_ from 0 to 1 and is
        // answered with 0x80000001. Without the bit the present handle is repeated.
        if (!message.response.empty()) {
            handle_ += Field(d, 13, 13);
            Answer(message, 0, Ints(0x80000000 | handle_, 0, 0, 0));
            Answer(message, 1, Ints(0));
        }
    }

    // Operations 0 and 1 write, 3 reads. The header has a handle for each object from dword 0 on,
    // an offset from dword 3 on and, when the thread ends, a vertex count from word 4 on.
    void TakeVorn7(const eu::SMessage& message) {
        const uint32_t d = message.descriptor;
        const uint32_t operation = Field(d, 2, 0);
        const bool isForTwo = Field(d, 14, 14);
        for (uint32_t object = 0; object < entries_.size(); ++object) {
            if (isForTwo && !(message.channels >> 4 * object & 0xF))
                continue;
            const uint32_t offset =
                Field(d, 13, 3) + (Field(d, 16, 16) ? message.Get<uint32_t>(0, 3 + object) : 0);
            const uint32_t handle = message.Get<uint32_t>(0, object);
            if (operation == 3) {
                Answer(message, object, ReadInput(handle, offset));
                kernel_.releasedInputs += Field(d, 15, 15);
                continue;
            }
            Require(operation <= 1 && handle == 1 + object, "an unknown message, or handle");
            // Only operation 0 for a single object packs two vectors into a register. Its offset
            // counts pairs even when it serves two objects: offset 3 begins at vector 6, but at
            // vector 3 with operation 1.
            const uint32_t each = isForTwo || operation ? 1 : 2;
            for (uint32_t i = 0; i < each * (message.payload.size() / eu::kRegisterSize - 1); ++i) {
                entries_[object][(operation ? offset : 2 * offset) + i] =
                    GetVector(message, 1 + i / each, isForTwo ? object : i % each);
            }
            if (message.endsThread)
                CutEntry(object, message.Get<uint16_t>(0, 4 + object));
        }
    }

    std::vector<CEmitted> emitted;

private:
    // Handle 0x142 is vertex 2 of primitive 1: 0x42 / 0x40 is 1 and 0x142 % 0x40 is 2. Vectors 0
    // and 1 stand for the header; the given registers follow in rising order without gaps, so
    // registers 0 and 3 are vectors 2 and 3.
    SVector ReadInput(uint32_t handle, uint32_t vector) const {
        const CRegisters& inputs =
            primitives_.at((handle - kFirstInputHandle) / kHandlesOfPrimitive)
                .at(handle % kHandlesOfPrimitive);
        return vector < 2 ? Ints(-1) : std::next(inputs.begin(), vector - 2)->second;
    }

    // The vertex begins at vector `next`. Header, position and distances are there only when it is
    // rasterized; the declared outputs follow by rising register number, without gaps.
    SVertex ReadVertex(uint32_t object, uint32_t next) const {
        const std::map<uint32_t, SVector>& entry = entries_[object];
        const CGeometryShader* shader = kernel_.shader_.get();
        SVertex vertex;
        if (kernel_.isRasterized) {
            vertex.header = entry.at(next++);
            vertex.position = entry.at(next++);
            if (shader && shader->GetData().writesClipOrCullDistances)
                vertex.distances = {entry.at(next++), entry.at(next++)};
        }
        const auto& outputs =
            shader ? shader->GetData().outputs : kernel_.streamOutput_->GetOutputDecl();
        for (uint32_t reg = 0; reg <= outputs.GetHighestIndex(); ++reg) {
            if (outputs.IsDeclared(reg))
                vertex.outputs[reg] = entry.at(next++);
        }
        return vertex;
    }

    void CutEntry(uint32_t object, uint32_t count) {
        const SGeometryDispatch& dispatch = kernel_.GetProgram().GetDispatch();
        const uint32_t bits = dispatch.controlsStreams ? 2 : 1;
        const bool hasPoints = kernel_.shader_->GetInfo().outputTopology == 0;
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t bit = i * bits;
            // Vertex 20 with two bits each has bit 40, which is in vector 0, component 1, bits 9
            // and 8.
            const uint32_t control = !dispatch.controlDataSize
                                         ? 0
                                         : Field(entries_[object].at(bit / 128).bits[bit / 32 % 4],
                                               bit % 32 + bits - 1, bit % 32);
            // The control data is counted in pairs of vectors, the vertex size in single ones:
            // with 1 and 3, vertex 2 begins at 2 + 2 * 3 = 8.
            const uint32_t first =
                2 * dispatch.controlDataSize + i * dispatch.outputVertexSizes[kernel_.isRasterized];
            // A point stands alone, and the last vertex ends its strip whatever its control bits
            // say.
            emitted[object].push_back(
                {ReadVertex(object, first), hasPoints || control || i + 1 == count,
                    dispatch.controlsStreams ? control : dispatch.defaultStream});
        }
    }

    CGeometryKernel& kernel_;
    const std::vector<CPrimitive>& primitives_;
    std::vector<std::map<uint32_t, SVector>> entries_;
    uint32_t handle_ = 0;
};

// The info is set before Prepare, which compiles with it. If that fails, program_ stays empty and
// GetProgram throws. Empty text leaves shader_ null, so ReadVertex asks before using it.
CGeometryKernel::CGeometryKernel(std::string_view text, const SGeometryShaderInfo& info,
    const SSetup& setup, CStreamOutput* streamOutput)
    : CKernelFixture(setup), streamOutput_(streamOutput) {
    if (!text.empty()) {
        shader_ = il_text::MakeShader<CGeometryShader>("");
        shader_->GetInfo() = info;
        if (!Prepare(*shader_, text))
            return;
    }
    CProgram* program;
    result_ = CProgram::Create(
        GetTarget(), {.shader = shader_.get(), .streamOutput = streamOutput}, program);
    program_.reset(program);
}

CGeometryKernel::CProgram& CGeometryKernel::GetProgram() const {
    RequireSuccess();
    return *program_;
}

// Up to the next kernel, without the padding.
std::span<const uint8_t> CGeometryKernel::GetCode(uint32_t corners) const {
    CKernelProgram::CKernelStream& binary = GetProgram().GetKernelBinary();
    const uint32_t start = GetProgram().GetEntry(corners, isRasterized).kernelOffset;
    // For each number of corners the kernel that is not rasterized comes first: (3, false), (3,
    // true), (4, false). Where the next offset is not higher, the code reaches to the end of the
    // binary.
    const uint32_t next = GetProgram().GetEntry(corners + isRasterized, !isRasterized).kernelOffset;
    const std::span<const uint8_t> rest(
        binary.GetLinearBuffer() + start, (next > start ? next : binary.GetSize()) - start);
    constexpr uint8_t kIsCompact = 0x20;
    size_t size = 0;
    // Goes from instruction to instruction until one begins with a zero byte, where the padding
    // starts. The size has to be read each time, or a step would land inside an instruction.
    while (size < rest.size() && rest[size])
        size += rest[size + 3] & kIsCompact ? 8 : 16;
    return rest.first(size);
}

// A kernel with single program flow gets one primitive per thread. The second run then sees
// primitiveId + 1, just as FillPayload numbers the second primitive of a shared thread.
std::vector<CGeometryKernel::CEmitted> CGeometryKernel::RunPair(
    const CPrimitive& first, const CPrimitive& second) {
    if (!GetProgram().IsSingleProgramFlow())
        return RunThread({first, second});
    std::vector<CEmitted> emitted = {Run(first)};
    ++primitiveId;
    emitted.push_back(Run(second));
    --primitiveId;
    return emitted;
}

void CGeometryKernel::FillPayload(
    eu::CMachine& machine, const std::vector<CPrimitive>& primitives) {
    const SGeometryDispatch& dispatch = GetProgram().GetDispatch();
    const bool isVorn6 = setup_.generation == kGeneration6;
    // The first primitive's corners decide the read length here and the kernel in RunThread, so
    // both primitives must have the same number.
    const uint32_t rows = GetProgram().GetEntry(primitives[0].size(), isRasterized).readLength;
    if (isVorn6) {
        machine.SetElement(eu::R(0), 1, primitiveId);
        for (uint32_t buffer = 0; dispatch.readsStreamOutputIndex && buffer < 4; ++buffer)
            machine.SetElement(eu::R(1), 4 + buffer, streamLimit);
    }
    const bool hasPrimitiveId = !isVorn6 && shader_->GetData().readsPrimitiveId;
    const uint32_t first = PushConstants(machine, GetProgram(), dispatch.firstPayloadRegister);
    for (uint32_t object = 0; object < primitives.size(); ++object) {
        if (!isVorn6) {
            // The low bits are the handle that TakeVorn7 expects back, 1 or 2; the instance number
            // starts at bit 27.
            const uint32_t instance = dispatch.dispatchMode == kTwoInstances ? object : 0;
            machine.SetElement(eu::R(0), object, instance << 27 | (1 + object));
        }
        if (hasPrimitiveId)
            machine.SetElement(eu::R(1), 4 * object, primitiveId + object);
        if (object && dispatch.dispatchMode == kTwoInstances)
            continue;
        const bool isSideBySide = dispatch.dispatchMode == kTwoPrimitives;
        for (uint32_t vertex = 0; vertex < primitives[object].size(); ++vertex) {
            if (dispatch.pullsInputs) {
                // Side by side, a register holds four handles of each primitive: vertex 5 of the
                // second goes to element 8 + 4 + 1 = 13, as handle 0x145.
                machine.SetElement(eu::R(1 + hasPrimitiveId),
                    isSideBySide ? vertex / 4 * 8 + 4 * object + vertex % 4 : vertex,
                    kFirstInputHandle + object * kHandlesOfPrimitive + vertex);
                continue;
            }
            // Each vertex has room for 2 * rows vectors. Side by side, the primitives take turns
            // by vector: with one row, vertex 1 of the second begins at element 4 * (2 * 2 + 1) =
            // 20, the upper half of the third register.
            uint32_t place = 2 * rows * vertex;
            for (const auto& [reg, vector] : primitives[object][vertex]) {
                for (uint32_t c = 0; c < 4; ++c)
                    machine.SetElement(eu::R(first),
                        4 * (isSideBySide ? 2 * place + object : place) + c, vector.bits[c]);
                ++place;
            }
        }
    }
}

// False passes the message on to memory. Entries below the declarations are taken but not
// recorded; from there on dwords 0 to 3 are the data and dword 5 is the index they are kept under.
bool CGeometryKernel::TakeStreamed(const eu::SMessage& message) {
    const SBindingTable& table = GetProgram().GetBindingTable();
    const uint32_t entry = Field(message.descriptor, 7, 0);
    if (message.function != kRenderCache || !streamOutput_ || entry < table.streamOutput ||
        entry >= table.end)
        return false;
    if (entry >= table.streamOutputDeclarations)
        streamed[entry - table.streamOutputDeclarations][message.Get<uint32_t>(0, 5)] =
            GetVector(message, 0, 0);
    return true;
}

std::vector<CGeometryKernel::CEmitted> CGeometryKernel::RunThread(
    const std::vector<CPrimitive>& primitives) {
    CProgram& program = GetProgram();
    eu::CMachine machine(setup_.generation, 8);
    SetUpMachine(machine);
    machine.SetChannels(primitives.size() == 2 ? 0xFF : 0x0F);
    FillPayload(machine, primitives);

    CUrb urb(*this, primitives);
    Execute(machine, program, GetCode(primitives[0].size()), [&](const eu::SMessage& message) {
        if (message.function != kUrb)
            return TakeStreamed(message);
        setup_.generation == kGeneration6 ? urb.TakeVorn6(message) : urb.TakeVorn7(message);
        return true;
    });
    return urb.emitted;
}

} // namespace shader_run
