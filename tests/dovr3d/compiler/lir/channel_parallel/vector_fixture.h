// Where instructions on vectors find their operands, for tests that run them with four channels and
// with eight.
#pragma once

#include <tuple>

#include "dovr3d/compiler/lir/emission.h"
#include "dovr3d/compiler/lir/holder.h"

namespace Dovr3D {

inline constexpr uint32_t kComponents = 4;

// A machine whose registers are numbered as the compiler does.
class CVectorEmission : public CEmission {
public:
    using CEmission::CEmission;

    uint32_t GetVertexCount() const { return GetWidth() / kComponents; }

    template <class T = uint32_t>
    T Get(uint32_t reg, uint32_t channel) const {
        return machine.GetElement<T>(GetNative(reg), GetFirstElement(reg) + channel);
    }
    template <class T>
    void Set(uint32_t reg, uint32_t channel, T value) {
        machine.SetElement(GetNative(reg), GetFirstElement(reg) + channel, value);
    }

private:
    bool HasHalves() const { return GetWidth() == kComponents; }
    eu::SRegister GetNative(uint32_t reg) const { return eu::R(HasHalves() ? reg / 2 : reg); }
    uint32_t GetFirstElement(uint32_t reg) const { return HasHalves() ? reg % 2 * kComponents : 0; }
};

// For each generation and width.
class VectorTest : public testing::TestWithParam<std::tuple<uint32_t, uint32_t>> {
protected:
    const uint32_t generation = std::get<0>(GetParam());
    const uint32_t width = std::get<1>(GetParam());
    CLIRPool pool;
};

inline const auto kWidths = testing::Values(4u, 8u);

} // namespace Dovr3D
