#include "media/hw/kernels/rules.h"

#include <algorithm>
#include <numeric>

namespace Media {

namespace {

using Pairs = std::span<const MediaKernelRule>;

// Takes the leading pairs whose opcodes lie in the range, with their data, off `rest`. Where the
// data is cut short, there are none.
Pairs TakePairs(Pairs& rest, uint16_t first, uint16_t last) {
    size_t count = 0;
    while (count < rest.size() && uint16_t(rest[count].op) >= first &&
           uint16_t(rest[count].op) <= last) {
        const MediaKernelRule pair = rest[count++];
        if (pair.op == ERuleOp::ConditionData || pair.op == ERuleOp::Patch)
            count += uint16_t(pair.operand);
    }
    if (count > rest.size())
        return rest = {};
    return std::exchange(rest, rest.subspan(count)).first(count);
}

} // namespace

template <class Visit>
bool CRuleIndex::ForEachRule(Pairs table, bool isSecondary, Visit visit) {
    while (!table.empty() && table[0].op != ERuleOp::End) {
        if (table.size() < 2 || table[0].op != ERuleOp::Rule || table[1].op != ERuleOp::IfState ||
            table[1].operand < 0)
            return false;
        SIndexedRule rule;
        rule.precedence = isSecondary ? rule.kSecondary : table[0].operand;
        const uint32_t run = std::min<uint32_t>(table[1].operand, kRunCount - 1);
        table = table.subspan(2);
        rule.conditions = TakePairs(table, 0, 0x1FF);
        rule.actions = TakePairs(table, 0x200, 0x3FF);
        if (rule.actions.empty())
            return false;
        visit(run * kRankCount + (rule.precedence == 255 ? 0 : rule.precedence ? 1 : 2), rule);
    }
    return true;
}

bool CRuleIndex::Build(Pairs primary, Pairs secondary) {
    const auto forAll = [&](auto visit) {
        return ForEachRule(primary, false, visit) && ForEachRule(secondary, true, visit);
    };
    starts_ = {};
    auto next = starts_;
    if (!forAll([&](uint32_t place, const SIndexedRule&) { ++next[place + 1]; }))
        return false;
    std::partial_sum(next.begin(), next.end(), next.begin());
    if (!rules_.Allocate(next.back()))
        return false;
    starts_ = next;
    return forAll([&](uint32_t place, const SIndexedRule& rule) { rules_[next[place]++] = rule; });
}

std::span<const SIndexedRule> CRuleIndex::GetRules(uint32_t state) const {
    const uint32_t first = std::min(state, kRunCount - 1) * kRankCount;
    return {rules_.data() + starts_[first], rules_.data() + starts_[first + kRankCount]};
}

} // namespace Media
