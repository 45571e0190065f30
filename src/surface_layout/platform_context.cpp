#include "surface_layout/platform_context.h"

#include "services/slim_lock.h"
#include "surface_layout/mip_layout.h"

namespace {

constexpr SarqGlobalContext MakePlatformWithoutFormats() {
    SarqGlobalContext context{};
    context.fill2D = SarqTexFill2D;
    context.fillCube = SarqVorn4TexFillCube;
    return context;
}

constinit SarqGlobalContext globalContext = MakePlatformWithoutFormats();
// Held while the platform is set up. Whoever has opened an adapter reads the platform without it.
constinit CSlimLock setUpMutex;

SarqTexFill Choose2DFill(uint32_t generation) {
    if (generation >= Dovr3D::kGeneration7)
        return SarqVorn7TexFill2D;
    return generation == Dovr3D::kGeneration6 ? SarqVorn6TexFill2D : SarqTexFill2D;
}

} // namespace

uint32_t SarqCreateGlobalContext(const Dovr3D::SPlatformDescriptor& platform,
    const SarqFirstFlagTable& firstFlags, const SarqSecondFlagTable& secondFlags,
    uint32_t clientKind) {
    const std::lock_guard lock(setUpMutex);
    if (globalContext.largestLod && globalContext.clientKind == clientKind &&
        globalContext.platform == platform && globalContext.firstFlags == firstFlags &&
        globalContext.secondFlags == secondFlags)
        return 0;

    globalContext.clientKind = clientKind;
    globalContext.platform = platform;
    globalContext.firstFlags = firstFlags;
    globalContext.secondFlags = secondFlags;
    SarqPlatformInit(globalContext);
    globalContext.fill2D = Choose2DFill(globalContext.Generation());
    globalContext.fillCube = globalContext.Generation() >= Dovr3D::kGeneration5_75
                                 ? SarqVorn5_75_TexFillCube
                                 : SarqVorn4TexFillCube;
    return 0;
}

const SarqGlobalContext& SarqGetGlobalContext() {
    return globalContext;
}

uint32_t SarqGetFormatBitsPerPixel(uint32_t format) {
    return format < SarqFormat::kCount ? globalContext.formats[format].bitsPerPixel : 0;
}
