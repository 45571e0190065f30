#include "media/devices/sub_devices/kernel_execution.h"

#include "media/decode/kernel_device/device.h"
#include "media/os/guids.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

// A request's block may end behind the last field that its function uses. The block is only
// answered on success.
template <class Owner, class Request>
HRESULT Serve(Owner& owner, HRESULT (Owner::*function)(Request&), std::span<uint8_t> block,
    size_t size = sizeof(Request)) {
    if (block.size() < size)
        return E_FAIL;
    Request request{};
    std::memcpy(&request, block.data(), size);
    const HRESULT result = (owner.*function)(request);
    if (result >= 0)
        std::memcpy(block.data(), &request, size);
    return result;
}

template <class Request>
constexpr size_t kUpToIndex = offsetof(Request, index) + sizeof(Request::index);

class CKernelExecution final : public IDecodeDevice {
public:
    CKernelExecution(CMediaDevice& device, std::unique_ptr<MediaKernelDevice> kernels)
        : device_(device), kernels_(std::move(kernels)) {}

    HRESULT SetRenderTarget(const D3DDDIARG_SETDECODERENDERTARGET&) override { return E_FAIL; }
    HRESULT BeginFrame(D3DDDIARG_DECODEBEGINFRAME&) override { return E_FAIL; }
    HRESULT EndFrame(D3DDDIARG_DECODEENDFRAME&) override { return E_FAIL; }
    HRESULT Execute(const D3DDDIARG_DECODEEXECUTE&) override { return E_FAIL; }

    HRESULT ExtensionExecute(const D3DDDIARG_DECODEEXTENSIONEXECUTE& arguments) override {
        if (!arguments.pPrivateInput)
            return E_INVALIDARG;
        const EKernelFunction function{arguments.Function};
        return function == EKernelFunction::GetCaps
                   ? GetCaps(arguments.pPrivateOutput)
                   : Call(function, GetBytes(arguments.pPrivateInput));
    }

private:
    HRESULT GetCaps(DXVADDI_PRIVATEDATA* block) const {
        SKernelQuery query;
        if (!ReadRecord(GetBytes(block), query))
            return E_INVALIDARG;
        block->DataSize = sizeof query;
        return Answer(query.query, GetBytes(block).subspan(offsetof(SKernelQuery, answer)))
                   ? S_OK
                   : E_FAIL;
    }

    bool Answer(EKernelQuery query, std::span<uint8_t> answer) const {
        constexpr uint32_t kInterfaceVersion = 202;
        switch (query) {
        case EKernelQuery::InterfaceVersion:
            return WriteRecord(answer, kInterfaceVersion);
        case EKernelQuery::Surface2DTable:
            return WriteRecord(answer, kernels_->GetResources().GetSurface2DTable());
        case EKernelQuery::Caps:
            return WriteRecord(answer, kernels_->GetCaps());
        case EKernelQuery::DeviceVersion:
            return WriteRecord(answer, MediaKernelDevice::kVersion);
        case EKernelQuery::Generation:
            return WriteRecord(answer, device_.GetGeneration());
        case EKernelQuery::Configuration:
            if (device_.IsSet(EAdapterFlag::HalfConfiguration))
                return WriteRecord(answer, uint32_t{1});
            return !device_.IsSet(EAdapterFlag::FullConfiguration) ||
                   WriteRecord(answer, uint32_t{2});
        case EKernelQuery::FirstAdapterWord:
        case EKernelQuery::SecondAdapterWord:
            // Two words of the adapter's information. Only the client knows what they mean.
            return std::memcpy(answer.data(),
                device_.GetAdapterInfo().reserved216 +
                    (query == EKernelQuery::FirstAdapterWord ? 0 : 4),
                4);
        default:
            return false;
        }
    }

