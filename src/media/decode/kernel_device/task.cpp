#include "media/decode/kernel_device/task.h"

#include <algorithm>

#include "media/decode/kernel_device/argument_binder.h"
#include "media/decode/kernel_device/thread_space.h"

namespace Media {

namespace {

// A media object has at least a word of data.
constexpr uint32_t kLeastThreadBytes = 4;

} // namespace

uint32_t CKernelTask::GetObjectSize(const SKernelBinary& kernel) const {
    return sizeof(V6HDL::RunMediaObject) + std::max(kernel.threadBytes, kLeastThreadBytes);
}

bool CKernelTask::ParseKernels(const STaskKernels& request) {
    key_ = {};
    groups_.reset();
    walk_.reset();
    heapEntries_.fill(-1);
    if (!request.binaries || !request.sizes || request.count == 0 ||
        request.count > kernels_.size())
        return false;
    kernelCount_ = request.count;
    for (uint32_t index = 0; index < kernelCount_; ++index) {
        const auto* binary = static_cast<const uint8_t*>(request.binaries[index]);
        if (!binary || !kernels_[index].Parse({binary, request.sizes[index]}))
            return false;
    }
    return true;
}

bool CKernelTask::SetupTask(const STaskRequest& request) {
    if (!ParseKernels(request.kernels))
        return false;
    positions_ = request.positions;
    scoreboard_ = GetScoreboard(request.pattern);
    scoreboard_.doesNotStall = true;
    key_.pattern = request.pattern;
    key_.width = request.width;

    uint64_t threads = 0;
    uint32_t constantBytes = 0;
    for (uint32_t index = 0; index < kernelCount_; ++index) {
        SKernelBinary& kernel = kernels_[index];
        if (!kernel.LayOutForThreads(hw_.GetLimits().payloadBytes) ||
            (request.width == 0 && !GetPositions(index)))
            return false;
        threads += kernel.threadCount;
        constantBytes += kernel.constantBytes;
        scoreboard_.doesNotStall &= bool(kernel.trailer.flags & kernel.trailer.kDoesNotStall);
        key_.kernelIds[index] = kernel.trailer.id;
        key_.objectBytes += GetObjectSize(kernel) * kernel.threadCount;
    }
    if (threads > kKernelLimits.threadsPerTask || constantBytes > kKernelConstantBytes)
        return false;
    hw_.SetScoreboard(scoreboard_);
    hw_.SetThreadGroups(std::nullopt);
    if (kernelCount_ > 1 || kernels_[0].threadBytes || GetPositions(0))
        return true;
    walk_ = GetWalkerLoops(request, threads);
    return walk_.has_value();
}

bool CKernelTask::SetupGroupTask(const SGroupTaskRequest& request) {
    constexpr uint32_t kMostThreadsInGroup = 64;
    constexpr uint32_t kSharedMemoryMask = 31;
    if (request.kernels.count != 1 || !ParseKernels(request.kernels) ||
        !kernels_[0].LayOutForGroups())
        return false;
    const uint64_t groups = uint64_t{request.across} * request.down;
    const uint64_t threads = uint64_t{request.groupWidth} * request.groupHeight;
    if (groups == 0 || groups > kKernelConstantBytes / kernels_[0].constantBytes || threads == 0 ||
        threads > kMostThreadsInGroup)
        return false;
    groups_ = {request.groupWidth, request.groupHeight, request.across, request.down,
        request.sharedMemory & kSharedMemoryMask};
    hw_.SetScoreboard({});
    hw_.SetThreadGroups(groups_);
    return true;
}

bool CKernelTask::SetupKernels(V6HDL::CCommandWriter* batch) {
    uint32_t threadBytes = groups_ ? 0 : kLeastThreadBytes;
    for (uint32_t index = 0; index < kernelCount_; ++index) {
        if (!SetupKernel(index, batch))
            return false;
        threadBytes = std::max(threadBytes, kernels_[index].threadBytes);
    }
    for (uint32_t unused = kernelCount_; unused < kernels_.size(); ++unused)
        hw_.AllocBindingTable();
    hw_.SetVfeParameters(0, 0, hw_.GetStateHeap().GetConstantBytesUsed(), threadBytes);
    return true;
}

void CKernelTask::DropKernels() {
    for (const int32_t entry : heapEntries_)
        hw_.GetStateHeap().DropKernel(entry);
}

bool CKernelTask::SetupKernel(uint32_t index, V6HDL::CCommandWriter* batch) {
    const SKernelBinary& kernel = kernels_[index];
    CStateHeap& heap = hw_.GetStateHeap();
    load_ = {kernel.code, int32_t(loadCount_++ & INT32_MAX)};
    heapEntries_[index] = heap.LoadKernel({}, load_);
    const int32_t table = hw_.AllocBindingTable();
    const int32_t constants = heap.AllocateStateHeapSpace(kernel.constantBytes * GetGroupCount());
    const int32_t descriptor =
        hw_.AddInterfaceDescriptor(heapEntries_[index], table, constants, kernel.constantBytes);
    if (table < 0 || constants < 0 || descriptor < 0)
        return false;
    descriptor_ = descriptor;

    CArgumentBinder binder(hw_, resources_, table, descriptor);
    return WriteConstants(kernel, binder, constants) &&
           (groups_ || walk_ || WriteThreads(index, binder, batch)) &&
           binder.BindFixedBuffers(kernel.trailer);
}

// Each group gets its own copy of the constants.
bool CKernelTask::WriteConstants(
    const SKernelBinary& kernel, CArgumentBinder& binder, uint32_t offset) {
    std::array<uint8_t, kKernelConstantBytes> room;
    const std::span image = std::span(room).first(kernel.constantBytes);
    std::ranges::fill(image, 0);
    for (const SKernelArgument& argument : kernel.GetArguments()) {
        if (argument.isConstant && !binder.Write(argument, 0, image))
            return false;
    }
    for (uint32_t group = 0; group < GetGroupCount(); ++group) {
        if (groups_) {
            const uint32_t words[SKernelBinary::kGroupWordCount] = {groups_->across, groups_->down,
                groups_->width, groups_->height, group % groups_->across, group / groups_->across};
            std::memcpy(&image[kernel.groupWordsOffset], words, sizeof words);
        }
        if (!hw_.GetStateHeap().WriteConstants(offset + group * image.size(), std::as_bytes(image)))
            return false;
    }
    return true;
}

bool CKernelTask::WriteThreads(
    uint32_t index, CArgumentBinder& binder, V6HDL::CCommandWriter* batch) {
    const SKernelBinary& kernel = kernels_[index];
    const SThreadPosition* positions = GetPositions(index);
    const uint32_t objectSize = GetObjectSize(kernel);
    V6HDL::RunMediaObject object(descriptor_, objectSize);
    object.Set(object.kUsesScoreboard, positions && scoreboard_.isEnabled);
    object.Set(object.kScoreboardMask, positions ? scoreboard_.mask : 0);

    // Data that is the same for all threads stays in here from the first thread on.
    std::array<uint8_t, SMediaLimits().payloadBytes> payload{};
    for (uint32_t thread = 0; thread < kernel.threadCount; ++thread) {
        for (const SKernelArgument& argument : kernel.GetArguments()) {
            const bool isNew =
                thread == 0 || (argument.isPerThread && !argument.TakesFirstElement());
            if (!argument.isConstant && isNew && (batch || argument.IsIndex()) &&
                !binder.Write(argument, thread, payload))
                return false;
        }
        if (!batch)
            continue;
        const SThreadPosition position =
            positions ? positions[thread]
                      : SThreadPosition{thread % key_.width, thread / key_.width};
        object.Set(object.kScoreboardX, position.x);
        object.Set(object.kScoreboardY, position.y);
        batch->Write(object);
        batch->WriteBytes(payload.data(), objectSize - sizeof object);
    }
    return true;
}

} // namespace Media
