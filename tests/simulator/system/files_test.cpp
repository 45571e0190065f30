/*
 * Runs the platform's file functions against drives that are folders on the host. Tests prepare
 * files with sim::PutFile or with the calls themselves, and read the outcome back through
 * sim::FileContent, past the handles under test. Most failures are checked twice, by the result
 * and by GetLastError, which must be read before another call can change it. Handles and views
 * matter for the order of steps: while one is open, it decides what others may do with the file.
 */
#include "platform/files.h"

#include <filesystem>
#include <string>

#include "platform/errors.h"
#include "platform/file_mapping.h"
#include "platform/text_files.h"
#include "support/machine.h"
#include "wine.h"

namespace {

// For handles that must not stand in the way of others: a refusal then comes from the handle whose
// share mode is being tested.
constexpr DWORD kShareAll = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;

class FilesTest : public MachineTest {
protected:
    static HANDLE Open(const char* path, DWORD disposition = OPEN_EXISTING,
        DWORD access = GENERIC_READ | GENERIC_WRITE, DWORD share = kShareAll) {
        return CreateFileA(
            path, access, share, nullptr, disposition, FILE_ATTRIBUTE_NORMAL, nullptr);
    }

    // Reading at the end of a file succeeds with no bytes, so this answers an empty string there.
    // The text is cut to the count that the call reports; a count too high would show as question
    // marks.
    static std::string Read(HANDLE file, DWORD size) {
        std::string data(size, '?');
        DWORD sizeRead = 0;
        EXPECT_TRUE(ReadFile(file, data.data(), size, &sizeRead, nullptr));
        return data.substr(0, sizeRead);
    }
};

TEST_F(FilesTest, EveryWayOfWritingAPathLeadsToTheFileAndNoneOutOfTheRoot) {
    const auto path = [](std::string_view text) { return std::filesystem::path(text); };
    // Each drive is a folder, and the root is the folder that holds them.
    const std::filesystem::path root = path(sim::HostPath("C:")).parent_path();
    struct {
        const char* path;
        const char* place; // below the root; null when the path is refused
    } const cases[] = {
        {R"(C:\Windows\System32\a.bin)", "C/Windows/System32/a.bin"},
        {R"(c:\WINDOWS/system32\a.bin)", "C/Windows/System32/a.bin"},
        {R"(\??\C:\Windows\a.bin)", "C/Windows/a.bin"},
        {R"(\\?\d:\a.bin)", "D/a.bin"},
        {R"(\Windows\a.bin)", "C/Windows/a.bin"},
        {"a.log", "C/a.log"},
        {R"(C:\..\..\Windows\.\..\..\a)", "C/a"},
        {"D:..\\..\\..\\a", "D/a"},
        {"../../../etc/passwd", "C/etc/passwd"},
        // Nothing is tidied up behind these.
        {R"(\??\C:\Windows\..\a)", nullptr},
        {R"(\??\C:\Windows\\a)", nullptr},
        {R"(\??\C:\Windows/a)", nullptr},
        {R"(\\?\C:\.\a)", nullptr},
        {R"(\??\..\..\a)", nullptr},
        {R"(\??\Volume\a)", nullptr},
        {R"(\\server\share\a)", nullptr},
        {R"(C:\a:stream)", nullptr},
        {R"(C:\a?)", nullptr},
        {"C:\\a\n", nullptr},
        {"", nullptr},
    };
    for (const auto& c : cases) {
        const std::string place = path(sim::HostPath(c.path)).generic_string();
        const std::string expected = c.place ? (root / c.place).generic_string() : "";
        // Case is ignored because a path may keep the case in which it was written, such as
        // WINDOWS. A refused path has to come out empty.
        EXPECT_THAT(place, testing::StrCaseEq(expected)) << c.path;
    }
}

TEST_F(FilesTest, WritesReadsAndMovesInAFile) {
    const HANDLE file = CreateFileW(uR"(\??\C:\Windows\data.bin)", GENERIC_READ | GENERIC_WRITE, 0,
        nullptr, CREATE_NEW, 0, nullptr);
    ASSERT_NE(file, INVALID_HANDLE_VALUE);
    DWORD written = 0;
    EXPECT_TRUE(WriteFile(file, "0123456789", 10, &written, nullptr));
    EXPECT_EQ(written, 10u);
    EXPECT_EQ(GetFileSize(file, nullptr), 10u);
    // Three before the end of ten bytes is 7. The read then asks for eight bytes and gets the
    // three that are left.
    EXPECT_EQ(SetFilePointer(file, -3, nullptr, FILE_END), 7u);
    EXPECT_EQ(Read(file, 8), "789");
    EXPECT_EQ(Read(file, 8), "");
    EXPECT_EQ(SetFilePointer(file, 2, nullptr, FILE_BEGIN), 2u);
    EXPECT_EQ(Read(file, 2), "23");

    // Without a high half the distance is signed, so this would be a position before the start.
    // With one, as below, the same low half is just the lower 32 bits.
    EXPECT_EQ(SetFilePointer(file, -1, nullptr, FILE_BEGIN), INVALID_SET_FILE_POINTER);
    EXPECT_EQ(GetLastError(), ERROR_NEGATIVE_SEEK);
    // A position whose low half looks like a failure is told from one by the last error.
    LONG high = 1;
    // The halves make 0x1FFFFFFFF, far behind the end. Moving there is allowed and does not
    // lengthen the file, which still has its ten bytes below.
    EXPECT_EQ(SetFilePointer(file, -1, &high, FILE_BEGIN), 0xFFFFFFFF);
    EXPECT_EQ(GetLastError(), NO_ERROR);
    EXPECT_EQ(high, 1);

    EXPECT_TRUE(CloseHandle(file));
    EXPECT_FALSE(CloseHandle(file));
    EXPECT_EQ(sim::FileContent(R"(C:\Windows\data.bin)"), "0123456789");
}

TEST_F(FilesTest, DispositionsDecideWhatBecomesOfAnExistingFile) {
    struct {
        DWORD disposition;
        DWORD errorWhenMissing;
        DWORD errorWhenPresent;
        const char* contentAfter;
    } const cases[] = {
        {CREATE_NEW, NO_ERROR, ERROR_FILE_EXISTS, "old"},
        {CREATE_ALWAYS, NO_ERROR, ERROR_ALREADY_EXISTS, ""},
        {OPEN_EXISTING, ERROR_FILE_NOT_FOUND, NO_ERROR, "old"},
        {OPEN_ALWAYS, NO_ERROR, ERROR_ALREADY_EXISTS, "old"},
        {TRUNCATE_EXISTING, ERROR_FILE_NOT_FOUND, NO_ERROR, ""},
        {0, ERROR_INVALID_PARAMETER, ERROR_INVALID_PARAMETER, "old"},
    };
    for (const auto& c : cases) {
        const std::string name = "file" + std::to_string(c.disposition);
        CloseHandle(Open(name.c_str(), c.disposition));
        // A value that no row expects, so a successful opening has to clear the last error and not
        // merely leave it alone.
        SetLastError(0xDEAD);
        const HANDLE missing = Open((name + "x").c_str(), c.disposition);
        EXPECT_EQ(GetLastError(), c.errorWhenMissing) << name;
        // For a missing file, an error and a failed opening go together. For an existing one they
        // do not: CREATE_ALWAYS and OPEN_ALWAYS report ERROR_ALREADY_EXISTS along with a usable
        // handle.
        EXPECT_EQ(missing == INVALID_HANDLE_VALUE, c.errorWhenMissing != NO_ERROR) << name;
        CloseHandle(missing);

        sim::PutFile(name, "old");
        // The file is opened twice the same way, so each row must also hold for a repetition:
        // TRUNCATE_EXISTING, for example, finds an empty file the second time and still succeeds.
        CloseHandle(Open(name.c_str(), c.disposition));
        const HANDLE present = Open(name.c_str(), c.disposition);
        EXPECT_EQ(GetLastError(), c.errorWhenPresent) << name;
        CloseHandle(present);
        EXPECT_EQ(sim::FileContent(name), c.contentAfter) << name;
    }
    // A missing folder on the way gives another error than a missing file at the end, and a folder
    // cannot be opened as a file.
    EXPECT_EQ(Open(R"(C:\missing\file)", CREATE_ALWAYS), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_PATH_NOT_FOUND);
    EXPECT_EQ(Open(R"(C:\Windows)"), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
}

TEST_F(FilesTest, ShareModesHoldWhileTheFileIsOpen) {
    sim::PutFile("shared", "x");
    struct {
        DWORD access;
        DWORD share;
        bool canWriteBeside;
    } const cases[] = {
        {GENERIC_READ, FILE_SHARE_READ, false},
        {GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, true},
        {GENERIC_READ | GENERIC_WRITE, 0, false},
    };
    for (const auto& c : cases) {
        const HANDLE first = Open("shared", OPEN_EXISTING, c.access, c.share);
        // Shares everything, so what decides is whether the first handle allows others to write.
        // In the last row it shares nothing.
        const HANDLE second = Open("shared", OPEN_EXISTING, GENERIC_WRITE);
        EXPECT_EQ(second != INVALID_HANDLE_VALUE, c.canWriteBeside);
        if (!c.canWriteBeside) {
            EXPECT_EQ(GetLastError(), ERROR_SHARING_VIOLATION);
        }
        // None of the first handles shares deletion, so this fails in each row, even where a
        // second writer is let in.
        EXPECT_FALSE(DeleteFileW(u"shared"));
        EXPECT_EQ(GetLastError(), ERROR_SHARING_VIOLATION);
        CloseHandle(first);
        CloseHandle(second);
    }
    // Succeeds once the handles of each round are closed; one left open would still block it.
    EXPECT_TRUE(DeleteFileW(u"shared"));
    EXPECT_FALSE(DeleteFileW(u"shared"));
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
}

TEST_F(FilesTest, MappingMoreThanTheLengthExtendsTheFile) {
    SKIP_ON_WINE("Wine deletes mapped files");
    sim::PutFile("map", "abc");
    const HANDLE file = Open("map");
    // The mapping is longer than the three bytes of the file, so the file grows to its size and
    // the new bytes read as zero.
    const HANDLE mapping = CreateFileMappingA(file, nullptr, PAGE_READWRITE, 0, 100'000, nullptr);
    ASSERT_NE(mapping, nullptr);
    // A size of zero maps everything from the offset to the end of the mapping, here 100,000
    // bytes.
    auto* view = static_cast<char*>(MapViewOfFile(mapping, FILE_MAP_ALL_ACCESS, 0, 0, 0));
    ASSERT_NE(view, nullptr);
    EXPECT_EQ(std::string(view, 4), std::string("abc\0", 4));
    view[99'999] = 'z';
    // The view outlives both handles. Until it is unmapped the file can be neither truncated nor
    // deleted.
    EXPECT_TRUE(CloseHandle(mapping));
    EXPECT_TRUE(CloseHandle(file));

    // The view keeps the file whole.
    EXPECT_EQ(Open("map", CREATE_ALWAYS), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_USER_MAPPED_FILE);
    EXPECT_FALSE(DeleteFileW(u"map"));
    EXPECT_TRUE(UnmapViewOfFile(view));
    EXPECT_FALSE(UnmapViewOfFile(view));

    const std::string content = sim::FileContent("map").value_or("");
    // What was written through the view has reached the file, including its last byte.
    ASSERT_EQ(content.size(), 100'000u);
    EXPECT_EQ(content.back(), 'z');
    EXPECT_TRUE(DeleteFileW(u"map"));
}

TEST_F(FilesTest, BadMappingsGetErrorCodes) {
    sim::PutFile("map", std::string(0x20000, 'x'));
    sim::PutFile("empty", "");
    const HANDLE file = Open("map");
    const HANDLE readOnly = Open("map", OPEN_EXISTING, GENERIC_READ);
    const HANDLE empty = Open("empty");
    // A mapping without a file needs a size, and an empty file offers none to take over. A
    // read-only mapping cannot make its file grow: 0x20001 is one byte more than the file has.
    struct {
        HANDLE file;
        DWORD protection;
        DWORD size;
        DWORD error;
    } const mappings[] = {
        {INVALID_HANDLE_VALUE, PAGE_READWRITE, 0, ERROR_INVALID_PARAMETER},
        {readOnly, PAGE_READWRITE, 0, ERROR_ACCESS_DENIED},
        {readOnly, PAGE_READONLY, 0x20001, ERROR_NOT_ENOUGH_MEMORY},
        {file, 0, 0, ERROR_INVALID_PARAMETER},
        {empty, PAGE_READWRITE, 0, ERROR_FILE_INVALID},
    };
    for (const auto& c : mappings) {
        EXPECT_EQ(CreateFileMappingA(c.file, nullptr, c.protection, 0, c.size, nullptr), nullptr);
        EXPECT_EQ(GetLastError(), c.error);
    }

    // A size of zero takes the length of the file, 0x20000. The protection limits the views below,
    // so one that asks for full access is refused.
    const HANDLE mapping = CreateFileMappingA(file, nullptr, PAGE_READONLY, 0, 0, nullptr);
    // An offset has to be a multiple of 0x10000, which 0x1000 is not. In the last row the offset
    // is valid, but 0x10000 + 0x10001 ends one byte behind the mapping.
    struct {
        HANDLE mapping;
        DWORD access;
        DWORD offset;
        SIZE_T size;
        DWORD error;
    } const views[] = {
        {file, FILE_MAP_READ, 0, 0, ERROR_INVALID_HANDLE},
        {mapping, FILE_MAP_ALL_ACCESS, 0, 0, ERROR_ACCESS_DENIED},
        {mapping, FILE_MAP_READ, 0x1000, 0, ERROR_MAPPED_ALIGNMENT},
        {mapping, FILE_MAP_READ, 0x10000, 0x10001, ERROR_ACCESS_DENIED},
    };
    for (const auto& c : views) {
        EXPECT_EQ(MapViewOfFile(c.mapping, c.access, 0, c.offset, c.size), nullptr);
        EXPECT_EQ(GetLastError(), c.error);
    }
}

// What becomes of a driver that doesn't notice that its file is missing.
TEST_F(FilesTest, AMappingOfNoFileIsMemory) {
    const HANDLE mapping =
        CreateFileMappingA(INVALID_HANDLE_VALUE, nullptr, PAGE_READWRITE, 0, 10, nullptr);
    auto* view = static_cast<char*>(MapViewOfFile(mapping, FILE_MAP_ALL_ACCESS, 0, 0, 10));
    ASSERT_NE(view, nullptr);
    // Shows in one step that the memory starts as zero and can be written, at the last of the ten
    // bytes.
    EXPECT_EQ(std::exchange(view[9], 'x'), 0);
    EXPECT_TRUE(UnmapViewOfFile(view));
    EXPECT_TRUE(CloseHandle(mapping));
}

TEST_F(FilesTest, TextFilesGrowAtTheirEndWhileOthersWrite) {
    // Neither stream denies the other anything, so the second opening of the same file succeeds.
    std::FILE* one = _fsopen("app.log", "a", _SH_DENYNO);
    std::FILE* other = _fsopen("app.log", "a", _SH_DENYNO);
    ASSERT_TRUE(one && other);
    for (int i = 0; i < 200; ++i) {
        std::fputs("one\n", one);
        // Flushing after each line makes the two streams take turns in the file. Each write must
        // go to the end as it is then; at the position where the stream itself last stopped, it
        // would overwrite the other's line.
        std::fflush(one);
        std::fputs("two two\n", other);
        std::fflush(other);
    }
    std::fclose(one);
    std::fclose(other);

    const std::string content = sim::FileContent("app.log").value_or("");
    size_t ones = 0;
    size_t twos = 0;
    // Text mode turns each \n into \r\n, so lines are split at that pair.
    for (size_t begin = 0, end; (end = content.find("\r\n", begin)) != content.npos;
         begin = end + 2) {
        const std::string line = content.substr(begin, end - begin);
        ones += line == "one";
        twos += line == "two two";
    }
    EXPECT_EQ(ones, 200u);
    EXPECT_EQ(twos, 200u);
    // A line has 5 or 9 bytes with its ending, 2800 in total. The exact size leaves no room for
    // stray bytes between the lines.
    EXPECT_EQ(content.size(), 200 * 5u + 200 * 9u);

    // Opening to write empties the file even if nothing is written.
    std::fclose(_fsopen("app.log", "w", _SH_DENYNO));
    EXPECT_EQ(sim::FileContent("app.log"), "");
    EXPECT_EQ(_fsopen(R"(C:\missing\app.log)", "a", _SH_DENYNO), nullptr);
}

TEST_F(FilesTest, FoldersAreMadeOneAtATime) {
    // The folder above does not exist yet, and it is not made along the way. The same call
    // succeeds at the end, when it does.
    EXPECT_FALSE(CreateDirectoryA(R"(C:\Maker\Dumps\)", nullptr));
    EXPECT_EQ(GetLastError(), ERROR_PATH_NOT_FOUND);
    EXPECT_TRUE(CreateDirectoryA(R"(C:\Maker\)", nullptr));
    // Another case and no backslash at the end still name the folder that was just made.
    EXPECT_FALSE(CreateDirectoryA(R"(C:\maker)", nullptr));
    EXPECT_EQ(GetLastError(), ERROR_ALREADY_EXISTS);
    EXPECT_TRUE(CreateDirectoryA(R"(C:\Maker\Dumps\)", nullptr));

    char windows[32];
    // A buffer that is too small gets the size it would need, 11 with the terminator. On success
    // the answer is the length without it, 10.
    EXPECT_EQ(GetWindowsDirectoryA(windows, 5), 11u);
    EXPECT_EQ(GetWindowsDirectoryA(windows, sizeof windows), 10u);
    EXPECT_STRCASEEQ(windows, R"(C:\Windows)");
}

TEST_F(FilesTest, BadTransfersGetErrorCodes) {
    sim::PutFile("data", "x");
    const HANDLE readable = Open("data", OPEN_EXISTING, GENERIC_READ);
    const HANDLE writable = Open("data", OPEN_EXISTING, GENERIC_WRITE);
    char buffer[4] = {};
    DWORD size = 0;
    const auto read = [&](HANDLE file, void* to) { return ReadFile(file, to, 1, &size, nullptr); };
    const auto write = [&](HANDLE file, void* from) {
        return WriteFile(file, from, 1, &size, nullptr);
    };
    // The values in braces are evaluated from left to right, so each GetLastError reads the error
    // of the call in its own row. Swapping the first two fields would break that.
    const struct {
        BOOL result;
        DWORD error;
        DWORD expected;
    } cases[] = {
        {read(writable, buffer), GetLastError(), ERROR_ACCESS_DENIED},
        {write(readable, buffer), GetLastError(), ERROR_ACCESS_DENIED},
        {read(readable, nullptr), GetLastError(), ERROR_NOACCESS},
        {read(nullptr, buffer), GetLastError(), ERROR_INVALID_HANDLE},
        {GetFileSize(nullptr, nullptr) != INVALID_FILE_SIZE, GetLastError(), ERROR_INVALID_HANDLE},
        {CreateFileA(nullptr, 0, 0, nullptr, OPEN_EXISTING, 0, nullptr) != INVALID_HANDLE_VALUE,
            GetLastError(), ERROR_PATH_NOT_FOUND},
    };
    for (const auto& c : cases) {
        EXPECT_FALSE(c.result);
        EXPECT_EQ(c.error, c.expected);
    }
}

} // namespace
