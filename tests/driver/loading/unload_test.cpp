// What the library leaves in a process that loads it, uses it and unloads it. Windows alone tells
// that of a process, and no other test of this program may keep the library loaded.
#include <thread>

#include "media/decode/mpeg2_pictures.h"
#include "platform/process.h"
#include "simulator/system/windows/system_functions.h"
#include "support/shader_text/assemble.h"

extern "C" {
// The system's own; FreeLibrary is the machine's here.
NTSTATUS LdrUnloadDll(HMODULE library) noexcept;

// One of all processes; the next one begins `size` bytes further on, and the last has 0 there.
struct SYSTEM_PROCESS_INFORMATION {
    ULONG size;
    ULONG threads;
    BYTE more[72];
    uintptr_t process;
};
static_assert(offsetof(SYSTEM_PROCESS_INFORMATION, process) == 80);
inline constexpr int SystemProcessInformation = 5;
NTSTATUS NtQuerySystemInformation(int kind, void* buffer, ULONG size, ULONG* needed) noexcept;
BOOL GetHandleInformation(HANDLE handle, DWORD* flags) noexcept;
}

namespace {

struct SHoldings {
    uint32_t handles = 0;
    uint32_t threads = 0;
    size_t heapBytes = 0;

    bool IsWithin(const SHoldings& most) const {
        return handles <= most.handles && threads <= most.threads && heapBytes <= most.heapBytes;
    }
};

uint32_t CountThreads() {
    std::vector<BYTE> processes(1 << 20);
    ULONG needed;
    EXPECT_EQ(NtQuerySystemInformation(
                  SystemProcessInformation, processes.data(), processes.size(), &needed),
        0);
    for (size_t at = 0;;) {
        const auto& each = reinterpret_cast<const SYSTEM_PROCESS_INFORMATION&>(processes[at]);
        if (each.process == GetCurrentProcessId() || !each.size)
            return each.threads;
        at += each.size;
    }
}

SHoldings CountHoldings() {
    SHoldings holdings{.threads = CountThreads()};
    // The system's own count is that of its room for them in Wine.
    constexpr uintptr_t kStep = 4, kEnd = 0x2000;
    for (uintptr_t handle = kStep; handle < kEnd; handle += kStep) {
        DWORD flags;
        holdings.handles += GetHandleInformation(reinterpret_cast<HANDLE>(handle), &flags) != 0;
    }
    HANDLE heaps[64];
    const DWORD count = GetProcessHeaps(std::size(heaps), heaps);
    for (const HANDLE heap : std::span(heaps, std::min<size_t>(count, std::size(heaps)))) {
        HeapLock(heap);
        for (PROCESS_HEAP_ENTRY entry{}; HeapWalk(heap, &entry);)
            if (entry.wFlags & PROCESS_HEAP_ENTRY_BUSY)
                holdings.heapBytes += entry.cbData;
        HeapUnlock(heap);
    }
    return holdings;
}

class Library : public Mpeg2Test {
protected:
    void Load() {
        library_ = sim::LoadHostLibrary("tesk64.dll");
        ASSERT_TRUE(library_);
        adapter.emplace(kernel, sim::SRuntimeVersion{},
            reinterpret_cast<sim::OpenAdapterFunction>(
                sim::FindHostFunction(library_, "OpenAdapter")));
        device.emplace(*adapter);
    }
    void Unload() {
        device.reset();
        adapter.reset();
        EXPECT_EQ(LdrUnloadDll(library_), 0);
        EXPECT_FALSE(GetModuleHandleW(u"tesk64.dll"));
    }

    void Draw() {
        sim::SResource* target = device->CreateRenderTarget(8, 8);
        device->SetRenderTarget(0, target);
        device->SetPixelShader(
            device->CreatePixelShader(shader_text::Assemble("ps_2_0\n mov oC0, c0")));
        device->SetPixelShaderConstantF(0, {{0, 1, 0, 1}});
        device->SetVertexFormat({{D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITIONT}});
        device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1,
            std::array<sim::Float4, 3>{{{0, 0, 0, 1}, {16, 0, 0, 1}, {0, 16, 0, 1}}});
        EXPECT_EQ(device->ReadPixels(target).At(2, 2), 0xFF00FF00);
    }
    void DecodePicture() {
        OpenDecoder();
        EXPECT_EQ(Decode(surfaces[0], Bitstream(Picture(0))), S_OK);
        DestroyDecodeDevice(decoder);
    }

private:
    HMODULE library_ = nullptr;
};
INSTANTIATE_TEST_SUITE_P(, Library, testing::Values(sim::kGeneration7), NameOfGeneration);

TEST_P(Library, LeavesNothingBehindWhenItIsUnloaded) {
    kernel.keepsSubmissions = false;
    const auto use = [&](uint32_t times) {
        while (times-- && !HasFailure()) {
            Load();
            Draw();
            DecodePicture();
            Unload();
            EXPECT_EQ(sim::CountOpenHandles(), 0u);
            EXPECT_EQ(sim::CountLostBlocks(), 0u);
        }
    };
    // What others in the process keep from the first times, they need no more later.
    use(2);
    const SHoldings before = CountHoldings();
    constexpr uint32_t kTimes = 10;
    use(kTimes);

    // They may still take a little now and then, but what the library loses, it loses each time. Of
    // memory that is what the system and the C runtime allocate for it: its own is counted above.
    constexpr size_t kLeastBytes = 128;
    const SHoldings most = {before.handles + kTimes / 2, before.threads + kTimes / 2,
        before.heapBytes + kTimes * kLeastBytes};
    // The threads of a pool end some time after it has been closed.
    SHoldings after = CountHoldings();
    for (int tries = 0; tries < 100 && !after.IsWithin(most); ++tries) {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        after = CountHoldings();
    }
    EXPECT_LE(after.handles, most.handles);
    EXPECT_LE(after.threads, most.threads);
    EXPECT_LE(after.heapBytes, most.heapBytes);
}

} // namespace
