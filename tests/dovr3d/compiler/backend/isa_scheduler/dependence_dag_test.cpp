/*
 * Writes small blocks of instructions, builds the dependence graph of each and compares its edges,
 * nodes and occupancies with expected ones. CTestDAG joins the steps: a callback fills the
 * writer's block, the graph is built from it, and the tests read the result as text, as node sizes
 * or through the graph itself. Some tests walk tables of cases. Two others probe: they build a
 * graph for each register or flag byte and collect those for which the first instruction gets an
 * edge.
 */
#include "dovr3d/compiler/backend/isa_scheduler/dependence_dag.h"

#include <gtest/gtest.h>

#include <functional>
#include <sstream>

#include "dovr3d/compiler/backend/eu/instruction_decoder.h"
#include "dovr3d/compiler/backend/isa_scheduler/block_writer.h"

namespace Dovr3D::ISAScheduler {
namespace {

using CWriteBlock = std::function<void(CBlockWriter&)>;

// A block of one generation, written and analysed.
class CTestDAG {
public:
    // The block must be complete before Build() sees it, so the callback runs first. A failed
    // Build() is reported without ending the test, as a constructor can't use the fatal ASSERT
    // macros.
    CTestDAG(uint32_t generation, const CWriteBlock& write)
        : writer_(generation), decoder_(generation), dag_(*decoder_, generation) {
        write(writer_);
        EXPECT_EQ(dag_.Build(writer_.Get()), kSuccess);
    }

    // On a temporary, as in CTestDAG(generation, write)->IsAnalyzable(), the pointer holds until
    // the end of the full expression.
    const CDependenceDAG* operator->() const { return &dag_; }

    // An edge from instruction 0 to 2 as "0>2 RAW 16", in the order of their instructions.
    std::string ListEdges() const {
        // Indexed by the value of EEdgeKind, so the names must stand in the order of that
        // enumeration.
        constexpr const char* kKinds[] = {"BARRIER", "RAW", "WAR", "WAW"};
        std::vector<std::string> edges;
        for (const SDagNode& node : dag_.GetNodes()) {
            for (const SEdge& edge : dag_.GetEdges(node)) {
                std::ostringstream text;
                // Edges join nodes, and edge.later is a node's index. Both ends are translated to
                // the first instruction of their node: with nodes of three and one instructions,
                // the edge between them reads "0>3".
                text << node.first << '>' << dag_.GetNodes()[edge.later].first << ' '
                     << kKinds[static_cast<uint32_t>(edge.kind)];
                // A barrier is listed without its latency, so these tests don't check that number.
                if (edge.kind != EEdgeKind::Barrier)
                    text << ' ' << edge.latency;
                edges.push_back(text.str());
            }
        }
        // Makes the list independent of the order in which the graph stores its edges. The order
        // is that of text, where "10>" would come before "2>", so it matches the instructions'
        // order for blocks of up to ten.
        std::sort(edges.begin(), edges.end());
        std::string list;
        for (const std::string& edge : edges)
            list += (list.empty() ? "" : ", ") + edge;
        return list;
    }

