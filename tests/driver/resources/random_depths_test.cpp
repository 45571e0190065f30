// The GPU keeps part of a depth buffer beside its memory. Whoever writes one, every reader sees it.
#include "driver/resources/random_test.h"

namespace {

// Writes and reads two depth buffers in many ways and compares them with a model that holds one of
// three depth steps and a stencil value for each pixel. Write, Copy and WriteByProcessor change
// the device first and the model only once the outcome is known; where a refusal leaves the
// contents open, Overwrite fills the whole buffer to make both sides agree again. LoseWork drops
// commands and takes the model back to what survives. Check reads through memory, a texture or the
// depth test, so that each kind of reader meets each kind of writer.
class RandomDepths : public RandomResourceTest {
protected:
    static constexpr UINT kSteps = 3;
    static constexpr uint32_t kUnknown = ~0u; // nothing says what becomes of this stencil
    // Gives 0.25, 0.5 and 0.75, far enough apart that rounding in any of the formats can't mix
    // them up.
    static float DepthOf(UINT step) { return 0.25f + 0.25f * step; }

    struct SModel {
        sim::SResource* resource = nullptr;
        sim::SResource* target = nullptr; // with as many samples
        // Holds the number of the step and not the depth, row by row with kSide in each.
        std::vector<uint32_t> steps = std::vector<uint32_t>(kSide * kSide);
        std::vector<uint32_t> stencil = std::vector<uint32_t>(kSide * kSide);
    };

    // The same depths as DepthOf in the buffer's own bits: step 1 is 0x8000 of 16 bits or 0x800000
    // of 24, about one half in both.
    UINT ValueOf(UINT step) const { return (step + 1) << (isNarrow ? 14 : 22); }
    static void Paint(std::vector<uint32_t>& values, const RECT& area, UINT value) {
        for (LONG y = area.top; y < area.bottom; ++y)
            std::fill_n(&values[y * kSide + area.left], area.right - area.left, value);
    }

    static bool HasSamples(const SModel& model) { return model.resource->description.samples; }
    // A clear needs no target that goes with it.
    void BindForDraws(const SModel& model) {
        // The inherited target follows what is bound, and has as many samples as the depth buffer
        // it goes with.
        device->SetRenderTarget(0, target = model.target);
        device->SetDepthStencil(model.resource);
    }

    // The ways are 0 for a clear, 1 for a draw, 2 for a fill, 3 for a conversion from floats and 4
    // for one from stencil bytes. Only the last leaves the depth alone.
    void Write(SModel& model, RECT area, UINT way) {
        const UINT step = Pick(kSteps), stencil = Pick(kSteps);
        bool writesStencil = hasStencil && Pick(2);
        Note("write", &model - models.data(), way, area, step, writesStencil, stencil);
        bool isWritten = true;
        if (way == 0) {
            Try([&] { device->SetDepthStencil(model.resource); });
            isWritten = Try([&] {
                device->Clear(D3DCLEAR_ZBUFFER | (writesStencil ? D3DCLEAR_STENCIL : 0), 0,
                    DepthOf(step), stencil, {area});
            });
        } else if (way == 1) {
            Try([&] { BindForDraws(model); });
            device->SetRenderState(D3DRS_ZWRITEENABLE, TRUE);
            device->SetRenderState(D3DRS_ZFUNC, D3DCMP_ALWAYS);
            // Nothing fails it, but the hardware must expect that.
            device->SetRenderState(D3DRS_ALPHATESTENABLE, Pick(2));
            device->SetRenderState(D3DRS_STENCILENABLE, writesStencil);
            device->SetRenderState(D3DRS_STENCILPASS, D3DSTENCILOP_REPLACE);
            device->SetRenderState(D3DRS_STENCILREF, stencil);
            // Draws answer nobody: after a refusal they may be left out.
            isWritten = Try([&] { DrawQuad(0, DepthOf(step), area); }) && !hasMetRefusal;
            // Turned off again, since the quads of Sample and Check would otherwise write stencil
            // as well.
            device->SetRenderState(D3DRS_STENCILENABLE, FALSE);
        } else if (way == 2) {
            // A fill sets all bits of a pixel, so stencil can't be left out. Step 1 with stencil 2
            // gives 0x02800000.
            writesStencil = hasStencil;
            const UINT value = ValueOf(step) | (hasStencil ? stencil << 24 : 0);
            const D3DDDIARG_DEPTHFILL fill = {model.resource->handle, 0, area, value};
            isWritten = Try([&] { return device->Call(&Funcs::pfnDepthFill, &fill); });
        } else if (way == 3) {
            writesStencil = false;
            device->Write(floats, std::vector(kSide * kSide, DepthOf(step)));
            isWritten = TryToConvert(floats, area, model.resource);
            // The format can't be converted to and nothing was refused, so the buffer is unchanged
            // and so is the model.
            if (!isWritten && !hasMetRefusal)
                return;
        } else {
            device->Write(bytes, std::vector(kSide * kSide, uint8_t(stencil)));
            // Sets the stencil alone and leaves the steps as they are. A format that can't do it
            // changes nothing, but after a refusal the contents are open.
            if (TryToConvert(bytes, area, model.resource))
                Paint(model.stencil, area, stencil);
            else if (hasMetRefusal)
                Overwrite(model);
            return;
        }
        if (!isWritten)
            return Overwrite(model);
        Paint(model.steps, area, step);
        // What a fill does to the stencil of a buffer with samples isn't predicted, so
        // CheckStencil will skip these pixels.
        if (writesStencil)
            Paint(model.stencil, area, HasSamples(model) && way == 2 ? kUnknown : stencil);
    }

