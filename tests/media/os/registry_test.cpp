/*
 * Exercises registry access at three levels against a simulated registry: single numbers with a
 * default, values and lists of any type, and a watch that keeps the media settings current.
 * Missing keys are remembered until MediaOs_ForgetUnusableKeys is called, so a key created later
 * goes unseen until then. Settings change only when the watch is polled. Several tests count open
 * handles at the end to show that nothing stays open.
 */
#include <gmock/gmock.h>

#include <array>
#include <bit>
#include <string>
#include <vector>

#include "media/os/dxva_registry.h"
#include "media/os/media_settings.h"
#include "media/os/registry_values.h"
#include "platform/results.h"
#include "support/machine.h"

namespace Media {
namespace {

using namespace std::string_view_literals;

class MediaRegistry : public MachineTest {
protected:
    // The memory of missing keys outlives a single test, so it is cleared here to keep tests
    // independent of their order.
    MediaRegistry() { MediaOs_ForgetUnusableKeys(); }

    static void Choose(const char* name, DWORD value) {
        sim::SetRegistryValue(HKEY_CURRENT_USER, kMediaSettingsPath, name, value);
    }
    static HRESULT StoreAndRead(DWORD type, std::string_view bytes, SRegistryValue& value) {
        sim::SetRegistryValue(HKEY_CURRENT_USER, "Key", "Name", type,
            {reinterpret_cast<const BYTE*>(bytes.data()), bytes.size()});
        // Built anew for each call, so nothing read earlier remains in it.
        value = {.name = "Name", .type = type};
        return RegReadValue({HKEY_CURRENT_USER, "Key"}, value);
    }
};

TEST_F(MediaRegistry, LetsTheUsersSwitchWinAndGivesUpOnAMissingKey) {
    sim::SetRegistryValue(HKEY_LOCAL_MACHINE, kMachineKeyPath, "Switch", 2);
    EXPECT_EQ(MediaOs_ReadRegistryDword("Switch", 9, kUserKey | kMachineKey), 2u);
    EXPECT_EQ(MediaOs_ReadRegistryDword("Other", 9, kUserKey | kMachineKey), 9u);
    sim::SetRegistryValue(HKEY_CURRENT_USER, kUserKeyPath, "Switch", 1);
    // The user's key was found missing by the first read and is not tried again, so the machine's
    // 2 still wins. After forgetting, the user's 1 takes precedence.
    EXPECT_EQ(MediaOs_ReadRegistryDword("Switch", 9, kUserKey | kMachineKey), 2u);
    MediaOs_ForgetUnusableKeys();
    EXPECT_EQ(MediaOs_ReadRegistryDword("Switch", 9, kUserKey | kMachineKey), 1u);
    EXPECT_EQ(sim::CountOpenHandles(), 0u);
}

TEST_F(MediaRegistry, AValueThatIsTooLongLeavesTheDefault) {
    const auto set = [](const char* key, const char* name) {
        sim::SetRegistryValue(
            HKEY_CURRENT_USER, key, name, REG_BINARY, std::array<BYTE, 9>{1, 2, 3});
    };
    set(kUserKeyPath, "Switch");
    EXPECT_EQ(MediaOs_ReadRegistryDword("Switch", 9, kUserKey), 9u);
    uint32_t number = 7;
    // Success does not mean that a number was stored: the nine bytes do not fit, and the variable
    // keeps its 7. Callers have to set their default beforehand.
    EXPECT_TRUE(MediaOs_RegReadDword(HKEY_CURRENT_USER, kUserKeyPath, "Switch", number));
    EXPECT_EQ(number, 7u);
    set(kMediaSettingsPath, "SatFactorRed");
    MediaSettingsWatch watch;
    watch.Poll();
    EXPECT_EQ(watch.Get().SatFactorRed, 160);
}

TEST_F(MediaRegistry, SettingsFollowEachChange) {
    Choose("SatFactorRed", 0x10007);
    {
        MediaSettingsWatch watch;
        // The stored value is not seen before the first Poll, so the default of 160 still holds.
        EXPECT_EQ(watch.Get().SatFactorRed, 160);
        EXPECT_TRUE(watch.Poll());
        // Only the low 16 bits of 0x10007 are kept, which gives 7.
        EXPECT_EQ(watch.Get().SatFactorRed, 7);
        EXPECT_EQ(watch.Get().SatFactorGreen, 160);
        for (float hue : {30.0f, -45.0f}) {
            EXPECT_FALSE(watch.Poll());
            // The hue is a float whose bits are stored in a DWORD, so it must not be converted as
            // a number.
            Choose("ProcAmpHue", std::bit_cast<DWORD>(hue));
            EXPECT_TRUE(watch.Poll());
            EXPECT_EQ(watch.Get().ProcAmpHue, hue);
        }
        // Changes to other settings do not count; only the switch for film mode raises this.
        EXPECT_FALSE(watch.TakeFilmModeChange());
        Choose("EnableFMD", 0);
        watch.Poll();
        EXPECT_TRUE(watch.TakeFilmModeChange());
    }
    EXPECT_EQ(sim::CountOpenHandles(), 0u);
    Choose("EnableFMD", 1); // reaches no watch that is gone
}

TEST_F(MediaRegistry, NobodyWaitsForTheThreadOfAWatchThatEndedWithTheProcess) {
    Choose("SatFactorRed", 1);
    MediaSettingsWatch watch;
    watch.Poll();
    // The watch is still alive here. Its destructor runs after the simulated process has ended and
    // must return without waiting for the thread.
    sim::EndProcess();
}

TEST_F(MediaRegistry, ReadsListsAndRefusesWhatIsTooLongOrHasHoles) {
    SRegistryValue value;
    // The sv suffix keeps the embedded zeros, which would otherwise end the text after the first
    // entry.
    ASSERT_EQ(StoreAndRead(REG_MULTI_SZ, "one\0two\0\0"sv, value), S_OK);
    std::vector<std::string> texts;
    value.ForEachText([&](std::string_view text) { texts.emplace_back(text); });
    EXPECT_THAT(texts, testing::ElementsAre("one", "two"));
    // An empty text inside the list would look like its end, so the whole value is refused.
    EXPECT_EQ(StoreAndRead(REG_MULTI_SZ, "one\0\0two\0\0"sv, value), E_FAIL);
    EXPECT_EQ(StoreAndRead(REG_BINARY, std::string(2048, 'x'), value), S_OK);
    EXPECT_EQ(StoreAndRead(REG_BINARY, std::string(2049, 'x'), value), E_FAIL);

    SRegistryPath path;
    // A path needs a subkey after the root, and the root's name must match in case.
    EXPECT_EQ(RegSplitPath("HKEY_CURRENT_USER\\", path), E_FAIL);
    EXPECT_EQ(RegSplitPath("hkey_current_user\\Key", path), E_FAIL);
    ASSERT_EQ(RegSplitPath("HKEY_LOCAL_MACHINE\\A\\B", path), S_OK);
    EXPECT_STREQ(path.subkey, "A\\B");
}

TEST_F(MediaRegistry, ReadsBackWhatItWritesIntoKeysThatExist) {
    const SRegistryPath path = {HKEY_CURRENT_USER, "Key"};
    SRegistryValue values[] = {{"Small", REG_DWORD}, {"Large", REG_QWORD}, {"Text", REG_SZ}};
    for (SRegistryValue& value : values) {
        ASSERT_TRUE(value.data.Allocate(value.type == REG_QWORD ? 8 : 4));
        // The literal's four bytes, its terminator included, just fill the short values. The upper
        // half of the eight-byte one must already be zero for it to read as 0x636261.
        std::ranges::copy("abc", value.data.begin());
    }
    uint32_t small = 1;
    uint64_t large = 1;
    char text[4];
    // Writing does not create the key, so this and the two calls below fail until it exists.
    EXPECT_EQ(RegWriteValues(path, values), E_FAIL);
    EXPECT_FALSE(MediaOs_RegWriteDword(path.root, path.subkey, "Small", 5));
    EXPECT_FALSE(MediaOs_RegReadQword(path.root, path.subkey, "Large", large));

    sim::CreateRegistryKey(path.root, path.subkey);
    EXPECT_EQ(RegWriteValues(path, values), S_OK);
    EXPECT_TRUE(MediaOs_RegReadDword(path.root, path.subkey, "Small", small));
    EXPECT_TRUE(MediaOs_RegReadQword(path.root, path.subkey, "Large", large));
    EXPECT_EQ(small, 0x636261u);
    EXPECT_EQ(large, 0x636261u);
    EXPECT_TRUE(MediaOs_RegReadShortString(path.root, path.subkey, "Text", text));
    EXPECT_STREQ(text, "abc");
    // Numbers are not accepted as text, and the failed reads leave the earlier "abc" in place.
    EXPECT_FALSE(MediaOs_RegReadShortString(path.root, path.subkey, "Small", text));
    EXPECT_FALSE(MediaOs_RegReadShortString(path.root, path.subkey, "Large", text));
    EXPECT_STREQ(text, "abc");

    EXPECT_TRUE(MediaOs_RegWriteDword(path.root, path.subkey, "Small", 5));
    ASSERT_EQ(RegReadValue(path, values[0]), S_OK);
    EXPECT_EQ(values[0].GetNumber(), 5u);
}

} // namespace
} // namespace Media
