#include "simulator/runtime/fixed_vertex_shader.h"

#include <bit>

#include "platform/d3d_states.h"

namespace sim {
namespace {

enum : UINT { kMove = 0x02000001, kDot4 = 0x03000009, kDeclare = 0x0200001F, kDefine = 0x05000051 };
enum : UINT { kInput = 1, kConstant = 2, kRasterizer = 4, kColour = 5, kCoordinate = 6 };
enum : UINT { kPosition, kFog, kPointSize };
enum : UINT { kXyzw = 0xE4, kXxxx = 0x00, kWwww = 0xFF };

constexpr UINT kVersion2 = 0xFFFE0200;
constexpr UINT kEnd = 0xFFFF;
constexpr UINT kZeroAndOne = 4; // the number of the constant with 0, 0, 0, 1

constexpr UINT Target(UINT file, UINT number, UINT mask = 0xF) {
    return 0x80000000 | file << 28 | mask << 16 | number;
}

constexpr UINT Source(UINT file, UINT number, UINT swizzle = kXyzw) {
    return Target(file, number, swizzle);
}

void Append(std::vector<UINT>& tokens, std::initializer_list<UINT> more) {
    tokens.insert(tokens.end(), more);
}

} // namespace

std::vector<UINT> FixedVertexShader(std::span<const D3DDDIVERTEXELEMENT> elements) {
    std::vector<UINT> tokens = {
        kVersion2, kDefine, Target(kConstant, kZeroAndOne), 0, 0, 0, std::bit_cast<UINT>(1.0f)};
    std::vector<UINT> body;
    UINT colours[2] = {
        Source(kConstant, kZeroAndOne, kWwww), Source(kConstant, kZeroAndOne, kXxxx)};
    UINT fog = Source(kConstant, kZeroAndOne, kWwww);
    UINT input = 0;
    for (const D3DDDIVERTEXELEMENT& element : elements) {
        const UINT index = element.UsageIndex;
        if (element.Usage == D3DDECLUSAGE_POSITION && !index) {
            for (UINT i = 0; i < 4; ++i) {
                Append(body, {kDot4, Target(kRasterizer, kPosition, 1 << i), Source(kInput, input),
                                 Source(kConstant, i)});
            }
        } else if (element.Usage == D3DDECLUSAGE_COLOR && index < 2) {
            colours[index] = Source(kInput, input);
            fog = index ? Source(kInput, input, kWwww) : fog;
        } else if (element.Usage == D3DDECLUSAGE_TEXCOORD && index < 8) {
            Append(body, {kMove, Target(kCoordinate, index), Source(kInput, input)});
        } else if (element.Usage == D3DDECLUSAGE_PSIZE) {
            Append(body, {kMove, Target(kRasterizer, kPointSize), Source(kInput, input, kXxxx)});
        } else {
            continue;
        }
        Append(
            tokens, {kDeclare, 0x80000000 | index << 16 | element.Usage, Target(kInput, input++)});
    }
    tokens.insert(tokens.end(), body.begin(), body.end());
    Append(tokens, {kMove, Target(kColour, 0), colours[0], kMove, Target(kColour, 1), colours[1],
                       kMove, Target(kRasterizer, kFog), fog, kEnd});
    return tokens;
}

} // namespace sim
