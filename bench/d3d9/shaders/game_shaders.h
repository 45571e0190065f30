// Shaders as long as the longest of games: with their loops unrolled and as many values alive as
// the language has registers for.
#pragma once

#include <cstdint>
#include <random>
#include <sstream>
#include <string>

namespace game_shaders {

inline std::string Declarations() {
    std::ostringstream text;
    text << "ps_3_0\ndef c200, 0.5, 2, 1, 0.0625\n";
    for (uint32_t i = 0; i < 8; ++i)
        text << "dcl_texcoord" << i << " v" << i << "\ndcl_2d s" << i << '\n';
    return text.str();
}

// A bumpy surface under many lights, each with a shadow map. Four lights at a time go side by side,
// as a compiler would interleave them.
inline std::string WriteLights(uint32_t count) {
    constexpr uint32_t kSideBySide = 4;
    constexpr uint32_t kFirst = 8; // of the temporaries of the lights
    constexpr uint32_t kEach = 6;
    constexpr uint32_t kShadowReads = 4;
    std::ostringstream text;
    text << Declarations() << "texld r0, v0, s0\nmad r0, r0, c200.y, -c200.z\n"
         << "mul r1.xyz, r0.x, v3\nmad r1.xyz, r0.y, v4, r1\nmad r1.xyz, r0.z, v5, r1\n"
         << "nrm r0.xyz, r1\nadd r2.xyz, c199, -v1\nnrm r1.xyz, r2\ntexld r2, v0, s1\n"
         << "mov r3, c198\nmov r4, c200.x\n";
    for (uint32_t first = 0; first < count; first += kSideBySide) {
        // The lines of a light with its own registers in place of the letters.
        const auto forEachLight = [&](const std::string& line) {
            for (uint32_t i = 0; i < kSideBySide && first + i < count; ++i) {
                for (const char letter : line) {
                    if (letter >= 'A' && letter < char('A' + kEach))
                        text << 'r' << kFirst + i * kEach + (letter - 'A');
                    else if (letter == '@')
                        text << 'c' << (first + i) * 4;
                    else if (letter == '#')
                        text << 'c' << (first + i) * 4 + 1;
                    else
                        text << letter;
                }
                text << '\n';
            }
        };
        for (const char* line :
            {"add A.xyz, @, -v1", "dp3 A.w, A, A", "rsq B.w, A.w", "mul A.xyz, A, B.w",
                "add B.xyz, A, r1", "dp3 C.w, B, B", "rsq C.w, C.w", "mul B.xyz, B, C.w",
                "dp3_sat C.x, r0, A", "dp3_sat C.y, r0, B", "pow C.y, C.y, #.w",
                "mad_sat C.z, A.w, -@.w, c200.z", "mul C.xy, C, C.z", "mov D, c200.wwww"})
            forEachLight(line);
        for (uint32_t i = 0; i < kShadowReads; ++i) {
            const std::string offset = "c" + std::to_string(190 + i);
            forEachLight("mad E, v2, @, " + offset);
            forEachLight("texldp F, E, s" + std::to_string(2 + i));
            forEachLight("add F.x, F.x, -E.z");
            forEachLight("cmp F.x, F.x, c200.z, c200.w");
            forEachLight("mad D.x, F.x, c200.x, D.x");
        }
        for (const char* line :
            {"mul C.xy, C, D.x", "mad r3.xyz, #, C.x, r3", "mad r4.xyz, #, C.y, r4"})
            forEachLight(line);
    }
    text << "mad r2.xyz, r2, r3, r4\nmov oC0, r2\n";
    return text.str();
}

// A filter whose reads all stand before their sums.
inline std::string WriteFilter(uint32_t reads) {
    constexpr uint32_t kAtOnce = 14;
    std::ostringstream text;
    text << Declarations() << "mov r0, c200.w\n";
    for (uint32_t first = 0; first < reads; first += kAtOnce) {
        const uint32_t count = std::min(kAtOnce, reads - first);
        for (uint32_t i = 0; i < count; ++i)
            text << "mad r" << 1 + i << ".xy, c" << (first + i) % 96 << ", c200.x, v0\n";
        for (uint32_t i = 0; i < count; ++i)
            text << "texld r" << 16 + i << ", r" << 1 + i << ", s" << i % 2 << '\n';
        for (uint32_t i = 0; i < count; ++i)
            text << "mad r0, r" << 16 + i << ", c" << 96 + (first + i) % 96 << ", r0\n";
    }
    text << "mov oC0, r0\n";
    return text.str();
}

// Whatever a compiler may make of a long program: so many temporaries, all in use until the end.
// One instruction in `branching` opens a conditional; 0 for none.
inline std::string WriteByChance(
    uint32_t instructions, uint32_t temporaries, uint32_t branching, uint32_t seed) {
    std::mt19937 random(seed);
    const auto below = [&](uint32_t end) { return static_cast<uint32_t>(random() % end); };
    const auto component = [&] { return "xyzw"[below(4)]; };
    std::ostringstream text;
    const auto source = [&] {
        text << ", ";
        if (below(5) == 0)
            text << 'c' << below(200);
        else
            text << 'r' << below(temporaries);
        if (below(3) == 0)
            text << '.' << component();
        else if (below(3) == 0)
            text << '.' << component() << component() << component() << component();
    };
    text << Declarations();
    for (uint32_t i = 0; i < temporaries; ++i)
        text << "mad r" << i << ", v" << i % 8 << ", c" << i << ", c" << i + 32 << '\n';
    uint32_t depth = 0;
    for (uint32_t i = 0; i < instructions; ++i) {
        if (branching && below(branching) == 0 && depth < 4) {
            text << "if_lt r" << below(temporaries) << '.' << component() << ", c" << below(200)
                 << '.' << component() << '\n';
            ++depth;
        } else if (depth && below(branching) < 3) {
            text << "endif\n";
            --depth;
        }
        const uint32_t kind = below(20);
        const uint32_t destination = below(temporaries);
        if (kind == 0) {
            text << (depth ? "texldl r" : "texld r") << destination << ", r" << below(temporaries)
                 << ", s" << below(8) << '\n';
            continue;
        }
        if (kind < 3) {
            text << (kind == 1 ? "rsq r" : "rcp r") << destination << '.' << component() << ", r"
                 << below(temporaries) << '.' << component() << '\n';
            continue;
        }
        const bool isProduct = kind < 6;
        text << (isProduct      ? "dp3"
                    : kind < 10 ? "mul"
                    : kind < 13 ? "add"
                                : "mad")
             << (below(8) ? "" : "_sat") << " r" << destination;
        if (isProduct)
            text << '.' << component();
        else if (below(2))
            text << (below(2) ? ".xyz" : below(2) ? ".xy" : ".zw");
        source();
        source();
        if (kind >= 13)
            source();
        text << '\n';
    }
    for (; depth; --depth)
        text << "endif\n";
    for (uint32_t i = 1; i < temporaries; ++i)
        text << "mad r0, r" << i << ", c" << i << ", r0\n";
    text << "mov oC0, r0\n";
    return text.str();
}

// A vertex that hangs on four bones, with its tangents, under lights of its own.
inline std::string WriteSkin(uint32_t lights) {
    std::ostringstream text;
    text << "vs_3_0\ndef c250, 0, 1, 765.01, 0.5\ndcl_position v0\ndcl_blendweight v1\n"
            "dcl_blendindices v2\ndcl_normal v3\ndcl_tangent v4\ndcl_texcoord v5\n"
            "dcl_position o0\ndcl_texcoord0 o1\ndcl_texcoord1 o2\ndcl_texcoord2 o3\n"
            "dcl_texcoord3 o4\nmul r0, v2, c250.z\nmova a0, r0\n";
    constexpr char kComponents[] = "xyzw";
    for (uint32_t row = 0; row < 3; ++row) {
        for (uint32_t bone = 0; bone < 4; ++bone) {
            const char component = kComponents[bone];
            text << (bone ? "mad r" : "mul r") << 1 + row << ", c" << row << "[a0." << component
                 << "], v1." << component;
            if (bone)
                text << ", r" << 1 + row;
            text << '\n';
        }
    }
    for (uint32_t row = 0; row < 3; ++row) {
        const char component = kComponents[row];
        text << "dp4 r4." << component << ", r" << 1 + row << ", v0\ndp3 r5." << component << ", r"
             << 1 + row << ", v3\ndp3 r6." << component << ", r" << 1 + row << ", v4\n";
    }
    text << "mov r4.w, c250.y\nnrm r7.xyz, r5\nmov r8, c250.x\n";
    for (uint32_t light = 0; light < lights; ++light) {
        const uint32_t constant = 120 + light % 32 * 4;
        text << "add r9.xyz, c" << constant << ", -r4\ndp3 r9.w, r9, r9\nrsq r10.x, r9.w\n"
             << "mul r9.xyz, r9, r10.x\ndp3 r10.y, r9, r7\nmax r10.y, r10.y, c250.x\n"
             << "mad r10.z, r9.w, c" << constant + 1 << ".w, c250.y\nrcp r10.z, r10.z\n"
             << "mul r10.y, r10.y, r10.z\nmad r8.xyz, c" << constant + 1 << ", r10.y, r8\n";
    }
    for (uint32_t row = 0; row < 4; ++row)
        text << "dp4 o0." << kComponents[row] << ", r4, c" << 240 + row << '\n';
    text << "mov o1, v5\nmov o2, r8\nmov o3, r7\nmov o4, r6\n";
    return text.str();
}

} // namespace game_shaders
