#include "containers/chained.h"

#include <gmock/gmock.h>

#include <optional>
#include <vector>

namespace {

struct SThing : Ktl::CChained<SThing> {};

std::vector<const SThing*> All(const SThing* first) {
    std::vector<const SThing*> all;
    for (; first; first = first->GetNext())
        all.push_back(first);
    return all;
}

TEST(Chained, ElementsComeAndGoInAnyOrder) {
    SThing* first = nullptr;
    SThing older;
    std::optional<SThing> middle(std::in_place);
    SThing newer;
    for (SThing* thing : {&older, &*middle, &newer})
        thing->Join(first);
    EXPECT_THAT(All(first), testing::ElementsAre(&newer, &*middle, &older));

    middle.reset();
    EXPECT_THAT(All(first), testing::ElementsAre(&newer, &older));
    newer.Leave();
    newer.Leave();
    EXPECT_FALSE(newer.IsChained());
    EXPECT_THAT(All(first), testing::ElementsAre(&older));
    newer.Join(first);
    older.Leave();
    EXPECT_THAT(All(first), testing::ElementsAre(&newer));
}

} // namespace