    // Not every format can.
    bool TryToConvert(sim::SResource* source, const RECT& area, sim::SResource* destination) {
        HRESULT result = S_OK;
        const bool isTried = Try([&] {
            // E_NOTIMPL is an answer and not a failure, so Try is told S_OK while result keeps the
            // truth. The caller gets false in both cases and looks at hasMetRefusal to tell them
            // apart.
            result = Blt(source, area, destination, area);
            return result == E_NOTIMPL ? S_OK : result;
        });
        return isTried && result == S_OK;
    }
    // After a failure. Nothing is refused meanwhile.
    void Overwrite(SModel& model) {
        // With refusals off, the fill below isn't made to fail, which would bring Write back here.
        // The old setting returns afterwards, so the rest of the seed meets refusals as before.
        const bool metRefusals = std::exchange(meetsRefusals, false);
        Write(model, Whole(model.resource), 2);
        meetsRefusals = metRefusals;
    }

    void Copy(const SModel& source, SModel& destination) {
        const RECT whole = Whole(source.resource), area = Pick(2) ? whole : PickArea(kSide, kSide);
        // With samples on either side, the stencil is only expected to come along when everything
        // is copied. A smaller part still takes the depth but leaves its stencil unknown.
        const bool copiesStencil =
            (!HasSamples(source) && !HasSamples(destination)) || area == whole;
        Note("copy", &source - models.data(), &destination - models.data(), area);
        // The source is only read, so after a refusal just the destination has to be filled anew.
        if (!Try([&] { return Blt(source.resource, area, destination.resource, area); }))
            return Overwrite(destination);
        for (LONG y = area.top; y < area.bottom; ++y) {
            for (LONG x = area.left; x < area.right; ++x) {
                destination.steps[y * kSide + x] = source.steps[y * kSide + x];
                destination.stencil[y * kSide + x] =
                    copiesStencil ? source.stencil[y * kSide + x] : kUnknown;
            }
        }
    }

    // The depth buffer may stay bound meanwhile, as long as nobody writes it.
    void Sample(const SModel& model) {
        // The buffer may be bound for depth and as a texture at once, which works only while draws
        // don't write it.
        device->SetRenderState(D3DRS_ZWRITEENABLE, FALSE);
        device->SetRenderState(D3DRS_ZFUNC, D3DCMP_ALWAYS);
        device->SetTexture(0, model.resource);
        // Turns depth into the number of its step: 0.5 gives (4 * 0.5 - 1) / 255, a blue of 1 with
        // all else zero, so the pixel equals the model's entry.
        device->SetPixelShader(stepOfDepth);
        DrawQuad();
        device->SetPixelShader(nullptr);
    }

