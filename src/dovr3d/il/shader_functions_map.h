// The functions of a shader, by position and by number.
//
// The map holds one reference to each function. The main program can't be found by number: its
// number could be that of a label.
#pragma once

#include <cstdint>

#include "containers/hash_table.h"
#include "dovr3d/il/shader_function.h"

namespace Dovr3D {

class CShaderFunctionsMap : public Ktl::CObject<CAllocator> {
public:
    // No caller reaches this.
    static uint32_t Create(CShaderFunctionsMap*& out) { return CreateObject(out); }
    CShaderFunctionsMap() : positions_(kBucketCount) {}
    ~CShaderFunctionsMap() override;
    uint32_t Initialize() { return kSuccess; }

    // Puts the function behind the others. On failure the map is as it was.
    uint32_t AddFunction(CShaderFunction* function);
    uint32_t GetFunctionCount() const { return functions_.GetSize(); }
    // Null past the last function.
    CShaderFunction* GetFunction(uint32_t position) const {
        return functions_.IsValidIndex(position) ? functions_.GetElement(position) : nullptr;
    }
    // Null when no function has the number; of several the one that was added last.
    CShaderFunction* FindFunction(uint32_t number) const;

private:
    static constexpr uint32_t kBucketCount = 53;

    Ktl::CHashTable<uint32_t, uint32_t, CAllocator> positions_;
    Ktl::CDynamicArray<CShaderFunction*, CAllocator> functions_;
};

} // namespace Dovr3D
