/*
 * Checks a stream that collects records in chunks and joins them into one block on request.
 * Reserve returns room for a record that the caller fills, and GetLinearBuffer does the joining.
 * CWriter writes each record to a stream and to a plain vector, so that the two can be compared
 * even after some calls have failed.
 */
#include "containers/stream.h"

#include <gtest/gtest.h>

#include <vector>

#include "containers/allocator.h"
#include "support/allocation_failures.h"

namespace {

using CStream = Ktl::CStream<Dovr3D::CAllocator>;

// A stream and what it should hold.
class CWriter {
public:
    // Each record is filled with a number of its own.
    bool Write(uint32_t size) {
        void* record = stream_.Reserve(size);
        if (!record)
            return false;
        // Counted only once there is room, so a failed record leaves no trace in the expected
        // bytes. The first record is filled with ones.
        ++recordCount_;
        std::memset(record, recordCount_, size);
        expected_.insert(expected_.end(), size, recordCount_);
        return true;
    }

    CStream& GetStream() { return stream_; }

    // Joins the stream; an empty result means that there was nothing or no memory.
    std::vector<uint8_t> Join() {
        const uint8_t* content = stream_.GetLinearBuffer();
        return content ? std::vector<uint8_t>(content, content + stream_.GetSize())
                       : std::vector<uint8_t>();
    }
    const std::vector<uint8_t>& GetExpected() const { return expected_; }

private:
    CStream stream_;
    std::vector<uint8_t> expected_;
    uint8_t recordCount_ = 0;
};

TEST(Stream, JoinsItsRecordsWithoutGaps) {
    CWriter writer;
    EXPECT_EQ(writer.GetStream().GetLinearBuffer(), nullptr);
    for (uint32_t size : {4090u, 8u, 5000u})
        ASSERT_TRUE(writer.Write(size));
    EXPECT_EQ(writer.GetStream().GetSize(), 9098u);
    EXPECT_EQ(writer.Join(), writer.GetExpected());
    uint8_t* joined = writer.GetStream().GetLinearBuffer();
    // With nothing added since, the joined block is returned again instead of being built anew.
    EXPECT_EQ(writer.GetStream().GetLinearBuffer(), joined);

    // Records added after a join go behind the joined block, and the next join must take in both.
    ASSERT_TRUE(writer.Write(10));
    ASSERT_TRUE(writer.Write(4000));
    EXPECT_EQ(writer.Join(), writer.GetExpected());
}

TEST(Stream, FindsItsLastRecord) {
    CStream stream;
    EXPECT_EQ(stream.GetLast(1), nullptr);
    stream.Reserve(4000);
    void* last = stream.Reserve(200); // in a chunk of its own
    EXPECT_EQ(stream.GetLast(200), last);
    // 201 bytes would begin in the chunk before, and the record must lie in one piece. After the
    // join they do: 4200 - 201 = 3999.
    EXPECT_EQ(stream.GetLast(201), nullptr);
    uint8_t* joined = stream.GetLinearBuffer();
    EXPECT_EQ(stream.GetLast(201), joined + 3999);
    EXPECT_EQ(stream.GetLast(4201), nullptr);
}

TEST(Stream, RecordsShareAChunkWhileTheyFit) {
    // Each record's size, and whether it begins right behind the one before it.
    struct {
        uint32_t size;
        bool follows;
    } const records[] = {
        {10, false}, {10, true}, {4076, true}, {1, false}, {5000, false}, {1, false}};
    CStream stream;
    uint8_t* end = nullptr;
    // 10 + 10 + 4076 bytes fill 4096 exactly, so the next byte needs a new chunk. The 5000 bytes
    // get one of their own, which has no room left for the record after them.
    for (const auto& record : records) {
        auto* room = static_cast<uint8_t*>(stream.Reserve(record.size));
        ASSERT_NE(room, nullptr);
        EXPECT_EQ(room == end, record.follows) << record.size;
        end = room + record.size;
    }
}

TEST(Stream, LosesNothingWhenMemoryRunsOut) {
    WithEachAllocationFailing([] {
        CWriter writer;
        for (int round = 0; round < 2; ++round) {
            for (uint32_t size : {4090u, 8u, 5000u, 6u})
                writer.Write(size);
            EXPECT_EQ(writer.GetStream().GetSize(), writer.GetExpected().size());
            auto content = writer.Join();
            // A run fails a single allocation. If the first join met it, the records must still be
            // there for the second one.
            if (content.empty())
                content = writer.Join();
            EXPECT_EQ(content, writer.GetExpected());
        }
    });

    CStream stream;
    // An empty record gets a valid pointer, but the stream still has nothing to join.
    EXPECT_NE(stream.Reserve(0), nullptr);
    EXPECT_EQ(stream.GetLinearBuffer(), nullptr);
    ASSERT_NE(stream.Reserve(16), nullptr);
    // Together with the 16 bytes in use this makes 2^32 + 7, which would wrap to 7.
    EXPECT_EQ(stream.Reserve(UINT32_MAX - 8), nullptr) << "the total doesn't fit 32 bits";
    EXPECT_EQ(stream.GetSize(), 16u);
}

} // namespace
