#include "services/debug_log.h"

#include "services/instrumentation_log.h"
#include "services/os_file.h"
#include "support/allocation_failures.h"
#include "support/machine.h"

namespace {

using Lines = std::vector<std::string>;

class DebugLogTest : public MachineTest {
protected:
    DebugLogTest() { ResetDebugSettings(); }
    ~DebugLogTest() override { debugSettings = nullptr; }

    static void Enable(EDebugComponent component, uint32_t levels) {
        debugSettings.load()->enabledComponents = 1u << static_cast<uint32_t>(component);
        debugSettings.load()->levelMasks[static_cast<uint32_t>(component)] = levels;
    }
};

TEST_F(DebugLogTest, AMessagePassesWithItsLevelAndThoseBelow) {
    struct {
        uint32_t mask;
        uint32_t level;
        bool isPrinted;
    } const cases[] = {
        {4, kDebugUrgent, true},
        {4, kDebugNormal, true},
        {4, kDebugDetail, true},
        {4, 8, false},
        {1, kDebugUrgent, true},
        {1, kDebugNormal, false},
        {8, 8, true},
        {0, ~0u, false},
    };
    for (const auto& c : cases) {
        Enable(EDebugComponent::D3d, c.mask);
        DebugPrintD3d(c.level, "%s %d", "answer", 42);
        DebugPrintUmd(c.level, "another component");
        EXPECT_EQ(sim::TakeDebuggerOutput(), c.isPrinted ? Lines{"TVRK D3D:  answer 42"} : Lines{})
            << c.mask << " " << c.level;
    }
}

TEST_F(DebugLogTest, EachComponentHasItsSwitchAndPrefix) {
    struct {
        EDebugComponent component;
        void (*print)(uint32_t, const char*, ...);
        const char* line;
    } const cases[] = {
        {EDebugComponent::UserModeDriver, DebugPrintUmd, "TVRK UMD:  x"},
        {EDebugComponent::SurfaceLayout, DebugPrintSarq, "TVRK SARQ:  x"},
        {EDebugComponent::D3d, DebugPrintD3d, "TVRK D3D:  x"},
        {EDebugComponent::Video, DebugPrintDxva, "TVRK DXVA:  x"},
        {EDebugComponent::HardwareLayer, DebugPrintDovr3D, "TVRK Dovr3D:  x"},
    };
    for (const auto& enabled : cases) {
        Enable(enabled.component, kDebugUrgent);
        for (const auto& c : cases)
            c.print(kDebugUrgent, "x");
        EXPECT_EQ(sim::TakeDebuggerOutput(), Lines{enabled.line});
    }

    ResetDebugSettings();
    EXPECT_EQ(debugSettings.load()->size, sizeof(SDebugSettings));
    for (const auto& c : cases)
        c.print(~0u, "x");
    EXPECT_EQ(sim::TakeDebuggerOutput(), Lines{});

    debugSettings = nullptr;
    DebugPrintD3d(kDebugDetail, "before any adapter");
    EXPECT_EQ(sim::TakeDebuggerOutput(), Lines{"TVRK D3D:  before any adapter"});
}

TEST_F(DebugLogTest, TheFileTakesThePlaceOfTheDebugger) {
    Enable(EDebugComponent::D3d, kDebugUrgent);
    debugSettings.load()->toFile = 1;
    DebugPrintD3d(kDebugUrgent, "100%%\n");
    DebugPrintD3d(kDebugUrgent, "x");
    EXPECT_EQ(sim::FileContent("tesk.log"), "TVRK D3D:  100%\r\nTVRK D3D:  x");
    EXPECT_EQ(sim::TakeDebuggerOutput(), Lines{});

    LogToFile("other.log", nullptr);
    EXPECT_EQ(sim::FileContent("other.log"), std::nullopt);
    LogToFile("other.log", "%s", std::string(1000, 'a').c_str());
    EXPECT_EQ(sim::FileContent("other.log"), std::string(1000, 'a'));
    EXPECT_EQ(sim::CountOpenHandles(), 0u);
}

TEST_F(DebugLogTest, WithoutMemoryTheLogSaysSoOrNothing) {
    Enable(EDebugComponent::D3d, kDebugUrgent);
    const uint32_t allocations =
        WithEachAllocationFailing([] { DebugPrintD3d(kDebugUrgent, "message"); });
    EXPECT_EQ(allocations, 2u);
    EXPECT_EQ(sim::TakeDebuggerOutput(),
        (Lines{"TVRK DEBUG:  Can not allocate print buffer\n", "TVRK D3D:  message"}));
}

// A log file that opens: it takes what it is given.
class COpenedFile : public D3d::OsFileNT {
public:
    COpenedFile() : OsFileNT(std::u16string(300, u'a')) { buffer_ = bytes_; }

    std::string written;

private:
    bool Open(const void*, uint32_t size) override {
        isOpen_ = fillCount_ + size <= sizeof bytes_;
        return isOpen_;
    }
    void Flush() override {
        written.append(bytes_, bytes_ + fillCount_);
        fillCount_ = 0;
    }

    uint8_t bytes_[8];
};

TEST_F(DebugLogTest, LogFileObjects) {
    COpenedFile file;
    EXPECT_EQ(file.GetPath(), std::u16string(255, u'a'));
    EXPECT_EQ(file.Write("12345678", 8), 8u);
    EXPECT_EQ(file.Write("123456789", 9), 0u);
    EXPECT_EQ(file.Write("9", 1), 1u);
    file.Close();
    EXPECT_EQ(file.written, "123456789");
    EXPECT_TRUE(file.IsGood());

    LogToOsFile("%s", std::string(300, 'a').c_str());
    EXPECT_EQ(sim::FileContent("orbin.log"), std::nullopt);
}

TEST_F(DebugLogTest, TheInstrumentationFiltersByLevelAndCategory) {
    EXPECT_TRUE(DebugFilterPass(2, 0));
    EXPECT_TRUE(DebugFilterPass(0xF0000002, 3));
    EXPECT_FALSE(DebugFilterPass(3, 0));
    EXPECT_FALSE(DebugFilterPass(1, 4));

    constexpr SInstrFilterChannel kChannel{1, 0x30050004};
    EXPECT_TRUE(kChannel.Passes(0x10040004));
    EXPECT_FALSE(kChannel.Passes(0x10040005));
    EXPECT_FALSE(kChannel.Passes(0x10020004));
    EXPECT_FALSE(kChannel.Passes(0x40040004));
    EXPECT_FALSE((SInstrFilterChannel{0, 0xF}).Passes(0));
}

TEST_F(DebugLogTest, TheNameOfTheInstrumentationIsTextNotFormat) {
    SetInstrName("100%s%n.exe");
    InstrPrint(2, "%d%%", 7);
    InstrPrint(3, "too much of a detail");
    EXPECT_EQ(sim::TakeDebuggerOutput(), Lines{"INSTR::100%s%n.exe: 7%"});

    const std::string longName(600, 'n');
    SetInstrName(longName.c_str());
    InstrPrint(1, "%d", 7);
    EXPECT_EQ(sim::TakeDebuggerOutput(), Lines{("INSTR::" + longName).substr(0, 511)});
    SetInstrName("");
}

} // namespace