    // The number of instructions in each node.
    std::vector<uint32_t> GetNodeSizes() const {
        std::vector<uint32_t> sizes;
        for (const SDagNode& node : dag_.GetNodes())
            sizes.push_back(node.count);
        return sizes;
    }

private:
    // Members are initialised in the order of their declaration, and dag_ is constructed from
    // *decoder_, so the decoder has to stand before it.
    CBlockWriter writer_;
    CCreated<CVorn6EUInstructionDecoder> decoder_;
    CDependenceDAG dag_;
};

// One block with the edges expected on generations 6 and 7, in the format of ListEdges().
struct SEdgeCase {
    const char* what;
    CWriteBlock write;
    const char* edges6;
    const char* edges7; // the same when null
};

using enum EUOpcode;
using enum EUSharedFunction;

TEST(CDependenceDAGTest, OrdersWhatSharesARegisterOrMemory) {
    const SEdgeCase kCases[] = {
        {"a result and its reader",
            [](CBlockWriter& b) {
                b.Move(10, 1);
                // The first Add is the writer's method, the second the opcode that "using enum"
                // brings into scope.
                b.Add(Add, 11, 10, 2);
                b.Move(12, 2);
            },
            "0>1 RAW 14", "0>1 RAW 16"},
        {"a value, a reader and the next value",
            [](CBlockWriter& b) {
                b.Move(10, 1);
                b.Add(Add, 11, 10, 2);
                // Overwriting r10 has to wait for its reader as well as its first writer. The
                // reader's edge has a latency of 2 instead of 14 or 16, since the new value
                // doesn't depend on the reader's result.
                b.Move(10, 2);
            },
            "0>1 RAW 14, 0>2 WAW 14, 1>2 WAR 2", "0>1 RAW 16, 0>2 WAW 16, 1>2 WAR 2"},
        {"a register that is changed",
            [](CBlockWriter& b) {
                b.Move(10, 1);
                // Reads and overwrites r10 at once, so the same two nodes are joined by two edges
                // of different kinds.
                b.Add(Add, 10, 10, 2);
            },
            "0>1 RAW 14, 0>1 WAW 14", "0>1 RAW 16, 0>1 WAW 16"},
        {"what a sampler answers",
            [](CBlockWriter& b) {
                // Four registers of response from r10 on end with r13. The move from r13 therefore
                // waits, while the one from r14 gets no edge.
                b.Send(Sampler, 10, 4, {.responseLength = 4});
                b.Move(1, 13);
                b.Move(2, 14);
            },
            "0>1 RAW 300", nullptr},
        {"the accumulator by name",
            [](CBlockWriter& b) {
                b.MoveFromArchitecture(10, EURegister::kAccumulator);
                b.MoveToArchitecture(EURegister::kAccumulator, 1);
            },
            "0>1 WAR 2", nullptr},
        {"flags, of the same and of other channels",
            [](CBlockWriter& b) {
                b.Add(Cmp, 10, 1, 2).Set(EUField::kCondition, EUCondition::Less);
                b.Move(11, 1).Set(EUField::kPredicate, EUPredicate::Normal);
                SEUInstruction& other = b.Move(12, 1);
                other.Set(EUField::kPredicate, EUPredicate::Normal);
                // Moves the predicate to the second eight channels. The compare wrote the flags of
                // the first eight, so generation 7 finds no dependence; generation 6 doesn't tell
                // the channels apart and keeps the edge.
                other.Set(EUField::kCompressionControl, 1);
            },
            "0>1 RAW 14, 0>2 RAW 14", "0>1 RAW 16"},
        {"reads of memory that may pass each other, but no write",
            [](CBlockWriter& b) {
                // The function that serves as a read of memory here depends on the generation.
                // Payloads and responses all lie in different registers, so the edges come from
                // memory alone.
                const auto cache = b.GetGeneration() == kGeneration6 ? SamplerCache : DataCache;
                b.Send(cache, 10, 1, {.type = 1});
                b.Send(cache, 11, 2, {.type = 1});
                // Ordered against the reads on both sides. The reads 0 and 1 get no edge between
                // them, and 0 and 3 none either, as 2 already separates them.
                b.Send(RenderCache, 12, 3);
                b.Send(cache, 13, 4, {.type = 1});
            },
            "0>2 BARRIER, 1>2 BARRIER, 2>3 BARRIER", nullptr},
        {"writes and a read between them",
            [](CBlockWriter& b) {
                b.Send(RenderCache, 10, 1);
                b.Send(SamplerCache, 11, 2);
                b.Send(RenderCache, 12, 3);
            },
            "0>1 BARRIER, 0>2 BARRIER, 1>2 BARRIER", nullptr},
        {"a new message for other threads, which nothing crosses",
            [](CBlockWriter& b) {
                b.Move(10, 1);
                b.Move(11, 10);
                // Shares no register with the moves around it, yet both earlier ones must precede
                // it and the later ones follow. Instruction 4 has no edge from 2, because it
                // already waits for 3.
                b.Send(Gateway, 12, 5);
                b.Move(13, 2);
                b.Move(14, 13);
            },
            "0>1 RAW 14, 0>2 BARRIER, 1>2 BARRIER, 2>3 BARRIER, 3>4 RAW 14",
            "0>1 RAW 16, 0>2 BARRIER, 1>2 BARRIER, 2>3 BARRIER, 3>4 RAW 16"},
        {"a wait for other threads and what follows it",
            [](CBlockWriter& b) {
                // The two instructions have no register in common, so the edge comes from the wait
                // itself.
                b.Add(Wait, 0, 0).Set(EUField::kDestinationRegisterFile, 0);
                b.Send(RenderCache, 10, 1);
            },
            "0>1 BARRIER", nullptr},
    };
    for (const SEdgeCase& test : kCases) {
        EXPECT_EQ(CTestDAG(kGeneration6, test.write).ListEdges(), test.edges6) << test.what;
        EXPECT_EQ(
            CTestDAG(kGeneration7, test.write).ListEdges(), test.edges7 ? test.edges7 : test.edges6)
            << test.what;
    }
}

// A send holds its payload far longer than an ordinary instruction holds its sources: the edges to
// whoever overwrites it carry 36 or 40, not 2.
TEST(CDependenceDAGTest, KeepsThePayloadUntilItWasSent) {
    const auto overwrite = [](CBlockWriter& b) {
        b.Send(Sampler, 10, 4, {.length = 2});
        b.Send(Sampler, 20, 4, {.length = 2});
        // Overwrites the second of the two payload registers, 4 and 5, so the whole length must
        // count and not just the first register. On generation 6 the payload lies in message
        // registers, hence the other register file.
        SEUInstruction& move = b.Move(5, 1);
        if (b.GetGeneration() == kGeneration6)
            move.Set(EUField::kDestinationRegisterFile, EURegisterFile::Message);
    };
    // Messages that come from the same message register keep their order.
    EXPECT_EQ(CTestDAG(kGeneration6, overwrite).ListEdges(), "0>1 WAR 36, 1>2 WAR 36");
    // Here the sends aren't ordered between themselves, so each needs its own edge to the move. On
    // generation 6 the edge from 0 to 1 makes a direct one from 0 to 2 unnecessary.
    EXPECT_EQ(CTestDAG(kGeneration7, overwrite).ListEdges(), "0>2 WAR 40, 1>2 WAR 40");
}

// Build() still returns kSuccess for these blocks, as CTestDAG expects it to. Whether the graph
// can be relied on is a separate question, which IsAnalyzable() answers.
TEST(CDependenceDAGTest, TellsWhatItCannotAnalyze) {
    const CWriteBlock kBlocks[] = {
        [](CBlockWriter& b) { b.Move(10, 1).Set(EUField::kSourceIndirect[0], true); },
        [](CBlockWriter& b) { b.Move(10, 1).Set(EUField::kDestinationIndirect, true); },
        [](CBlockWriter& b) { b.Add(Min, 10, 1, 2); },
        [](CBlockWriter& b) { b.Add(Dpa2, 10, 1, 2); },
        [](CBlockWriter& b) {
            // The descriptor comes from a register that no instruction in the block computes.
            // Further below, blocks that compute it right before the send are accepted.
            b.Send(Sampler, 10, 4)
                .Set(EUField::kSourceRegisterFile[1], EURegisterFile::Architecture);
        },
    };
    for (const uint32_t generation : kEUGenerations) {
        for (const CWriteBlock& write : kBlocks)
            EXPECT_FALSE(CTestDAG(generation, write)->IsAnalyzable());
        // An immediate has no address, whatever its bits.
        const CTestDAG immediate(generation, [](CBlockWriter& b) {
            SEUInstruction& add = b.Add(Add, 10, 1, 2);
            add.Set(EUField::kSourceRegisterFile[1], EURegisterFile::Immediate);
            add.Set(EUField::kImmediate, ~0u);
        });
        EXPECT_TRUE(immediate->IsAnalyzable());
    }
}

// Instructions that must not be separated form one node. The sizes list the nodes in the graph's
// order, and a node's occupancy covers all its instructions.
TEST(CDependenceDAGTest, KeepsInstructionsTogether) {
    // Two instructions: one gives the accumulator a value, the other uses it and leaves a new
    // value there for whatever the case adds.
    const auto multiply = [](CBlockWriter& b) {
        b.MoveToArchitecture(EURegister::kAccumulator, 1);
        b.Add(Mach, 10, 1, 2).Set(EUField::kAccumulatorWrite, true);
    };
    const auto hint = [](SEUInstruction& instruction, EUDependencyControl control) {
        instruction.Set(EUField::kDependencyControl, control);
    };
    struct SBundleCase {
        const char* what;
        CWriteBlock write;
        std::vector<uint32_t> nodeSizes;
        uint32_t occupancy; // of the first node, on generation 7
    };
    const SBundleCase kCases[] = {
        {"an accumulator's value with its readers and what stands between, not what follows",
            [&](CBlockWriter& b) {
                multiply(b);
                // Has nothing to do with the accumulator, but stands between its writer and its
                // last reader, so it belongs to the first node of four. The moves to r21 and r22
                // come after that reader and stay on their own.
                b.Move(20, 3);
                b.MoveFromArchitecture(11, EURegister::kAccumulator);
                b.Move(21, 3);
                b.Move(22, 3);
            },
            {4, 1, 1}, 2 + 2 + (2 + 2) + 2},
        {"a reader that waits for another result of its bundle",
            [&](CBlockWriter& b) {
                multiply(b);
                // Needs r10 from Mach besides the accumulator. The wait can't be left to an edge
                // within one node, so it shows in the occupancy: 20, against 6 for three
                // instructions that don't wait.
                b.Add(Mac, 11, 10, 1);
            },
            {3}, 2 + 2 + 16},
        {"no value of which nobody reads",
            [&](CBlockWriter& b) {
                b.Add(Add, 10, 1, 2).Set(EUField::kAccumulatorWrite, true);
                b.Move(20, 3);
                // Replaces the accumulator's value before anyone has read the first one. The first
                // Add therefore stays alone, and this one forms a node with the move that reads
                // it.
                b.Add(Add, 11, 1, 2).Set(EUField::kAccumulatorWrite, true);
                b.MoveFromArchitecture(12, EURegister::kAccumulator);
            },
            {1, 1, 2}, 2},
        {"writes that don't wait for each other",
            [&](CBlockWriter& b) {
                hint(b.Move(10, 1), EUDependencyControl::NoDDClr);
                // The middle of a chain carries both hints. All three writes of r10 stay in one
                // node, of 3 * 2 = 6, since nothing else may come between them.
                hint(b.Move(10, 2), EUDependencyControl::Both);
                hint(b.Move(10, 3), EUDependencyControl::NoDDChk);
                b.Move(11, 3);
            },
            {3, 1}, 6},
        {"an atomic send and its successor",
            [&](CBlockWriter& b) {
                // Atomic binds just the next instruction: the move to r20 joins the send, the move
                // to r21 doesn't.
                b.Send(Sampler, 10, 4).Set(EUField::kThreadControl, EUThreadControl::Atomic);
                b.Move(20, 1);
                b.Move(21, 1);
            },
            {2, 1}, 4},
        {"messages and their computed descriptors",
            [&](CBlockWriter& b) {
                for (int i = 0; i < 2; ++i) {
                    // Turned from a move into an add of one channel, which adds an immediate to
                    // the address register itself. The second round thus goes on from the address
                    // left by the first, and both pairs end up in one node of four.
                    SEUInstruction& add = b.MoveToArchitecture(EURegister::kAddress, 1);
                    add.Set(EUField::kOpcode, Add);
                    add.Set(EUField::kExecutionSize, 0);
                    add.Set(EUField::kSourceRegisterFile[0], EURegisterFile::Architecture);
                    add.Set(EUField::kSourceRegister[0], EURegister::kAddress);
                    add.Set(EUField::kSourceRegisterFile[1], EURegisterFile::Immediate);
                    SEUInstruction& send = b.Send(Sampler, 10, 4);
                    // Replaces the immediate descriptor that Send() wrote by the address register
                    // just computed.
                    send.Set(EUField::kSourceRegisterFile[1], EURegisterFile::Architecture);
                    send.Set(EUField::kSourceRegister[1], EURegister::kAddress);
                }
                b.Move(20, 1);
            },
            {4, 1}, 8},
    };
    for (const SBundleCase& test : kCases) {
        const CTestDAG dag(kGeneration7, test.write);
        EXPECT_EQ(dag.GetNodeSizes(), test.nodeSizes) << test.what;
        EXPECT_EQ(dag->GetNodes()[0].occupancy, test.occupancy) << test.what;
    }

    const CTestDAG barrier(kGeneration7, [&](CBlockWriter& b) {
        b.MoveToArchitecture(EURegister::kAccumulator, 1);
        // A barrier that stands between the accumulator's writer and reader, and so inside the
        // node of instructions 0 to 2. Its edge to the last move is listed from 0, the node's
        // first instruction.
        b.MoveToArchitecture(EURegister::kControl, 2);
        b.MoveFromArchitecture(11, EURegister::kAccumulator);
        b.Move(20, 1);
    });
    EXPECT_EQ(barrier.ListEdges(), "0>3 BARRIER") << "a barrier within a bundle is none any more";
}

// Which registers an instruction touches, by the moves of single registers that must wait for it.
TEST(CDependenceDAGTest, KnowsHowFarOperandsReach) {
    struct SReachCase {
        const char* what;
        uint32_t generation;
        std::function<void(SEUInstruction&)> change; // of "add (8) r10 r20 r30", all F
        std::vector<uint32_t> registers;
    };
    // Strides and width are given in elements and stored as codes. Just source 0, r20, is changed.
    const auto setRegion = [](SEUInstruction& in, SEURegion region) {
        in.Set(EUField::kSourceVerticalStride[0], EncodeStride(region.verticalStride));
        in.Set(EUField::kSourceWidth[0], EncodeWidth(region.width, kLargestWidth));
        in.Set(EUField::kSourceHorizontalStride[0], EncodeStride(region.horizontalStride));
    };
    const SReachCase kCases[] = {
        {"eight channels", kGeneration7, [](SEUInstruction&) {}, {10, 20, 30}},
        {"sixteen channels", kGeneration7,
            [](SEUInstruction& in) { in.Set(EUField::kExecutionSize, 4); },
            {10, 11, 20, 21, 30, 31}},
        {"one element for all of them", kGeneration7,
            [&](SEUInstruction& in) {
                in.Set(EUField::kExecutionSize, 4);
                // Sixteen channels all read the same element, so source 0 touches r20 alone, while
                // r10 and r30 still reach into a second register.
                setRegion(in, SEURegion::kScalar);
            },
            {10, 11, 20, 30, 31}},
        {"every second element", kGeneration7,
            [&](SEUInstruction& in) {
                // Eight floats, two elements apart: the last begins at byte 7 * 8 = 56, beyond the
                // 32 bytes of r20.
                setRegion(in, {16, 8, 2});
            },
            {10, 20, 21, 30}},
        {"a region that begins within a register", kGeneration7,
            [&](SEUInstruction& in) { in.Set(EUField::kSourceSubRegister[0], 16); },
            {10, 20, 21, 30}},
        {"a destination that leaves out every second element", kGeneration7,
            [](SEUInstruction& in) { in.Set(EUField::kDestinationHorizontalStride, 2); },
            {10, 11, 20, 30}},
        {"doubles, of which eight channels of 7 have four", kGeneration7,
            [](SEUInstruction& in) {
                // Four doubles fill 32 bytes, a single register. Source 1 remains F.
                in.Set(EUField::kDestinationType, EUType::DF);
                in.Set(EUField::kSourceType[0], EUType::DF);
            },
            {10, 20, 30}},
        {"and those of 7.5 eight", kGeneration7_5,
            [](SEUInstruction& in) {
                // Eight doubles take 64 bytes, so r10 and r20 each reach into the next register.
                in.Set(EUField::kDestinationType, EUType::DF);
                in.Set(EUField::kSourceType[0], EUType::DF);
            },
            {10, 11, 20, 21, 30}},
        {"a plane, with two variables for each channel", kGeneration7,
            [](SEUInstruction& in) { in.Set(EUField::kOpcode, Plane); }, {10, 20, 30, 31}},
    };
    for (const SReachCase& test : kCases) {
        std::vector<uint32_t> registers;
        // Every register gets a block of its own. The move gets an edge if the add writes its
        // destination or reads it; its source r127 lies outside all the operands.
        for (uint32_t number = 0; number < 128; ++number) {
            const CTestDAG dag(test.generation, [&](CBlockWriter& b) {
                // The change is applied before the move is added, while the reference to the add
                // still holds.
                test.change(b.Add(Add, 10, 20, 30));
                b.Move(number, 127);
            });
            if (dag->GetNodes()[0].edgeCount)
                registers.push_back(number);
        }
        EXPECT_EQ(registers, test.registers) << test.what;
    }
}

// The same for the eight bytes of the flag registers: each holds the flags of eight channels.
TEST(CDependenceDAGTest, KnowsWhichFlagsAPredicateReads) {
    struct SFlagCase {
        const char* what;
        uint32_t generation;
        // A sub-register of two bytes: 0 and 1 are the halves of f0, 2 and 3 those of f1.
        uint32_t flag;
        uint32_t size; // code
        // Counts in groups of eight channels. A plain predicate on generation 7 starts at byte
        // flag * 2 + quarter: flag 2 and quarter 3 give byte 7.
        uint32_t quarter;
        EUPredicate predicate;
        std::vector<uint32_t> bytes;
    };
    const SFlagCase kCases[] = {
        {"eight channels", kGeneration7, 0, 3, 0, EUPredicate::Normal, {0}},
        {"the second eight", kGeneration7, 0, 3, 1, EUPredicate::Normal, {1}},
        {"the last eight", kGeneration7, 2, 3, 3, EUPredicate::Normal, {7}},
        {"sixteen on f0.1", kGeneration7, 1, 4, 0, EUPredicate::Normal, {2, 3}},
        {"the second sixteen", kGeneration7, 0, 4, 2, EUPredicate::Normal, {2, 3}},
        {"all channels", kGeneration7, 2, 5, 0, EUPredicate::Normal, {4, 5, 6, 7}},
        {"both halves", kGeneration7, 0, 3, 0, EUPredicate::AnyV, {0, 1, 2, 3}},
        {"groups of sixteen", kGeneration7, 0, 3, 3, EUPredicate::All16H, {2, 3}},
        {"on generation 6 any channels", kGeneration6, 0, 3, 2, EUPredicate::Normal, {0, 1, 2, 3}},
    };
    for (const SFlagCase& test : kCases) {
        std::vector<uint32_t> bytes;
        for (uint32_t byte = 0; byte < 8; ++byte) {
            const CTestDAG dag(test.generation, [&](CBlockWriter& b) {
                SEUInstruction& compare = b.Add(Cmp, 1, 2, 3);
                compare.Set(EUField::kCondition, EUCondition::Less);
                // Lets the compare write exactly the byte being probed: for byte 6 it takes flag 2
                // and quarter 2, and 2 * 2 + 2 is 6 again.
                compare.Set(EUField::kFlagRegister, byte / 4 * 2);
                compare.Set(EUField::kCompressionControl, byte % 4);
                // Even with 32 channels this reads r4 to r7 and writes r10 to r13, clear of the
                // compare's r1 to r3. An edge can therefore come from the flags alone.
                SEUInstruction& reader = b.Move(10, 4);
                reader.Set(EUField::kPredicate, test.predicate);
                reader.Set(EUField::kFlagRegister, test.flag);
                reader.Set(EUField::kExecutionSize, test.size);
                reader.Set(EUField::kCompressionControl, test.quarter);
            });
            if (dag->GetNodes()[0].edgeCount)
                bytes.push_back(byte);
        }
        EXPECT_EQ(bytes, test.bytes) << test.what;
    }

    // By name, a sub-register at a time.
    const CTestDAG named(kGeneration7, [&](CBlockWriter& b) {
        // Byte offsets within f0: each move writes one word, first the flags of channels 0 to 15,
        // then those of 16 to 31.
        for (const uint32_t begin : {0, 2}) {
            SEUInstruction& move = b.MoveToArchitecture(EURegister::kFlag, 1);
            move.Set(EUField::kDestinationType, EUType::UW);
            move.Set(EUField::kExecutionSize, 0);
            move.Set(EUField::kDestinationSubRegister, begin);
        }
        b.Move(10, 4).Set(EUField::kPredicate, EUPredicate::Normal);
    });
    // The predicate reads the first eight channels' flags, so it waits for the first move alone.
    // The moves themselves write different words and get no edge between them.
    EXPECT_EQ(named.ListEdges(), "0>2 RAW 16");
}

} // namespace
} // namespace Dovr3D::ISAScheduler