    void WriteByProcessor(SModel& model) {
        const UINT step = Pick(kSteps), stencil = Pick(kSteps);
        const UINT value = ValueOf(step) | (hasStencil ? stencil << 24 : 0);
        Note("write by processor", &model - models.data(), step, stencil);
        sim::SLocked locked;
        // A refused lock has written nothing, so the model stays as it is.
        if (!Try([&] { locked = device->Lock(model.resource); }))
            return;
        for (UINT y = 0; y < kSide; ++y) {
            BYTE* row = locked.bytes + y * locked.pitch;
            // Narrow formats have no stencil, and their largest value, 0xC000, fits in 16 bits.
            if (isNarrow)
                std::fill_n(reinterpret_cast<uint16_t*>(row), kSide, value);
            else
                std::fill_n(reinterpret_cast<uint32_t*>(row), kSide, value);
        }
        // By now the bytes are written, but after a refused unlock nobody knows whether they
        // arrive.
        if (!Try([&] { device->Unlock(model.resource); }))
            return Overwrite(model);
        Paint(model.steps, Whole(model.resource), step);
        Paint(model.stencil, Whole(model.resource), stencil);
    }

    void LoseWork() {
        // What the buffers will hold once the batch is lost. It moves forward whenever something
        // turns out to survive.
        std::array before = models;
        LoseBatch([&] {
            // The commands that follow from it are lost, but not what it has written.
            if (SModel& model = models[Pick(2)]; !HasSamples(model) && Pick(2)) {
                WriteByProcessor(model);
                before = models;
            }
            // A batch that gets full is taken, and the call that found it so goes into the next.
            // What covers everything is drawn at once.
            const bool mayGetFull = Pick(2);
            if (mayGetFull)
                FillBatch();
            for (UINT count = 1 + Pick(4); count; --count) {
                // Fills and copies may submit what was there before.
                SModel& model = models[Pick(2)];
                // Taken before each command. If Render is called during it, the earlier commands
                // got through but this one sits in the next batch. With writes A, B and C and a
                // submission during B, the buffers end up as after A.
                const std::array now = models;
                const UINT batches = kernel.Calls(ECallback::Render);
                if (isTexture && !Pick(3)) {
                    Sample(model);
                } else {
                    const UINT way = Pick(2);
                    Write(model, mayGetFull ? Whole(model.resource) : PickArea(kSide, kSide), way);
                }
                if (kernel.Calls(ECallback::Render) != batches)
                    before = now;
            }
        });
        // The steps above painted the model as if nothing were lost, and this takes back what was.
        models = before;
    }

    void Check(const SModel& model) {
        // Buffers with samples are read only through the depth test, and only the formats that are
        // textures can be sampled.
        const UINT way = HasSamples(model) ? 0 : Pick(isTexture ? 3 : 2);
        Note("check", &model - models.data(), way);
        std::vector<uint32_t> steps;
        if (way == 1) {
            if (!Try([&] { steps = PixelsOf(model.resource); }))
                return;
            // The mask drops the stencil, and half a step is added so that the division rounds:
            // 0x7FFFFF becomes 0x9FFFFF, which holds 0x400000 twice, and less one that is step 1.
            for (uint32_t& value : steps)
                value = ((value & 0xFFFFFF) + ValueOf(0) / 2) / ValueOf(0) - 1;
        } else if (way == 2) {
            Sample(model);
            steps = Pixels().pixels;
        } else {
            BindForDraws(model);
            device->SetRenderState(D3DRS_ZWRITEENABLE, FALSE);
            device->SetRenderState(D3DRS_ZFUNC, D3DCMP_LESS);
            device->Clear(D3DCLEAR_TARGET, 0xFFFFFFFF);
            // Each quad lies just in front of its step and is coloured with its number, so the
            // last to pass names the depth. Over 0.5 those at 0.15 and 0.4 pass and the one at
            // 0.65 doesn't, which leaves 1. White remains where none passes.
            for (UINT step = 0; step < kSteps; ++step)
                DrawQuad(step, DepthOf(step) - 0.1f);
            steps = Pixels().pixels;
        }
        EXPECT_EQ(steps, model.steps);
        if (hasStencil && Pick(2))
            CheckStencil(model);
    }

    void CheckStencil(const SModel& model) {
        Note("check stencil", &model - models.data());
        // Not every format converts to bytes; then the stencil is found by drawing.
        const bool isRead =
            Pick(2) && Blt(model.resource, Whole(bytes), bytes, Whole(bytes)) == S_OK;
        std::vector<uint32_t> seen = isRead ? PixelsOf(bytes) : DrawStencil(model);
        // Made unknown on both sides, so that these pixels compare as equal whatever was read.
        for (size_t pixel = 0; pixel < seen.size(); ++pixel)
            seen[pixel] = model.stencil[pixel] == kUnknown ? kUnknown : seen[pixel];
        EXPECT_EQ(seen, model.stencil);
    }

