// A small program that does a little of everything that programs do, so that one picture depends on
// most of the driver. Each frame rewrites a buffer, a texture and constants, and sets all the state
// that it relies on: it comes out right whatever went before.
#pragma once

#include "simulator/runtime/device.h"

struct SFrame {
    sim::SImage picture;
    UINT visiblePixels = 0; // of the surface behind the shadow

    bool operator==(const SFrame&) const = default;
};

void PrintTo(const SFrame& frame, std::ostream* out);

class CSampleProgram {
public:
    explicit CSampleProgram(sim::CDevice& device);

    // Submits it and waits for nothing.
    void Draw(UINT frame);
    // Presents the last one.
    SFrame Show();

    sim::SResource* BackBuffer() const { return backBuffer_; }

private:
    void Reset();
    void DrawTile(UINT tile, D3DCOLOR colour, float z = 0.5f, float inset = 0);
    void DrawStreamed(UINT frame);
    void DrawWithModel3(UINT frame);
    void DrawShadow();
    void DrawStencilled();
    void DrawSamples();
    void DrawPointsAndLines();

    sim::CDevice& device_;
    sim::SResource *const backBuffer_,
        *const depth_, *const samples_,
                           *const sampleDepth_,
                               *const resolved_,
                                   *const shadowMap_,
                                       *const levels_,
                                           *const cube_, *const volume_,
                                                             *const changing_,
                                                                 *const ring_, *const corners_,
                                                                                   *const indices_;
    const HANDLE screenFormat_, clipFormat_, vertexShader_, branchingShader_, shadowShader_,
        oldShader_, query_;
};
