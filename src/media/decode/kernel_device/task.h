// One task, from the client's request to the states and the media objects of its kernels. The
// object is used again for each request; its owner assigns the media state and submits.
#pragma once

#include <array>
#include <optional>

#include "media/decode/kernel_device/kernel_binary.h"
#include "media/decode/kernel_device/resources.h"
#include "media/hw/interface/hw_interface.h"

namespace Media {

class CArgumentBinder;

// Tasks with the same key have the same media objects.
struct STaskKey {
    bool operator==(const STaskKey&) const = default;

    std::array<uint64_t, kKernelLimits.kernelsPerTask> kernelIds{};
    uint32_t objectBytes = 0;
    EDependencyPattern pattern = EDependencyPattern::None;
    uint32_t width = 0;
};

class CKernelTask {
public:
    CKernelTask(MediaHwInterface& hw, const CKernelResources& resources)
        : hw_(hw), resources_(resources) {}

    // SetupTask and SetupGroupTask check and lay out the task, and tell the hardware interface of
    // its scoreboard and its groups.
    bool SetupTask(const STaskRequest& request);
    bool SetupGroupTask(const SGroupTaskRequest& request);
    // Writes the kernels' states into the current media state, and sets the front end's parameters.
    // Without a batch no media object is written, but all is bound as it was when the objects were
    // written.
    bool SetupKernels(V6HDL::CCommandWriter* batch);
    // To be called when the task was not submitted.
    void DropKernels();

    // A task has groups, a walk, or else media objects.
    bool HasGroups() const { return groups_.has_value(); }
    const std::optional<WalkerLoops>& GetWalk() const { return walk_; }
    const STaskKey& GetKey() const { return key_; }
    uint32_t GetLastDescriptor() const { return descriptor_; }

private:
    const SThreadPosition* GetPositions(uint32_t kernel) const {
        return positions_ ? positions_[kernel] : nullptr;
    }
    uint32_t GetObjectSize(const SKernelBinary& kernel) const;
    uint32_t GetGroupCount() const { return groups_ ? groups_->across * groups_->down : 1; }

    bool ParseKernels(const STaskKernels& request);
    bool SetupKernel(uint32_t index, V6HDL::CCommandWriter* batch);
    bool WriteConstants(const SKernelBinary& kernel, CArgumentBinder& binder, uint32_t offset);
    bool WriteThreads(uint32_t index, CArgumentBinder& binder, V6HDL::CCommandWriter* batch);

    MediaHwInterface& hw_;
    const CKernelResources& resources_;
    // Each load is a kernel of its own to the heap: a client may change code and keep the id.
    SMediaKernel load_;
    uint32_t loadCount_ = 0;

    std::array<SKernelBinary, kKernelLimits.kernelsPerTask> kernels_;
    std::array<int32_t, kKernelLimits.kernelsPerTask> heapEntries_{};
    uint32_t kernelCount_ = 0;
    uint32_t descriptor_ = 0;
    const SThreadPosition* const* positions_ = nullptr;
    SScoreboard scoreboard_;
    std::optional<SThreadGroups> groups_;
    std::optional<WalkerLoops> walk_;
    STaskKey key_;
};

} // namespace Media
