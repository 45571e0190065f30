/*
 * Tests the registry's calls against keys and values that the simulator puts there directly. The
 * tests cover how paths are compared and limited, how sizes are reported for buffers that are too
 * small or absent, what RegGetValueA adds to a plain query, and which error each bad call gets.
 * Sizes are passed in and out through one variable, so a test sets it again before a call that
 * depends on it.
 */
#include "platform/registry.h"

#include <array>
#include <cstring>
#include <string>

#include "platform/errors.h"
#include "support/machine.h"
#include "wine.h"

namespace {

constexpr char kKey[] = R"(Software\Maker\Settings)";

class RegistryTest : public MachineTest {
protected:
    // Creates the key first, so that opening it can succeed in a test that has stored nothing yet.
    // Each call gives a handle of its own, with just the access asked for.
    HKEY Open(REGSAM access) {
        sim::CreateRegistryKey(HKEY_LOCAL_MACHINE, kKey);
        HKEY key = nullptr;
        EXPECT_EQ(RegOpenKeyExA(HKEY_LOCAL_MACHINE, kKey, 0, access, &key), ERROR_SUCCESS);
        return key;
    }
};

TEST_F(RegistryTest, NamesCompareWithoutCaseBelowTheirOwnRoot) {
    sim::SetRegistryValue(HKEY_LOCAL_MACHINE, kKey, "Level", 7);
    HKEY key;
    // Only the full path was given when the value was set; its parent must exist as a key too.
    ASSERT_EQ(
        RegOpenKeyExA(HKEY_LOCAL_MACHINE, R"(SOFTWARE\maker)", 0, KEY_READ, &key), ERROR_SUCCESS);
    HKEY settings;
    // The path is relative to the opened parent, and the backslash at its end is ignored.
    ASSERT_EQ(RegOpenKeyExA(key, R"(settings\)", 0, KEY_READ, &settings), ERROR_SUCCESS);
    DWORD value = 0;
    DWORD size = sizeof value;
    DWORD type = 0;
    EXPECT_EQ(
        RegQueryValueExA(settings, "LEVEL", nullptr, &type, reinterpret_cast<BYTE*>(&value), &size),
        ERROR_SUCCESS);
    EXPECT_EQ(value, 7u);
    EXPECT_EQ(size, 4u);
    EXPECT_EQ(type, REG_DWORD);
    EXPECT_EQ(RegCloseKey(settings), ERROR_SUCCESS);
    EXPECT_EQ(RegCloseKey(key), ERROR_SUCCESS);

    // The same path under another root leads nowhere.
    EXPECT_EQ(RegOpenKeyExA(HKEY_CURRENT_USER, kKey, 0, KEY_READ, &key), ERROR_FILE_NOT_FOUND);
    EXPECT_EQ(sim::CountOpenHandles(), 0u);
}

TEST_F(RegistryTest, NamesOfKeysHaveAtMost255Characters) {
    SKIP_ON_WINE("Wine makes keys with longer names");
    const std::string longest(255, 'a');
    HKEY key;
    // The limit holds for each name, not for the path: 255 characters work, and so do 511, made of
    // two names of 255 and a backslash. A single name of 256 can't be opened.
    for (const std::string& path : {longest, longest + '\\' + longest, longest + 'a'}) {
        sim::SetRegistryValue(HKEY_LOCAL_MACHINE, path, "x", 1);
        const LSTATUS status = RegOpenKeyExA(HKEY_LOCAL_MACHINE, path.c_str(), 0, KEY_READ, &key);
        EXPECT_EQ(status == ERROR_SUCCESS, path.size() != 256) << path.size();
    }
}

TEST_F(RegistryTest, QueryFailsWhenTheValueIsLongerThanTheBuffer) {
    const HKEY key = Open(KEY_READ);
    sim::SetRegistryText(HKEY_LOCAL_MACHINE, kKey, "text", "x");
    constexpr std::array<BYTE, 8> kLong{1, 2, 3, 4, 5, 6, 7, 8};
    sim::SetRegistryValue(HKEY_LOCAL_MACHINE, kKey, "long", REG_BINARY, kLong);

    DWORD buffer = 0;
    DWORD size = sizeof buffer;
    EXPECT_EQ(
        RegQueryValueExA(key, "text", nullptr, nullptr, reinterpret_cast<BYTE*>(&buffer), &size),
        ERROR_SUCCESS);
    // The text is stored with its terminator, so "x" takes two bytes. The rest of the zeroed
    // buffer stays zero, which makes the whole DWORD equal to 'x'.
    EXPECT_EQ(size, 2u);
    EXPECT_EQ(buffer, DWORD{'x'});

    size = sizeof buffer;
    EXPECT_EQ(
        RegQueryValueExA(key, "long", nullptr, nullptr, reinterpret_cast<BYTE*>(&buffer), &size),
        ERROR_MORE_DATA);
    // On failure the size becomes what the value needs, 8, though the buffer holds 4.
    EXPECT_EQ(size, 8u);

    size = 0;
    // Without a buffer the query only asks for the size, and that succeeds even with a size of 0
    // passed in.
    EXPECT_EQ(RegQueryValueExA(key, "long", nullptr, nullptr, nullptr, &size), ERROR_SUCCESS);
    EXPECT_EQ(size, 8u);
    EXPECT_EQ(
        RegQueryValueExA(key, "none", nullptr, nullptr, nullptr, &size), ERROR_FILE_NOT_FOUND);
}

TEST_F(RegistryTest, GetValueChecksTheTypeAndTerminatesText) {
    SKIP_ON_WINE("Wine doesn't terminate lists");
    // Three bytes without any terminator at the end. Read as a list they need two more, one to end
    // "b" and one to end the list, which gives the 5 in the table below.
    const BYTE kNames[] = {'a', 0, 'b'};
    const HKEY key = Open(KEY_READ | KEY_WRITE);
    EXPECT_EQ(RegSetValueExA(key, "names", 0, REG_MULTI_SZ, kNames, sizeof kNames), ERROR_SUCCESS);
    // The first row fits exactly and the third is one byte short, yet still reports 5. In the last
    // row the type isn't among those allowed, and the size stays as it was passed, 8.
    struct {
        DWORD flags;
        DWORD capacity;
        LSTATUS status;
        DWORD size;
    } const cases[] = {
        {RRF_RT_REG_MULTI_SZ, 5, ERROR_SUCCESS, 5},
        {RRF_RT_ANY, 8, ERROR_SUCCESS, 5},
        {RRF_RT_REG_MULTI_SZ, 4, ERROR_MORE_DATA, 5},
        {RRF_RT_REG_SZ | RRF_RT_REG_QWORD, 8, ERROR_UNSUPPORTED_TYPE, 8},
    };
    for (const auto& c : cases) {
        char buffer[8];
        std::memset(buffer, '?', sizeof buffer);
        DWORD size = c.capacity;
        EXPECT_EQ(RegGetValueA(key, nullptr, "names", c.flags, nullptr, buffer, &size), c.status);
        EXPECT_EQ(size, c.size);
        if (c.status == ERROR_SUCCESS) {
            // The length is given because the text contains zeros. The question marks show that
            // nothing is written behind the five bytes.
            EXPECT_EQ(std::string(buffer, 8), std::string("a\0b\0\0???", 8));
        }
    }
}

TEST_F(RegistryTest, BadCallsGetErrorCodes) {
    const HKEY readable = Open(KEY_READ);
    const HKEY writable = Open(KEY_WRITE);
    const BYTE data[4] = {};
    DWORD size = 4;
    HKEY key;
    EXPECT_EQ(RegSetValueExA(readable, "x", 0, REG_DWORD, data, 4), ERROR_ACCESS_DENIED);
    EXPECT_EQ(RegSetValueExA(writable, "x", 0, REG_DWORD, nullptr, 4), ERROR_NOACCESS);
    // Stores the value, so that the refused query after it fails for want of read access and not
    // because nothing is there.
    EXPECT_EQ(RegSetValueExA(writable, "x", 0, REG_DWORD, data, 4), ERROR_SUCCESS);
    EXPECT_EQ(
        RegQueryValueExA(writable, "x", nullptr, nullptr, nullptr, &size), ERROR_ACCESS_DENIED);
    EXPECT_EQ(RegQueryValueExA(readable, "x", nullptr, nullptr, const_cast<BYTE*>(data), nullptr),
        ERROR_INVALID_PARAMETER);
    EXPECT_EQ(
        RegOpenKeyExA(HKEY_LOCAL_MACHINE, kKey, 0, KEY_READ, nullptr), ERROR_INVALID_PARAMETER);
    EXPECT_EQ(RegOpenKeyExA(nullptr, kKey, 0, KEY_READ, &key), ERROR_INVALID_HANDLE);

    EXPECT_EQ(RegCloseKey(readable), ERROR_SUCCESS);
    EXPECT_EQ(RegCloseKey(readable), ERROR_INVALID_HANDLE);
    EXPECT_EQ(
        RegQueryValueExA(readable, "x", nullptr, nullptr, nullptr, &size), ERROR_INVALID_HANDLE);
    // Only `writable` is still open: the failed calls left no handles behind.
    EXPECT_EQ(sim::CountOpenHandles(), 1u);
}

} // namespace
