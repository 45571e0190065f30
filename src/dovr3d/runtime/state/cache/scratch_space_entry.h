// The memory into which the threads of one stage put what their registers cannot hold.
#pragma once

#include "commands/shader_stages.h"
#include "dovr3d/base/create_object.h"
#include "dovr3d/runtime/state/cache/cache_keys.h"
#include "dovr3d/runtime/state/cache/state_cache_entry.h"

namespace Dovr3D {

class CVorn6ScratchSpaceStateCacheData final : public CPrivateStateCacheData {
public:
    using SKey = SVorn6ScratchSpaceStateCacheKey;

    static uint32_t Create(Owner& owner, const SKey& key, CVorn6ScratchSpaceStateCacheData*& out) {
        return CreateObject(out, owner, key);
    }
    CVorn6ScratchSpaceStateCacheData(Owner& owner, const SKey& key)
        : CPrivateStateCacheData(owner), size_(uint64_t{key.threadCount} * key.sizePerThread) {}
    uint32_t Initialize() const { return size_ <= UINT32_MAX ? kSuccess : kInvalidRequest; }

    uint32_t Upload() override {
        return FillBlock(nullptr, static_cast<uint32_t>(size_), V6HDL::kScratchAlignment);
    }

private:
    const uint64_t size_;
};

} // namespace Dovr3D
