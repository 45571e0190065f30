#include "simulator/gpu/caches.h"

#include <gmock/gmock.h>

#include "simulator/eu/refusal.h"

namespace {

using sim::ECache;

// Each call is a command of its own, and names a word.
class Caches : public testing::Test {
protected:
    void Write(ECache cache, uint64_t word) {
        caches.BeginCommand();
        caches.Write(cache, 4 * word, 4);
    }
    bool CanRead(ECache cache, uint64_t word) {
        caches.BeginCommand();
        try {
            caches.Read(cache, 4 * word, 4);
            return true;
        } catch (const eu::CRefusal&) {
            return false;
        }
    }
    void Empty(ECache cache) {
        caches.BeginCommand();
        caches.Empty(cache);
    }

    sim::CCaches caches;
};

TEST_F(Caches, ShowWhatWasWrittenAfterAFlushOfTheWriterAndOfTheReader) {
    EXPECT_TRUE(CanRead(ECache::Textures, 5));
    Write(ECache::Targets, 4);
    // The reader has taken the whole line; only the word that was written is old in it.
    EXPECT_TRUE(CanRead(ECache::Textures, 5));
    EXPECT_TRUE(CanRead(ECache::Targets, 4));
    EXPECT_FALSE(CanRead(ECache::Textures, 4));
    Empty(ECache::Targets);
    EXPECT_FALSE(CanRead(ECache::Textures, 4));
    EXPECT_TRUE(CanRead(ECache::Depth, 4));
    Empty(ECache::Textures);
    EXPECT_TRUE(CanRead(ECache::Textures, 4));
}

TEST_F(Caches, LetACommandMeetItsOwnWritesInAnyOrder) {
    caches.BeginCommand();
    caches.Write(ECache::Targets, 0, 64);
    caches.Read(ECache::Textures, 0, 64);
    EXPECT_FALSE(CanRead(ECache::Textures, 0));
}

} // namespace
