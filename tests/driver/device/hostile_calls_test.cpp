// Calls that no runtime should let through, in any order: numbers out of range, and resources in
// roles that they were not made for. Nothing crashes, the GPU reads and writes only what it may,
// and an orderly draw afterwards is right.
#include <random>

#include "support/driver/driver_test.h"
#include "support/seeds.h"

namespace {

using Flags = D3DDDI_RESOURCEFLAGS;
using Funcs = D3DDDI_DEVICEFUNCS;

// All choices come from one seeded generator, so a seed repeats its run. Most numbers and handles
// are the usual ones, since calls that are wrong throughout would be refused early and never reach
// the deeper code.
class HostileCalls : public DeviceTest {
protected:
    UINT Below(UINT end) { return random() % end; }
    UINT Number() {
        // These lie at the edges of 8, 16 and 32 bits and of common limits. For instance,
        // 0xFFFFFFE0 plus 32, the usual stride, wraps to 0.
        constexpr UINT kOdd[] = {0, 0, 1, 2, 3, 4, 15, 16, 32, 127, 128, 129, 2048, 0xFFFF, 0x10000,
            0x7FFFFFFF, 0x80000000, 0xFFFFFFE0, ~0u};
        return kOdd[Below(std::size(kOdd))];
    }
    // Keeps the usual number two times in three.
    UINT Mostly(UINT usual) { return Below(3) ? usual : Number(); }
    HANDLE Resource() {
        // One index more than there are resources stands for null, which is thus as likely as each
        // resource.
        const UINT index = Below(resources.size() + 1);
        return index < resources.size() ? resources[index]->handle : nullptr;
    }
    HANDLE Mostly(sim::SResource* usual) { return Below(3) ? usual->handle : Resource(); }

    void MakeResources() {
        const SVertex corners[] = {{-1, -1, 0.5f, 1, ~0u, 0, 0, 0}, {20, -1, 0.5f, 1, ~0u, 0, 1, 0},
            {-1, 20, 0.5f, 1, ~0u, 0, 0, 1}, {20, 20, 0.5f, 1, ~0u, 0, 1, 1}};
        // The old pointers belong to the device before the reopening. The order of the first four
        // matters to CallSomething: vertex buffers at 0 and 2, index buffers at 1 and 3, in video
        // memory and then in system memory.
        resources.clear();
        for (const D3DDDI_POOL pool : {D3DDDIPOOL_VIDEOMEMORY, D3DDDIPOOL_SYSTEMMEM}) {
            resources.push_back(device->CreateVertexBuffer(corners, 0, pool));
            resources.push_back(
                device->CreateIndexBuffer(std::array<WORD, 6>{0, 1, 2, 3, 1, 0xFFFF}, 0, pool));
        }
        for (const sim::SResourceDescription& description :
            {sim::SResourceDescription{.width = 4,
            .height = 4,
            .levels = 3,
            .flags = Flags::Texture | Flags::RenderTarget},
                {.width = 4, .height = 4, .flags = Flags::Texture, .pool = D3DDDIPOOL_SYSTEMMEM},
                {.width = 4, .height = 4, .flags = Flags::CubeMap | Flags::RenderTarget},
                {.width = 2, .height = 2, .depth = 2, .flags = Flags::Volume},
                {.format = FourCc("DXT1"), .width = 8, .height = 8, .flags = Flags::Texture},
                {.format = FourCc("NULL"), .width = 64, .height = 64, .flags = Flags::RenderTarget},
                {.format = FourCc("AI44"), .width = 4, .height = 4},
                {.format = FourCc("NV12"), .width = 16, .height = 16},
                {.format = D3DDDIFMT_P8, .width = 4, .height = 4},
                {.format = FourCc("INTZ"),
                .width = 4,
                .height = 4,
                .flags = Flags::Texture | Flags::ZBuffer}})
            resources.push_back(device->CreateResource(description));
        resources.push_back(device->CreateRenderTarget(8, 8, D3DDDIFMT_R5G6B5, 4));
        resources.push_back(device->CreateDepthStencil(8, 8, D3DDDIFMT_D16, 4));
        resources.push_back(device->CreateRenderTarget(200, 70));
        // With the fixture's own surfaces in the list, a call can bind as a texture what is being
        // drawn to.
        resources.push_back(target);
        resources.push_back(depthStencil);
    }

    // The argument's type is taken from the entry alone, so callers can write it in braces, and
    // the further arguments convert to what the entry wants. The result is dropped because a
    // refusal is as good an answer as success.
    template <class Argument, class... More>
    void Call(DdiFunction<const Argument*, More...> Funcs::*entry, const Argument& argument,
        std::type_identity_t<More>... more) {
        device->Call(entry, &argument, more...);
    }

    void Declare() {
        std::vector<D3DDDIVERTEXELEMENT> elements = {
            {0, 0, D3DDECLTYPE_FLOAT4, 0, D3DDECLUSAGE_POSITIONT, 0}};
        for (UINT count = Below(5); count--;) {
            // Types 0 to 17 include the one that means unused. The casts cut odd numbers to the
            // field's width, so 0x10000 becomes offset 0.
            elements.push_back({WORD(Mostly(Below(2))), WORD(Mostly(16)), BYTE(Mostly(Below(18))),
                0, BYTE(Mostly(Below(2) ? D3DDECLUSAGE_COLOR : D3DDECLUSAGE_TEXCOORD)),
                BYTE(Mostly(0u))});
        }
        device->SetVertexDeclaration(device->CreateVertexDeclaration(elements));
    }

