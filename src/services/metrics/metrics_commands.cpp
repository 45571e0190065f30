/*
 * Carries out the commands of the performance tool on the shared metrics state. A request is
 * validated first, then dispatched by its first word, or by its second when the first names the
 * driver's own family; the handler reads its arguments by word index and writes its answer from
 * word 1 or later. The status is finally translated into the result in word 0 and the returned
 * number. The handlers take no lock themselves: they rely on the one that RunMetricsCommand holds,
 * and on the sizes, hook and references that validation has checked.
 */
#include "services/metrics/metrics_commands.h"

#include <algorithm>
#include <iterator>

#include "services/metrics/counter_register_lists.h"
#include "services/metrics/instrumentation_hook.h"
#include "services/metrics/metrics_command_record.h"
#include "services/metrics/metrics_state.h"
#include "services/process_identity.h"

namespace {

using enum EMetricsStatus;

// Maps the file that is there, or makes a new one.
template <class Map>
bool MapOrCreate(Map map) {
    // The second call is made only when the first fails, so a file that can be opened is not
    // replaced.
    return map(EFileCreation::OpenExisting) || map(EFileCreation::CreateAlways);
}

// Idle has to be written while the configuration is still mapped, since closing it takes the view
// away. Without a configuration the other steps run all the same.
void StopCollection() {
    if (SMetricsConfigurationFile* configuration = metricsState.GetConfiguration())
        WriteShared(configuration->state, ECollectionState::Idle);
    metricsState.CloseConfiguration();
    UnmapFileView(metricsState.dataFile);
    metricsState.DeleteStatistics();
}

EMetricsStatus SetCollection(const CCommandInput& input, CCommandOutput& output) {
    constexpr uint32_t kFolder = 2;
    // A collection that is still going on ends here in either case, so setting a new folder never
    // leaves files of the old one mapped.
    StopCollection();
    if (input.GetWord(1) == 0)
        return Success;

    char16_t folder[CCommandOutput::kPathLength];
    input.Read(kFolder, folder);
    metricsState.SetFolder(FieldText(folder));
    if (!MapOrCreate([](EFileCreation creation) { return metricsState.MapData(creation); }))
        return FileNotFound;
    // An existing file is started afresh just like a new one.
    WriteNewFile(*static_cast<SMetricsDataFile*>(metricsState.dataFile.view));
    if (!MapOrCreate(
            [](EFileCreation creation) { return metricsState.MapConfiguration(creation); })) {
        // Undone so that a failure doesn't leave the data file mapped without its configuration.
        UnmapFileView(metricsState.dataFile);
        return FileNotFound;
    }
    // A path takes 1024 * 2 / 4 = 512 words, so the first begins at word 1 and the second at word
    // 513.
    output.WritePath(1, metricsState.GetConfigurationPath().GetView());
    output.WritePath(1 + CCommandOutput::kPathWords, metricsState.GetDataPath().GetView());
    return Success;
}

// Needs a mapped configuration, as the pointer is used untested; the command's rule asks for an
// active hook.
EMetricsStatus StartStatistics(const CCommandInput& input, CCommandOutput& output) {
    constexpr uint32_t kPath = 2;
    SMetricsConfigurationFile& configuration = *metricsState.GetConfiguration();
    const uint32_t processId = input.GetWord(1);
    // Changing covers the time in which the statistics file and the target don't yet belong
    // together. Collecting is written last, when both are in place.
    WriteShared(configuration.state, ECollectionState::Changing);
    if (!MapOrCreate([=](EFileCreation creation) {
            return metricsState.MapStatistics(processId, creation);
        })) {
        // Without this the state would stay at Changing although nothing is being set up any more.
        WriteShared(configuration.state, ECollectionState::Idle);
        return FileNotFound;
    }
    WriteShared(configuration.targetProcess, processId);
    WriteShared(configuration.state, ECollectionState::Collecting);
    output.WritePath(kPath, metricsState.GetStatisticsPath().GetView());
    return Success;
}

// The target closes its own view of the file when it next records something.
EMetricsStatus StopStatistics() {
    WriteShared(metricsState.GetConfiguration()->state, ECollectionState::Stopping);
    metricsState.DeleteStatistics();
    return Success;
}

EMetricsStatus SetOverride(const CCommandInput& input) {
    const uint32_t index = input.GetWord(1);
    // The index comes from the tool and selects an element of an array in the mapped file, so it
    // is checked before use.
    if (index >= kMetricsOverrideCount)
        return InvalidData;
    SMetricsConfigurationFile& configuration = *metricsState.GetConfiguration();
    uint32_t& word = IsOverridePerProcess(static_cast<EMetricsOverride>(index))
                         ? configuration.targetOverrides[index]
                         : configuration.overrideRequests[index];
    // A request to switch off carries kOverrideChanged too, which tells it from a word without a
    // request.
    WriteShared(word, (input.GetWord(2) ? kOverrideOn : 0) | kOverrideChanged);
    return Success;
}

// The list ends with the record or with a register 0.
EMetricsStatus InstallCounters(const CCommandInput& input) {
    constexpr uint32_t kFirstGeneration = 256;
    constexpr uint32_t kLastGeneration = 65535;
    SRegisterPair pairs[SCounterConfiguration::kMaxPairs];
    input.Read(1, pairs);
    // Gathered apart from the state, so a list that is refused halfway leaves the installed
    // counters as they were.
    SCustomCounters installed;
    for (const SRegisterPair& pair : pairs) {
        if (pair.offset == 0)
            break;
        if (!IsCounterRegister(metricsState.counterArchitecture, pair.offset))
            return InvalidRegister;
        // Skipped without an error, and without using up room in the list.
        if (IsDriverCounterRegister(pair.offset))
            continue;
        // Asked only when one more pair is to be stored, so a list of exactly kMaxPairs is
        // accepted.
        if (installed.pairCount == SCustomCounters::kMaxPairs)
            return InvalidData;
        installed.pairs[installed.pairCount++] = pair;
    }
    const uint32_t generation = metricsState.customCounters.generation;
    // The first installation gets 256, the next 257, and after 65535 it starts again at 256.
    // Successive installations thus differ, and none has a number below 256.
    installed.generation =
        generation == 0 || generation == kLastGeneration ? kFirstGeneration : generation + 1;
    metricsState.customCounters = installed;
    return Success;
}

EMetricsStatus AskDriver(const CCommandInput& input, CCommandOutput& output) {
    SMetricsCommand14Answer answer;
    // The 64-bit argument has its low half in word 4 and its high half in word 5; words that the
    // record lacks read as 0.
    if (!SendMetricsCommand14(input.GetLongWord(4), answer))
        return NoAnswer;
    output.Write(1, answer);
    return Success;
}

// Armed counters run when they are told to.
EMetricsStatus ArmSampling(const CCommandInput& input, CCommandOutput& output) {
    // Counters that are running fall back to Armed, too; only RunSampling sets them going again.
    metricsState.samplingState = input.GetWord(1) ? ESamplingState::Armed : ESamplingState::Off;
    metricsState.settings.samplingValue = input.GetWord(2);
    output.Write(1, metricsState.samplingState);
    output.Write(2, metricsState.settings.samplingValue);
    return Success;
}

EMetricsStatus RunSampling(const CCommandInput& input, CCommandOutput& output) {
    // Counters have to be armed first. Word 1 then switches between Running and Armed, so this
    // command can't turn sampling off.
    if (metricsState.samplingState == ESamplingState::Off)
        return NotReady;
    metricsState.samplingState = input.GetWord(1) ? ESamplingState::Running : ESamplingState::Armed;
    output.Write(1, metricsState.samplingState);
    return Success;
}

EMetricsStatus StoreFirstRegisters(const CCommandInput& input) {
    const uint32_t count = input.GetWord(1);
    auto& registers = metricsState.settings.registers[0];
    // Checked before the first store, so an excessive count changes nothing. A smaller count than
    // the array holds leaves the registers behind it at their old values.
    if (count > std::size(registers))
        return InvalidData;
    for (uint32_t i = 0; i < count; ++i)
        registers[i] = input.GetWord(2 + i);
    return Success;
}

EMetricsStatus StoreSecondRegisters(const CCommandInput& input) {
    constexpr uint32_t kAtOnce = SMetricsSettings::kRegistersAtOnce;
    const uint32_t group = input.GetWord(1);
    auto& registers = metricsState.settings.registers[1];
    // Comparing the group rather than the register keeps the product below from overflowing. Group
    // 2 fills registers 2 * kAtOnce to 3 * kAtOnce - 1.
    if (group >= std::size(registers) / kAtOnce)
        return InvalidData;
    for (uint32_t i = 0; i < kAtOnce; ++i)
        registers[group * kAtOnce + i] = input.GetWord(2 + i);
    return Success;
}

EMetricsStatus StoreSamplingValue(const CCommandInput& input, CCommandOutput& output) {
    metricsState.settings.samplingValue = input.GetWord(1);
    // Six words behind the result make 4 + 6 * 4 = 28 bytes, the least output size in the
    // command's rule.
    const uint32_t answer[] = {static_cast<uint32_t>(metricsState.samplingState),
        metricsState.settings.samplingValue, metricsState.counterShift, metricsState.counterUnit,
        metricsState.settings.stream.mode, metricsState.settings.stream.size};
    output.Write(1, answer);
    return Success;
}

EMetricsStatus Execute(
    EMetricsCommand command, const CCommandInput& input, CCommandOutput& output) {
    SMetricsSettings& settings = metricsState.settings;
    switch (command) {
    case EMetricsCommand::SetCollection:
        return SetCollection(input, output);
    case EMetricsCommand::CountReference:
        metricsState.CountReference(input.GetWord(1));
        return Success;
    case EMetricsCommand::StartStatistics:
        return StartStatistics(input, output);
    case EMetricsCommand::StopStatistics:
        return StopStatistics();
    case EMetricsCommand::SetOverride:
        return SetOverride(input);
    case EMetricsCommand::StoreCounters:
        // Reading zeroes whatever the record doesn't cover, so no old setting survives in part.
        input.Read(2, settings.counters);
        return Success;
    case EMetricsCommand::StoreFirstRegisters:
        return StoreFirstRegisters(input);
    case EMetricsCommand::InstallCounters:
        return InstallCounters(input);
    case EMetricsCommand::AskDriver:
        return AskDriver(input, output);
    case EMetricsCommand::ArmSampling:
        return ArmSampling(input, output);
    case EMetricsCommand::RunSampling:
        return RunSampling(input, output);
    case EMetricsCommand::StoreSampling:
        input.Read(1, settings.sampling);
        return Success;
    case EMetricsCommand::StoreStream:
        input.Read(1, settings.stream);
        return Success;
    case EMetricsCommand::StoreSecondRegisters:
        return StoreSecondRegisters(input);
    case EMetricsCommand::StoreSamplingValue:
        return StoreSamplingValue(input, output);
    }
    // Reached by commands that have a rule but no case: number 8, for one, passes validation and
    // ends here.
    return NotSupported;
}

void ReadState(CCommandOutput& output) {
    SCollectionState state{};
    state.processId = GetInstrProcessId();
    // The copy writes no terminator. Leaving out the last character keeps the zero there from the
    // initialization, however long the folder's path is.
    metricsState.folder.GetView().copy(state.folder, std::size(state.folder) - 1);
    state.isActive = IsHookActive();
    state.isAllowed = IsInstrAllowed();
    state.isReferenced = metricsState.referenceCount > 0;
    output.Write(2, state);
}

EMetricsStatus ReadRegisterList(const CCommandInput& input, CCommandOutput& output) {
    constexpr uint32_t kCustomSet = 0;
    // The configuration starts at word 2, and the sampling state and shift follow directly behind
    // it.
    constexpr uint32_t kSampling = 2 + sizeof(SCounterConfiguration) / sizeof(uint32_t);
    SCounterConfiguration configuration{};
    configuration.metricsSet = input.GetWord(2);
    if (configuration.metricsSet == kCustomSet) {
        const SCustomCounters& custom = metricsState.customCounters;
        configuration.generation = custom.generation;
        // The control register takes the first place, so 5 custom pairs give a count of 6 and fill
        // places 1 to 5. It can't occur twice, since InstallCounters leaves it out of the custom
        // pairs.
        configuration.pairCount = custom.pairCount + 1;
        configuration.pairs[0] = {kCounterControlRegister, 0};
        std::copy_n(custom.pairs, custom.pairCount, configuration.pairs + 1);
    } else if (!FillRegisterList(metricsState.counterArchitecture, metricsState.counterVariant,
                   configuration.metricsSet, configuration)) {
        return InvalidData;
    }
    output.Write(2, configuration);
    output.Write(kSampling, metricsState.samplingState);
    output.Write(kSampling + 1, metricsState.counterShift);
    return Success;
}

EMetricsStatus LearnArchitecture(CCommandOutput& output) {
    constexpr uint32_t kUnit3 = 1280;
    constexpr uint32_t kLaterUnit = 160;
    metricsState.LearnArchitecture(nullptr);
    const uint32_t architecture = metricsState.counterArchitecture;
    if (architecture == kUnknownArchitecture)
        return NoAnswer;
    // Architectures below 3 leave the unit as it was.
    if (architecture == kCounterArchitecture3)
        metricsState.counterUnit = kUnit3;
    else if (architecture == kCounterArchitecture4 || architecture == kCounterArchitecture5)
        metricsState.counterUnit = kLaterUnit;
    output.Write(2, architecture);
    output.Write(3, metricsState.counterVariant);
    return Success;
}

EMetricsStatus Execute(
    EMetricsSubcommand subcommand, const CCommandInput& input, CCommandOutput& output) {
    const SMetricsSettings& settings = metricsState.settings;
    switch (subcommand) {
    case EMetricsSubcommand::ReadState:
        ReadState(output);
        return Success;
    case EMetricsSubcommand::ReadRegisterList:
        return ReadRegisterList(input, output);
    case EMetricsSubcommand::LearnArchitecture:
        return LearnArchitecture(output);
    case EMetricsSubcommand::CountReference:
        // The argument is in word 2 here, because word 1 holds the subcommand; the command of the
        // same name has it in word 1.
        metricsState.CountReference(input.GetWord(2));
        output.Write(3, settings.counters);
        return Success;
    case EMetricsSubcommand::ReadSampling:
        output.Write(1, settings.sampling);
        return Success;
    case EMetricsSubcommand::ReadStream:
        output.Write(1, settings.stream);
        return Success;
    case EMetricsSubcommand::ReadRegisters:
        output.Write(2, settings.registers);
        return Success;
    }
    return NotSupported;
}

EMetricsStatus Execute(const SMetricsRequest& request) {
    const CCommandInput input(request.input);
    CCommandOutput output(request.output);
    const uint32_t command = input.GetWord(0);
    // Both numberings start low and overlap, so the first word must settle the family before the
    // number is read as one or the other.
    return command == kInstrCommandFamily
               ? Execute(static_cast<EMetricsSubcommand>(input.GetWord(1)), input, output)
               : Execute(static_cast<EMetricsCommand>(command), input, output);
}

// What the tool is told of a status.
struct SAnswer {
    uint32_t result;
    int32_t returned;
};

// The number returned is -1 only when the command is unknown, unsupported or too short. Other
// failures return 1 like a success and show only in the result. NotAllowed, NotReady and
// FileNotFound share the default and can't be told apart.
constexpr SAnswer Translate(EMetricsStatus status) {
    switch (status) {
    case Success:
        return {0, 1};
    case InvalidCommand:
    case NotSupported:
    case BufferTooSmall:
        return {1, -1};
    case InvalidData:
        return {7, 1};
    case NoAnswer:
        return {3, 1};
    case InvalidRegister:
        return {4, 1};
    default:
        return {1, 1};
    }
}

} // namespace

int32_t RunMetricsCommand(const SMetricsRequest& request) {
    // Held from validation to the answer, so the state that was checked is the state the handler
    // works on.
    std::lock_guard lock(metricsMutex);
    metricsState.InitializeOnce();
    EMetricsStatus status = ValidateMetricsCommand(request);
    if (status == Success)
        status = Execute(request);
    const SAnswer answer = Translate(status);
    // Written on failure, too, even for BufferTooSmall: the output cuts off what doesn't fit, so a
    // buffer of 2 bytes gets only 2 bytes of the result.
    CCommandOutput(request.output).Write(0, answer.result);
    return answer.returned;
}
