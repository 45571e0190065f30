// The fixture that runs a shader through the whole driver and through the interpreter, and
// compares.
//
// A vertex shader draws points, whose outputs a pixel shader copies to targets of floats; v0 is the
// position and must be handed on. A pixel shader covers such targets with two triangles. Inputs and
// constants are small multiples of a power of two, so that most results are exact.
#pragma once

#include <string>

#include "support/driver/driver_test.h"
#include "support/shader_model/interpreter.h"

class MeaningTest : public DeviceTest {
protected:
    struct SOutcome {
        std::string refusal;    // by the driver or the simulator
        std::string difference; // the first
        uint32_t values = 0;
        uint32_t sharpValues = 0; // those that the meaning tells to a hundredth
        uint32_t doubts = 0;      // undefined results and undecided branches along the way
    };

    MeaningTest();
    void SetUp() override;
    // What the device does last may still be refused, and is noted here.
    void TearDown() override { device.reset(); }

    SOutcome Try(std::string_view text);
    // Also fails if the meaning leaves most of the results open.
    void ExpectMeaning(std::string_view text);

    // Coordinates that were read from a texture jump, which leaves the level open.
    void UseTexturesWithoutLevels();

    // Floats lie from -2 to 2. Even booleans are true. Samplers take turns: flat without levels,
    // flat, cube, volume.
    shader_model::SState state;
    // Several semantics may share a register. Whether the shader at the other end puts them
    // together as well.
    bool packsBothEnds = true;
    // Every texture has a colour key, which none of its texels has.
    bool hasColourKeys = false;

private:
    using Lanes = std::vector<shader_model::SLane>;

    void CreateResources();
    sim::SResource* CreateTexture(const shader_model::STexture& texture);
    void SetState(bool isForPixels);
    void UseShader(const std::vector<uint32_t>& tokens);
    void ClearTargets(uint32_t count);
    void Interpret(const shader_model::SProgram& program, Lanes& lanes);
    void TryVertexShader(const std::vector<uint32_t>& tokens);
    void TryPixelShader(const std::vector<uint32_t>& tokens);
    void Compare(const std::string& what, uint32_t lane, float actual, shader_model::SValue meant);

    std::array<sim::SResource*, 4> targets_ = {};
    sim::SResource* textures_[3][2] = {}; // by kind, without and with levels
    sim::SResource* depths_ = nullptr;
    sim::SResource* lockableDepths_ = nullptr;
    std::vector<HANDLE> vertexShaders_, pixelShaders_;
    SOutcome outcome_;
};
