// Random pixel shaders that round nowhere must compute the same on every generation and at every
// width, with and without the shader compiler's passes.
#include <random>

#include "dovr3d/compiler/translators/serial/sampled_run.h"
#include "support/il_text/random_statements.h"
#include "support/seeds.h"

namespace Dovr3D {
namespace {

using namespace shader_run;

// r7 and r8 hold small floats for a moment.
constexpr const char* kStatements[] = {
    "mov D, S",
    "iadd D, S, -S",
    "imad D, S, S, S",
    "xor D, S, S",
    "imax D, S, S",
    "imul D, r8, S, S",
    "movc_z D, S, S, S",
    "icmp_lt D, S, S, S, S",
    "isetp_lt p0, S, S\n(p0.yxwz) iadd D, S, S\n(!p0.x) mov D, S",
    "or r7, S, 1\nudiv r8, D, S, r7",
    "and r7, S, 15\nitof r7, r7\nmad r8, r7.yzwx, -r7, 3.0\ndp3 r7.xz, r8, r7\nftoi D, r7",
    "and r7, S, 3\nitof r7, r7\nadd_sat r8, r7, -1.5\nlrp r7, r8, r7.w, r7.z\nftoi D, r7",
    "and r7, S, 15\nitof r7, r7\ncmp_ge r8, r7, 7.0, -r7.y, r7.z\nsgn r7.xy, r8\nftoi D, r7",
    "and r7, S, 15\nitof r7, r7\nsample_l r7.xyw, r7, t2.wzyx, s3\nftoi D, r7",
    "and r7, S, 15\nitof r7, r7\nsample_g r7.yz, r7, t2, s3, -r7.zw, r7\nftoi D, r7",
    "and r7, S, 15\nitof r7, r7\nsample_c_l r7.x, r7, t2, s3, r7.z\nftoi D, r7",
    "and r7.x, X, 3\nmov r10[r7.x].xz, S",
    "and r7.x, X, 3\niadd D, r10[r7.x], r10[1].zzxy",
    "and r7.x, X, 63\niadd D, cb0[r7.x + 1].yxww, cb0[8]",
    "and r7.x, X, 31\nidiscardc_eq r7.x, 5",
    "and r7.x, X, 2\nif_nz r7.x\nBendif",
    "iifc_gt X, X\nBelse\nBendif",
    "and L.y, X, 3\nrep L.x, 0, L.y, 1\nBendrep",
    "rep L.x, 0, 3, 1\nBand r7.x, X, 1\nbreakp_z r7.x\nBendrep",
    "rep L.x, 0, 2, 1\nand r7.x, X, 4\ncontinuec_z r7.x\nBendrep",
    "and r7.x, X, 3\nswitch r7.x\ncase 1\nBcase 2\nBbreak\ndefault\nBbreak\nendswitch",
};

// The seed alone decides the text, so a failing seed can be run again. The nesting limit is seed %
// 3: seed 7 gives 1.
std::string WriteShader(uint32_t seed) {
    il_text::CRandomStatements statements(
        kStatements, {.deepest = seed % 3, .firstCounter = 11}, seed);
    // Fills all of r10, so that an index masked with 3 finds a defined value. The first "r3\n" in
    // the text ends this part; the return cuts there when no statement indexes the array, and then
    // has to declare r11 and r12 again.
    std::string text = "dcl r10[4]\ndcl r11-r12\n";
    for (const char* element : {"0], r0", "1], r1", "2], r2", "3], r3"})
        text += std::string("mov r10[") + element + "\n";
    // Folding r1 and r2 into the outputs lets a wrong value in them show as well. Naming r5 also
    // makes Wrap write the second output.
    text += statements.WriteBlock(4 + statements.Below(8)) + "iadd r5, r5, r1\nxor r4, r4, r2";
    // Only shaders without arrays get the widest kernel.
    return text.find("r10[r7") == text.npos ? text.substr(text.find("r3\n") + 3) + "\ndcl r11-r12"
                                            : text;
}

SVector Sample(uint32_t, const SQuestion& question) {
    float sum = 0;
    // The map runs by parameter, not by place in the message, so the floats are added in the same
    // order however a generation arranges them.
    for (const auto& [parameter, bits] : question.parameters)
        sum += float(parameter) * question.Get(parameter);
    return Floats(sum, sum + 1, 2 * sum, -sum);
}

TEST(RandomPixelShaders, ComputeTheSameEverywhere) {
    for (const uint32_t seed : GetSeeds(40)) {
        SCOPED_TRACE(seed);
        const std::string piece = WriteShader(seed);
        std::map<uint32_t, std::pair<SVector, SVector>> first;
        for (const uint32_t generation : kGenerations) {
            for (const SSetup& setup : {AsWritten(generation), SSetup{.generation = generation}}) {
                CSampledRun run("2d", piece, setup);
                run.answer = Sample;
                // Seeded anew for each run, so that all setups get the same values. The whole
                // buffer is filled, since statements read cb0[1] to cb0[64] by index.
                std::mt19937 random(seed);
                for (SVector& value : run.constantBuffers[0])
                    value = Ints(random() % 8, random() % 64, int32_t(random()) / 4, random() % 4);
                run.Check([&](uint32_t i, SVector r4, SVector r5) {
                    // The first run to reach pixel i stores its result and passes; later widths,
                    // setups and generations get that stored pair back and are compared with it.
                    EXPECT_EQ(std::pair(r4, r5), first.try_emplace(i, r4, r5).first->second);
                });
            }
        }
    }
}

} // namespace
} // namespace Dovr3D