    std::vector<uint32_t> DrawStencil(const SModel& model) {
        BindForDraws(model);
        device->SetRenderState(D3DRS_ZWRITEENABLE, FALSE);
        device->SetRenderState(D3DRS_ZFUNC, D3DCMP_ALWAYS);
        device->SetRenderState(D3DRS_STENCILENABLE, TRUE);
        device->SetRenderState(D3DRS_STENCILPASS, D3DSTENCILOP_KEEP);
        device->SetRenderState(D3DRS_STENCILFUNC, D3DCMP_EQUAL);
        device->Clear(D3DCLEAR_TARGET, 0xFFFFFFFF);
        // Each quad passes only where the stencil equals its number and leaves that number as the
        // colour. A value that is none of the three stays white.
        for (UINT value = 0; value < kSteps; ++value) {
            device->SetRenderState(D3DRS_STENCILREF, value);
            DrawQuad(value);
        }
        // Write never sets this function itself. Left at EQUAL, its stencil would be replaced only
        // where it already matches.
        device->SetRenderState(D3DRS_STENCILFUNC, D3DCMP_ALWAYS);
        device->SetRenderState(D3DRS_STENCILENABLE, FALSE);
        return Pixels().pixels;
    }

    bool isNarrow = false;
    bool isTexture = false;
    bool hasStencil = false;
    HANDLE stepOfDepth = nullptr;
    sim::SResource* floats = nullptr;
    sim::SResource* bytes = nullptr;
    std::array<SModel, 2> models;
};
ON_EACH_GENERATION(RandomDepths);

TEST_P(RandomDepths, AreThoseOfAPlainModel) {
    ForEachSeed(5, [&] {
        const D3DDDIFORMAT format = PickOf(FormatsFor(FORMATOP_ZSTENCIL));
        // The formats named by four characters get no samples, and the others up to 4 or 8 by
        // generation.
        const UINT most = format > 0xFF ? 0 : GetParam() == sim::kGeneration6 ? 4 : 8;
        isNarrow = format == D3DDDIFMT_D16 || format == FourCc("DF16");
        isTexture = format > 0xFF;
        hasStencil = format == D3DDDIFMT_S8D24 || format == FourCc("INTZ");
        // (4 * depth - 1) / 255 as blue.
        stepOfDepth = UsePixelShader(R"(ps_2_0
            def c0, 0.0156863, -0.0039216, 0, 0
            dcl t0
            dcl_2d s0
            texld r0, t0, s0
            mad r0, r0.x, c0.x, c0.y
            mov r0.xyw, c0.z
            mov oC0, r0)");
        device->SetPixelShader(nullptr);
        // Sample leaves the depth buffer bound as a texture. With the stage disabled, draws
        // without a shader still show the plain colour of their quads.
        device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_DISABLE);
        floats = InSystemMemory({D3DDDIFMT_D32F_LOCKABLE, kSide, kSide});
        bytes = InSystemMemory({D3DDDIFMT_S8_LOCKABLE, kSide, kSide});
        device->SetRenderState(D3DRS_ZENABLE, TRUE);
        for (SModel& model : models) {
            const UINT samples = PickOf<UINT>({0, 0, most / 2, most});
            model = {};
            model.resource = device->CreateResource({format, kSide, kSide, 1, 1,
                Usage::ZBuffer | (isTexture ? Usage::Texture : 0u), samples});
            model.target = device->CreateRenderTarget(kSide, kSide, D3DDDIFMT_A8R8G8B8, samples);
            Note(model.resource);
            // A new buffer holds nothing known, so a fill brings it in line with the model before
            // the first step.
            Write(model, Whole(model.resource), 2);
        }
        // Of ten numbers, 0 to 4 are the ways of Write, 5 copies from the other buffer, 6 and 7
        // check, 8 loses work and 9 writes by processor. A buffer with samples is checked on 9
        // instead, so WriteByProcessor never has to lock one.
        for (int step = 0; step < 30 && !HasFailure(); ++step) {
            const UINT which = Pick(2), way = Pick(10);
            if (way < 5)
                Write(models[which], PickArea(kSide, kSide), way);
            else if (way == 8)
                LoseWork();
            else if (way == 9 && !HasSamples(models[which]))
                WriteByProcessor(models[which]);
            else
                way == 5 ? Copy(models[!which], models[which]) : Check(models[which]);
        }
    });
}

} // namespace
