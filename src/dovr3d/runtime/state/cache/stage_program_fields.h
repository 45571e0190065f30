// The fields that the commands of all stages before the rasterizer take from their programs in the
// same way. A stage without a program gets the idle values.
#pragma once

#include "dovr3d/compiler/kernels/programs/kernel_program.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"

namespace Dovr3D {

template <typename Command>
void SetKernel(Command& stage, uint32_t offset) {
    stage.Set(Command::kKernel, offset);
    stage.Set(Command::kEnable, offset != 0);
}

template <typename Command>
void SetProgramFields(Command& stage, const CVorn6KernelProgram* program,
    const CVorn6PrivateStateProcessor& processor) {
    stage.Set(Command::kSingleFlow, program && program->IsSingleProgramFlow());
    stage.Set(Command::kPrefetchedSurfaces,
        processor.GetPrefetchedSurfaces(program ? program->GetBindingTableEntryCount() : 0));
    stage.Set(Command::kScratchSize,
        V6HDL::ScratchSizeCode(program ? program->GetScratchSpaceSize() : 0));
}

template <typename Command>
void SetUrbRead(Command& stage, const CVorn6KernelProgram* program, SRange<uint32_t> offsets,
    SRange<uint32_t> lengths) {
    stage.Set(Command::kUrbReadOffset, program ? offsets.Clamp(program->GetInputReadOffset()) : 0);
    stage.Set(Command::kUrbReadLength, program ? lengths.Clamp(program->GetInputReadLength()) : 1);
}

} // namespace Dovr3D
