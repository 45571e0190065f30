// Holds an object that a creator made for a generation.
#pragma once

#include <gtest/gtest.h>

#include "containers/release.h"
#include "services/platform_descriptor.h"
#include "services/result.h"

namespace Dovr3D {

constexpr SPlatformDescriptor PlatformOf(uint32_t generation) {
    return {.productCode = 0,
        .word1 = 0,
        .word2 = 0,
        .renderCoreGeneration = generation,
        .word4 = 0,
        .word5 = 0};
}

inline constexpr uint32_t kEUGenerations[] = {kGeneration6, kGeneration7, kGeneration7_5};

template <class Class>
class CCreated {
public:
    explicit CCreated(uint32_t generation) {
        // ASSERT_EQ can't be used in a constructor because it returns from the function, so a
        // failed Create is reported and the test goes on.
        EXPECT_EQ(Class::Create(PlatformOf(generation), object_), kSuccess);
    }
    // The destructor releases the object, so a copy would release it a second time.
    CCreated(const CCreated&) = delete;
    ~CCreated() { SafeRelease(object_); }

    Class* operator->() const { return object_; }
    Class& operator*() const { return *object_; }

private:
    Class* object_ = nullptr;
};

} // namespace Dovr3D
