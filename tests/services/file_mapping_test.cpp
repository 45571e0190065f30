/*
 * Maps a file of the simulated machine into memory and checks that access stays inside the mapped
 * size, that a failed mapping keeps no handle, and that unmapping can be repeated. SMappedFile
 * carries the file, mapping and view from one call to the next.
 */
#include "services/file_mapping.h"

#include "support/machine.h"

namespace {

constexpr uint32_t kShareAll = FILE_SHARE_READ | FILE_SHARE_WRITE;
constexpr char16_t kPath[] = uR"(\??\C:\shared.bin)";

using FileMappingTest = MachineTest;

TEST_F(FileMappingTest, AMappedFileIsReadAndWrittenInsideItsSize) {
    SMappedFile file;
    EXPECT_FALSE(MapFileView(kPath, 8, kShareAll, EFileCreation::OpenExisting, file));
    EXPECT_EQ(file.view, nullptr);
    ASSERT_TRUE(MapFileView(kPath, 8, kShareAll, EFileCreation::CreateAlways, file));

    EXPECT_TRUE(WriteMappedFile(file, "1234", 4, 4));
    EXPECT_FALSE(WriteMappedFile(file, "12345", 5, 4));
    // The end would wrap: 0xFFFFFFFE + 4 is 2 in 32 bits, which a plain comparison of the sum with
    // 8 would let through.
    EXPECT_FALSE(WriteMappedFile(file, "1234", 4, ~0u - 1));
    char text[4];
    EXPECT_TRUE(ReadMappedFile(file, text, 3, 5));
    EXPECT_EQ(std::string(text, 3), "234");
    EXPECT_FALSE(ReadMappedFile(file, text, 4, 5));

    EXPECT_TRUE(UnmapFileView(file));
    EXPECT_FALSE(ReadMappedFile(file, text, 0, 0));
    EXPECT_TRUE(UnmapFileView(file)); // nothing left to do
    EXPECT_EQ(sim::CountOpenHandles(), 0u);
    EXPECT_EQ(sim::FileContent("shared.bin"), std::string("\0\0\0\0", 4) + "1234");
}

TEST_F(FileMappingTest, AFailureLeavesNothingOpen) {
    sim::PutFile("shared.bin", "");
    SMappedFile file;
    EXPECT_FALSE(MapFileView(kPath, 0, kShareAll, EFileCreation::OpenExisting, file));
    EXPECT_EQ(file.file, nullptr);
    EXPECT_TRUE(sim::FileContent("shared.bin"));
    EXPECT_FALSE(MapFileView(kPath, 0, kShareAll, EFileCreation::CreateAlways, file));
    // With CreateAlways the failed call takes the file away, whereas OpenExisting above left it in
    // place.
    EXPECT_FALSE(sim::FileContent("shared.bin"));
    EXPECT_EQ(sim::CountOpenHandles(), 0u);
}

TEST_F(FileMappingTest, ClosingForgetsEachPartAsItGoes) {
    SMappedFile file;
    ASSERT_TRUE(MapFileView(kPath, 8, kShareAll, EFileCreation::CreateAlways, file));
    const HANDLE mapping = file.mapping;
    file.mapping = &file; // no handle
    // The view goes first, then closing the mapping fails and the file handle stays, so that a
    // second call can go on from there.
    EXPECT_FALSE(UnmapFileView(file));
    EXPECT_EQ(file.view, nullptr);
    EXPECT_NE(file.file, nullptr);

    file.mapping = mapping;
    EXPECT_TRUE(UnmapFileView(file));
    EXPECT_EQ(file.file, nullptr);
    EXPECT_EQ(sim::CountOpenHandles(), 0u);
}

} // namespace