    HRESULT Call(EKernelFunction function, std::span<uint8_t> block) {
        using enum EKernelFunction;
        using Resources = CKernelResources;
        Resources& resources = kernels_->GetResources();
        CTaskQueue& tasks = kernels_->GetTasks();
        switch (function) {
        case CreateSurface3D:
            return Serve(resources, &Resources::CreateSurface3D, block);
        case DestroySurface3D:
            return Serve(
                resources, &Resources::DestroySurface3D, block, kUpToIndex<SSurface3DRequest>);
        case ReadSurface3D:
            return Serve(resources, &Resources::ReadSurface3D, block);
        case WriteSurface3D:
            return Serve(resources, &Resources::WriteSurface3D, block);
        case LockSurface3D:
            return Serve(resources, &Resources::LockSurface3D, block);
        case UnlockSurface3D:
            return Serve(resources, &Resources::UnlockSurface3D, block);
        case CreateBuffer:
            return Serve(resources, &Resources::CreateBuffer, block);
        case DestroyBuffer:
            return Serve(resources, &Resources::DestroyBuffer, block, kUpToIndex<SBufferRequest>);
        case ReadBuffer:
            return Serve(resources, &Resources::ReadBuffer, block);
        case WriteBuffer:
            return Serve(resources, &Resources::WriteBuffer, block);
        case LockBuffer:
            return Serve(resources, &Resources::LockBuffer, block);
        case UnlockBuffer:
            return Serve(resources, &Resources::UnlockBuffer, block);
        case CreateSampler:
            return Serve(resources, &Resources::CreateSampler, block);
        case DestroySampler:
            return Serve(resources, &Resources::DestroySampler, block);
        case CreateAvsSampler:
            return Serve(resources, &Resources::CreateAvsSampler, block);
        case DestroyAvsSampler:
            return Serve(resources, &Resources::DestroyAvsSampler, block);
        case CreateSampler8x8State:
            return Serve(resources, &Resources::CreateSampler8x8State, block);
        case DestroySampler8x8State:
            return Serve(resources, &Resources::DestroySampler8x8State, block);
        case CreateUserSurface2D:
            return Serve(resources, &Resources::CreateUserSurface2D, block);
        case DestroyUserSurface2D:
            return Serve(resources, &Resources::DestroyUserSurface2D, block,
                kUpToIndex<SUserSurfaceRequest>);
        case GetUserSurface2DInfo:
            return Serve(resources, &Resources::GetUserSurface2DInfo, block,
                offsetof(SUserSurfaceRequest, index));
        case EnqueueTask:
            return Serve(tasks, &CTaskQueue::EnqueueTask, block);
        case QueryTaskStatus:
            return Serve(tasks, &CTaskQueue::QueryTaskStatus, block);
        case EnqueueGroupTask:
            return Serve(tasks, &CTaskQueue::EnqueueGroupTask, block);
        default:
            return E_INVALIDARG;
        }
    }

    CMediaDevice& device_;
    const std::unique_ptr<MediaKernelDevice> kernels_;
};

HRESULT AsCount(HRESULT result, DXVADDI_PRIVATEDATA& block) {
    if (result == S_OK)
        block.DataSize = 1;
    return result;
}

} // namespace

const GUID& CKernelExecutionTable::GetGuid() const {
    return kKernelExecutionGuid;
}

bool CKernelExecutionTable::IsSupported(CMediaDevice& device) const {
    return device.IsSet(EAdapterFlag::KernelExecution);
}

HRESULT CKernelExecutionTable::GetInputFormats(
    CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const {
    return AsCount(CSingleFormatTable::GetInputFormats(device, block), block);
}

HRESULT CKernelExecutionTable::GetOutputFormats(
    CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const {
    return AsCount(CSingleFormatTable::GetOutputFormats(device, block), block);
}

HRESULT CKernelExecutionTable::Create(CMediaDevice& device, DXVADDI_PRIVATEDATA& parameters,
    std::unique_ptr<IDecodeDevice>& created) const {
    SKernelDeviceParams params;
    if (!ReadRecord(GetBytes(&parameters), params))
        return E_INVALIDARG;
    std::unique_ptr<MediaKernelDevice> kernels;
    if (const HRESULT result =
            IsSupported(device) ? MediaKernelDevice::Create(device, params, kernels) : E_FAIL;
        result < 0)
        return result;
    created.reset(new CKernelExecution(device, std::move(kernels)));
    return created ? S_OK : E_OUTOFMEMORY;
}

} // namespace Media