    // The counts stay small where the GPU would be right to draw them all.
    void Draw() {
        const auto type = D3DPRIMITIVETYPE(Mostly(1 + Below(6)));
        const UINT edges = Number();
        const WORD indices[] = {0, 1, 2, WORD(Mostly(3)), 2, 1, 0, 0, 0, 0, 0, 0};
        switch (Below(4)) {
        case 0: {
            const UINT* const sentEdges = Below(2) ? &edges : nullptr;
            return Call(&Funcs::pfnDrawPrimitive, {type, Mostly(0u), Below(4)}, sentEdges);
        }
        case 1:
            return Call(&Funcs::pfnDrawPrimitive2, {type, Mostly(0u), Below(4)});
        case 2:
            return Call(&Funcs::pfnDrawIndexedPrimitive,
                {type, INT(Mostly(0u)), Mostly(0u), Mostly(4), Mostly(0u), Mostly(2)});
        default:
            // These indices are read from the array above, so start and count stay small. Two
            // triangles take six indices, and a start of at most 3 ends them at 9 of the 12.
            return Call(&Funcs::pfnDrawIndexedPrimitive2,
                {type, INT(Mostly(0u)), Mostly(0u), Mostly(4), Below(4), Below(3)}, 2, indices,
                nullptr);
        }
    }

    void CallSomething() {
        const RECT area = {LONG(Mostly(0u)), LONG(Mostly(0u)), LONG(Mostly(9)), LONG(Mostly(9))};
        // Numbers 13 to 19 go to the default, so seven calls in twenty draw.
        switch (Below(20)) {
        case 0:
        case 1:
            return Call(&Funcs::pfnSetStreamSource,
                {Mostly(Below(2)), Mostly(resources[Below(2) * 2]), Mostly(0u), Mostly(32)});
        case 2:
            return Call(&Funcs::pfnSetIndices, {Mostly(resources[Below(2) * 2 + 1]), Mostly(2)});
        case 3: {
            // The two top bits mark indexed and instance data, so a stream gets either, both or
            // neither, with a divisor from 0 to 3.
            const UINT frequency = Below(4) << 30 | Below(4);
            return device->SetStreamSourceFreq(Below(2), frequency);
        }
        case 4:
            return Declare();
        case 5:
        case 6:
            return void(device->Call(&Funcs::pfnSetTexture, 0, Resource()));
        case 7:
            return Call(&Funcs::pfnSetRenderTarget, {Mostly(0u), Resource(), Mostly(0u)});
        case 8:
            return Call(&Funcs::pfnSetDepthStencil, {Resource()});
        case 9:
            return Call(&Funcs::pfnSetViewport, {Mostly(0u), Mostly(0u), Mostly(200), Mostly(70)});
        case 10: {
            // The order of a call's arguments is not fixed, so the count is drawn beforehand to
            // keep its place in the seed's sequence.
            const UINT areaCount = Below(2);
            return Call(&Funcs::pfnClear, {Below(16), Number(), 1, Number()}, areaCount, &area);
        }
        case 11:
            return device->SetRenderState(D3DRS_POINTSIZE, 0x7FA05000);
        case 12:
            return device->SetTextureStageState(0, D3DTSS_TEXTURECOLORKEYVAL, Number());
        default:
            return Draw();
        }
    }

    // Puts back what the odd calls may have left bound and would spoil the last quad, such as
    // other targets, a texture or an instance divisor. The clear comes last because it acts on the
    // surfaces bound by then, and it removes depth that could hide the quad.
    void Recover() {
        for (UINT slot = 1; slot < 4; ++slot)
            device->SetRenderTarget(slot, nullptr);
        device->SetRenderTarget(0, target);
        device->SetDepthStencil(depthStencil);
        device->SetTexture(0, nullptr);
        device->SetStreamSourceFreq(0, 1);
        device->Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0);
    }

    std::mt19937 random;
    std::vector<sim::SResource*> resources;
};
ON_EACH_GENERATION(HostileCalls);

TEST_P(HostileCalls, DoNoHarm) {
    for (const uint32_t seed : GetSeeds(4)) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        // The same seed gives another sequence on another generation.
        random.seed(seed * 16 + GetParam());
        // Resources belong to a device, so they are made anew after each reopening.
        Reopen();
        MakeResources();
        SetVertexFormat();
        device->SetStreamSource(0, resources[0], 0, sizeof(SVertex));
        // The seed's two low bits choose colour keying and wireframe, so four seeds in a row go
        // through all the combinations.
        device->SetRenderState(D3DRS_COLORKEYENABLE, seed & 1);
        device->SetRenderState(D3DRS_FILLMODE, seed & 2 ? D3DFILL_WIREFRAME : D3DFILL_SOLID);
        for (int call = 0; call < 300; ++call) {
            CallSomething();
            // Batches thus hold up to five calls, and the state has to carry over from one to the
            // next.
            if (call % 5 == 0)
                device->Flush();
        }
        Recover();
        device->SetRenderState(D3DRS_FILLMODE, D3DFILL_SOLID);
        DrawQuad(0xFF204060);
        EXPECT_THAT(Pixel(5, 5), IsColour(0xFF204060));
    }
}

} // namespace
