/*
 * Keeps the buffers, surfaces, samplers and sampler states that a client makes, in tables whose
 * index is the client's name for an entry. A create call takes the first free entry and answers
 * its index in the request; later calls look the entry up again and fail if it is free or out of
 * range. An entry with memory also holds the client's lock on it. A custom scaler sampler owns an
 * entry of `avsStates_` besides its own, and both are released together.
 */
#include "media/decode/kernel_device/resources.h"

#include <algorithm>

#include "media/os/media_device.h"
#include "platform/results.h"

namespace Media {

namespace {

template <class Table>
auto* FindUsed(Table& table, uint32_t index) {
    return index < table.size() && table[index] ? &table[index] : nullptr;
}

// Answers the first of `count` free entries in a row, or null.
template <class Table>
auto* FindFree(Table& table, uint32_t& index, uint32_t count = 1) {
    // An entry is free while it converts to false. Without a long enough run the search answers an
    // empty range at the table's end, so `index` becomes the table's size. Nothing is reserved
    // here: the entry stays free until the caller fills it.
    const auto run = std::ranges::search_n(
        table, count, false, {}, [](const auto& entry) { return bool(entry); });
    index = run.begin() - table.begin();
    return run.empty() ? nullptr : &run.front();
}

template <class Table>
MediaOsSurface FindSurface(const Table& table, uint32_t index) {
    const auto* entry = FindUsed(table, index);
    return entry ? MediaOsSurface(entry->surface) : MediaOsSurface();
}

template <class Memory>
HRESULT Unlock(Memory* memory) {
    if (!memory)
        return E_FAIL;
    // Assigning an empty lock lets go of the old one. If there was none, the call succeeds as
    // well.
    memory->clientLock = {};
    return S_OK;
}

template <class Memory>
HRESULT Destroy(Memory* memory) {
    // The client's lock is on this surface, so it has to go before the memory does. Unlock also
    // refuses a null entry.
    if (Unlock(memory) < 0)
        return E_FAIL;
    memory->surface.Destroy();
    return S_OK;
}

template <class Memory>
HRESULT Lock(Memory* memory, EKernelLockMode mode, void*& address) {
    if (!memory || (mode != EKernelLockMode::Read && mode != EKernelLockMode::Write))
        return E_FAIL;
    CResourceLock lock(
        memory->surface, mode == EKernelLockMode::Read ? D3d::kLockReadOnly : D3d::kLockWriteOnly);
    if (!lock)
        return E_FAIL;
    address = lock.GetBytes().data();
    // The lock moves into the entry so that it outlasts this call, and the client can use the
    // address until it unlocks or destroys the memory.
    memory->clientLock = std::move(lock);
    return S_OK;
}

// Locks a buffer that a client reads or writes. The lock is empty when the buffer has no memory, or
// the request doesn't fit into it.
CResourceLock LockForCopy(
    const MediaOsSurface& buffer, const SBufferRequest& request, uint32_t flags) {
    if (!request.memory || request.size == 0 || request.size > buffer.width)
        return {};
    return {buffer, flags};
}

bool IsVolume(const SSurface3DRequest& request) {
    return request.width && request.height && request.depth > 1;
}

std::span<uint8_t> GetVoxels(const SSurface3DRequest& request, const MediaOsSurface& surface) {
    // The size is that of the surface's voxels without gaps, and the client's memory has to hold
    // as much. At 32 bits, 16 x 16 x 4 voxels take 4096 bytes. Starting with size_t keeps the
    // product from wrapping at 32 bits.
    return {static_cast<uint8_t*>(request.memory),
        size_t{surface.width} * surface.height * surface.depth *
            MediaOs_GetFormatBitsPerPixel(surface.format) / 8};
}

AvsState MakeAvsState(const SAvsSamplerRequest& request) {
    constexpr uint32_t kFirstChromaTap = 2;
    constexpr uint32_t kChromaTaps = 4;
    AvsState state;
    for (uint32_t index = 0; index < AvsState::kPhaseCount; ++index) {
        AvsState::SPhase& phase = state.phases[index];
        std::ranges::copy(request.horizontalLuma[index], phase.horizontalLuma);
        std::ranges::copy(request.verticalLuma[index], phase.verticalLuma);
        // Chroma takes the middle four of the eight taps, 2 to 5. The phase's other chroma taps
        // keep what AvsState starts with.
        std::copy_n(request.horizontalChroma[index] + kFirstChromaTap, kChromaTaps,
            phase.horizontalChroma + kFirstChromaTap);
        std::copy_n(request.verticalChroma[index] + kFirstChromaTap, kChromaTaps,
            phase.verticalChroma + kFirstChromaTap);
    }
    state.adaptiveValue = request.adaptiveValue;
    state.control = (request.adaptiveX & 1 ? state.kAdaptiveX : 0) |
                    (request.adaptiveY & 1 ? state.kAdaptiveY : 0);
    if (state.control == 0) {
        state.largestDerivativeOfFour = request.largestDerivativeOfFour;
        state.largestDerivativeOfEight = request.largestDerivativeOfEight;
        // Three bits of each area count: 5 and 3 are packed as 0x53.
        state.transitionAreas =
            (request.transitionAreaOfFour & 7) << 4 | (request.transitionAreaOfEight & 7);
    }
    return state;
}

} // namespace

HRESULT CKernelResources::CreateBuffer(SBufferRequest& request) {
    SMemory* entry = FindFree(buffers_, request.index);
    return entry && request.size ? entry->surface.CreateOver(device_, EMediaFormat::Buffer,
                                       request.size, 1, request.memory)
                                 : E_FAIL;
}

HRESULT CKernelResources::DestroyBuffer(SBufferRequest& request) {
    return Destroy(FindUsed(buffers_, request.index));
}

HRESULT CKernelResources::ReadBuffer(SBufferRequest& request) {
    const CResourceLock lock = LockForCopy(FindBuffer(request.index), request, D3d::kLockReadOnly);
    // memmove answers its destination. LockForCopy has refused a null one, so the result hangs on
    // the lock alone. The copy starts at the buffer's first byte.
    return lock && std::memmove(request.memory, lock.GetBytes().data(), request.size) ? S_OK
                                                                                      : E_FAIL;
}

HRESULT CKernelResources::WriteBuffer(SBufferRequest& request) {
    const CResourceLock lock = LockForCopy(FindBuffer(request.index), request, D3d::kLockWriteOnly);
    return lock && std::memmove(lock.GetBytes().data(), request.memory, request.size) ? S_OK
                                                                                      : E_FAIL;
}

HRESULT CKernelResources::LockBuffer(SBufferRequest& request) {
    return Lock(FindUsed(buffers_, request.index), request.mode, request.memory);
}

HRESULT CKernelResources::UnlockBuffer(SBufferRequest& request) {
    return Unlock(FindUsed(buffers_, request.index));
}

HRESULT CKernelResources::CreateUserSurface2D(SUserSurfaceRequest& request) {
    SMemory* entry = FindFree(userSurfaces_, request.index);
    if (!entry || request.width == 0 || request.height == 0)
        return E_FAIL;
    return entry->surface.CreateOver(device_, MediaOs_ConvertFourccToFormat(request.format),
        request.width, request.height, request.memory);
}

HRESULT CKernelResources::DestroyUserSurface2D(SUserSurfaceRequest& request) {
    return Destroy(FindUsed(userSurfaces_, request.index));
}

// Looks at no table, so a client can ask for the pitch and size before it has made a surface.
HRESULT CKernelResources::GetUserSurface2DInfo(SUserSurfaceRequest& request) {
    return GetSurfacePitchAndSize(MediaOs_ConvertFourccToFormat(request.format), request.width,
        request.height, request.pitch, request.size);
}

HRESULT CKernelResources::CreateSurface3D(SSurface3DRequest& request) {
    SMemory* entry = FindFree(surfaces3D_, request.index);
    if (!entry || !IsVolume(request))
        return E_FAIL;
    return entry->surface.CreateVolume(device_, MediaOs_ConvertFourccToFormat(request.format),
        request.width, request.height, request.depth);
}

HRESULT CKernelResources::DestroySurface3D(SSurface3DRequest& request) {
    return Destroy(FindUsed(surfaces3D_, request.index));
}

// The length of a copy comes from the surface, so the client must repeat the exact dimensions.
// With others, its memory could be too short or laid out differently.
const COwnedSurface* CKernelResources::MatchSurface3D(const SSurface3DRequest& request) const {
    const SMemory* entry = FindUsed(surfaces3D_, request.index);
    const bool matches = entry && request.memory && request.width == entry->surface.width &&
                         request.height == entry->surface.height &&
                         request.depth == entry->surface.depth;
    return matches ? &entry->surface : nullptr;
}

HRESULT CKernelResources::ReadSurface3D(SSurface3DRequest& request) {
    const COwnedSurface* surface = MatchSurface3D(request);
    return surface ? MediaOs_ReadResource(*surface, MediaOs_GetFormatBitsPerPixel(surface->format),
                         GetVoxels(request, *surface))
                   : E_FAIL;
}

HRESULT CKernelResources::WriteSurface3D(SSurface3DRequest& request) {
    const COwnedSurface* surface = MatchSurface3D(request);
    return surface ? MediaOs_WriteResource(*surface, MediaOs_GetFormatBitsPerPixel(surface->format),
                         GetVoxels(request, *surface))
                   : E_FAIL;
}

HRESULT CKernelResources::LockSurface3D(SSurface3DRequest& request) {
    if (!IsVolume(request) || !request.memory)
        return E_FAIL;
    // This can run before the index is checked, because an unknown one gives an empty surface.
    // Lock then refuses that index.
    request.pitch = FindSurface3D(request.index).pitch;
    return Lock(FindUsed(surfaces3D_, request.index), request.mode, request.memory);
}

HRESULT CKernelResources::UnlockSurface3D(SSurface3DRequest& request) {
    return Unlock(FindUsed(surfaces3D_, request.index));
}

HRESULT CKernelResources::CreateSampler(SSamplerRequest& request) {
    const auto [u, v, w] = request.addressing;
    // The client counts from 1, so 1 to 3 become 0 to 2. A 0 wraps to the largest number, and the
    // one test against 2 catches it together with values above 3.
    const std::array modes = {request.minFilter - 1, request.magFilter - 1, u - 1, v - 1, w - 1};
    auto* entry = FindFree(samplers_, request.index);
    if (!entry || std::ranges::max(modes) > 2)
        return E_FAIL;
    *entry = SPlainSampler{ESamplerFilter{modes[0]}, ESamplerFilter{modes[1]},
        ESamplerAddressing{modes[2]}, ESamplerAddressing{modes[3]}, ESamplerAddressing{modes[4]}};
    return S_OK;
}

HRESULT CKernelResources::DestroySampler(SSamplerRequest& request) {
    return ReleaseSampler(request.index);
}

// A custom scaler's state can take the room of several plain samplers, and its size depends on the
// hardware's generation. The table sets aside as many entries in a row.
uint32_t CKernelResources::GetSamplerSpan(const SamplerParameters& sampler) const {
    return std::holds_alternative<SCustomScalerSampler>(sampler)
               ? ScalerSamplerState::GetSize(device_.GetGeneration()) / CStateHeap::kSamplerBytes
               : 1;
}

HRESULT CKernelResources::CreateAvsSampler(SAvsSamplerRequest& request) {
    SCustomScalerSampler sampler = {bool(request.bypassesScaler & 1),
        bool(request.bypassesDetail & 1), request.noiseEstimate, request.strongEdgeThreshold,
        request.weakEdgeThreshold, request.strongEdgeWeight, request.regularWeight,
        request.nonEdgeWeight};
    const uint32_t span = GetSamplerSpan(sampler);
    auto* entry = FindFree(samplers_, request.index, span);
    auto* state = FindFree(avsStates_, sampler.scaler);
    // Both tables are searched before either is changed, so a failure leaves nothing half made.
    if (!entry || !state)
        return E_FAIL;
    // The sampler points into `avsStates_`, so this state has to stay until the sampler is
    // released.
    sampler.table = &state->emplace(MakeAvsState(request));
    // The first entry gets the sampler right afterwards. The others stay used but blank, so that
    // FindFree passes over them and FindSampler doesn't answer them.
    std::fill_n(entry, span, SamplerParameters());
    *entry = sampler;
    // Sampler 3 with table 2 is answered as 0x30002.
    request.index = request.index << 16 | sampler.scaler;
    return S_OK;
}

HRESULT CKernelResources::DestroyAvsSampler(SAvsSamplerRequest& request) {
    // get_if answers null for a null pointer as well as for another kind of sampler, so both cases
    // fail.
    return std::get_if<SCustomScalerSampler>(FindSampler(request.index))
               ? ReleaseSampler(request.index)
               : E_FAIL;
}

// DestroySampler comes here without a look at the kind, so it releases a custom scaler with its
// table too.
HRESULT CKernelResources::ReleaseSampler(uint32_t index) {
    const SamplerParameters* sampler = FindSampler(index);
    if (!sampler)
        return E_FAIL;
    if (const auto* scaler = std::get_if<SCustomScalerSampler>(sampler))
        avsStates_[scaler->scaler].reset();
    // This frees the blank entries along with the first. The span is worked out before the fill
    // begins, which clears the very sampler that it is read from.
    std::fill_n(&samplers_[index], GetSamplerSpan(*sampler), std::nullopt);
    return S_OK;
}

HRESULT CKernelResources::CreateSampler8x8State(SSampler8x8Request& request) {
    auto* entry = FindFree(sampler8x8States_, request.index);
    if (!entry)
        return E_FAIL;
    *entry = request.state;
    return S_OK;
}

HRESULT CKernelResources::DestroySampler8x8State(SSampler8x8Request& request) {
    auto* entry = FindUsed(sampler8x8States_, request.index);
    if (!entry)
        return E_FAIL;
    entry->reset();
    return S_OK;
}

MediaOsSurface CKernelResources::FindBuffer(uint32_t index) const {
    return FindSurface(buffers_, index);
}

MediaOsSurface CKernelResources::FindUserSurface2D(uint32_t index) const {
    return FindSurface(userSurfaces_, index);
}

MediaOsSurface CKernelResources::FindSurface3D(uint32_t index) const {
    return FindSurface(surfaces3D_, index);
}

const SamplerParameters* CKernelResources::FindSampler(uint32_t index) const {
    const auto* entry = FindUsed(samplers_, index);
    // A blank entry behind a custom scaler holds std::monostate. It is in use, but its index names
    // no sampler, so the answer is null.
    return entry && !std::holds_alternative<std::monostate>(**entry) ? &**entry : nullptr;
}

const Sampler8x8State* CKernelResources::FindSampler8x8State(uint32_t index) const {
    const auto* entry = FindUsed(sampler8x8States_, index);
    // The pointer leads into the table and holds until the state is destroyed.
    return entry ? &**entry : nullptr;
}

} // namespace Media
