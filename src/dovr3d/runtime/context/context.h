// The hardware layer of one device: the context owns the processors that write commands, the
// transport that carries them to the device, and the managers and streams of the memory that they
// use.
//
// The members reach each other through the context and keep no pointer to one another, for Reset
// replaces some of them. While the context is being made, those that come later are still null.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/base/adapter_access.h"
#include "dovr3d/base/result.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CCommandProcessor;
class CPrivateCommandTransport;
class CPrivateConstantBufferStream;
class CPrivateResourceManager;
class CPrivateVertexFetchStream;
class CPublicClearProcessor;
class CPublicComputeGroupProcessor;
class CPublicPrimitiveProcessor;
class CPublicQueryProcessor;
class CPublicStateProcessor;
class IHostDevice;

// What a context is for. The kernel-mode driver reads it in the header of each batch.
enum class EContextKind : uint32_t { Direct3D9 = 1, Compute = 3, SecondGraphics = 4 };

// A deferred context records nothing and tracks nothing.
enum class ETransportKind : uint32_t { Immediate, Deferred };

// How commands name memory.
enum class ESubmissionMode : uint32_t {
    Addresses = 1,
    // Commands name memory by records that the kernel-mode driver reads; every batch begins with a
    // header.
    Relocations = 2,
    // Commands carry addresses, and every batch ends with the command that ends a batch.
    AddressesWithBatchEnd = 3,
};

struct SContextOptions {
    EContextKind kind = EContextKind::Direct3D9;
    ESubmissionMode submissionMode = ESubmissionMode::Relocations;
    ETransportKind transportKind = ETransportKind::Immediate;
    // Whether stream output that appends trusts the stored offset and reads no counter back.
    bool appendsDirectly = false;
};

class CContext : public Ktl::CObject<CAllocator> {
public:
    // `owner` is the device, which outlives the context.
    static uint32_t Create(IHostDevice& owner, const SPlatformDescriptor& platform,
        const SContextOptions& options, CContext*& out);
    static void SafeRelease(CContext*& context);
    // Makes the members anew whose state depends on the command buffer. When that fails, the
    // context is released. No caller reaches this.
    static uint32_t Reset(CContext*& context);

    CContext(
        IHostDevice& owner, const SPlatformDescriptor& platform, const SContextOptions& options);
    ~CContext() override;
    uint32_t Initialize();

    IHostDevice& GetOwner() const { return owner_; }
    CAdapterFlags GetAdapterFlags() const { return adapterFlags_; }
    const SPlatformDescriptor& GetPlatform() const { return platform_; }
    uint32_t GetGeneration() const { return platform_.renderCoreGeneration; }
    const SContextOptions& GetOptions() const { return options_; }
    ESubmissionMode GetSubmissionMode() const { return options_.submissionMode; }
    bool UsesRelocations() const { return options_.submissionMode == ESubmissionMode::Relocations; }
    bool IsDeferred() const { return options_.transportKind == ETransportKind::Deferred; }

    CPublicStateProcessor* GetStateProcessor() const { return stateProcessor_; }
    CPublicPrimitiveProcessor* GetPrimitiveProcessor() const { return primitiveProcessor_; }
    CPublicClearProcessor* GetClearProcessor() const { return clearProcessor_; }
    CPublicQueryProcessor* GetQueryProcessor() const { return queryProcessor_; }
    // Null unless the context computes or is instrumented, and always on generation 6.
    CPublicComputeGroupProcessor* GetComputeGroupProcessor() const {
        return computeGroupProcessor_;
    }
    CPrivateResourceManager* GetResourceManager() const { return resourceManager_; }
    CPrivateCommandTransport* GetCommandTransport() const { return commandTransport_; }
    CCommandProcessor* GetCommandProcessor() const;
    CPrivateVertexFetchStream* GetVertexFetchStream() const { return vertexFetchStream_; }
    CPrivateConstantBufferStream* GetConstantBufferStream() const { return constantBufferStream_; }

    // What a caller tries after kOutOfMemory and after kOutOfTransientMemory. True when something
    // was given back, so that another attempt may succeed.
    bool ReclaimTransientMemory();
    bool ReclaimTransientSpace();

private:
    bool ReclaimStreamChunks();
    void ReleaseStateProcessor();

    IHostDevice& owner_;
    const CAdapterFlags adapterFlags_;
    const SPlatformDescriptor platform_;
    const SContextOptions options_;

    CPublicStateProcessor* stateProcessor_ = nullptr;
    CPublicPrimitiveProcessor* primitiveProcessor_ = nullptr;
    CPrivateResourceManager* resourceManager_ = nullptr;
    CPrivateCommandTransport* commandTransport_ = nullptr;
    CPrivateVertexFetchStream* vertexFetchStream_ = nullptr;
    CPublicClearProcessor* clearProcessor_ = nullptr;
    CPublicQueryProcessor* queryProcessor_ = nullptr;
    CPrivateConstantBufferStream* constantBufferStream_ = nullptr;
    CPublicComputeGroupProcessor* computeGroupProcessor_ = nullptr;
};

} // namespace Dovr3D
