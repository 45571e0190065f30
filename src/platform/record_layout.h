// How a record that others read or write keeps its layout: its size, and where each member lies.
//
//   TESK_LAYOUT(D3DDDICB_UNLOCK, 16, (NumAllocations, 0), (phAllocations, 8));
//
// TESK_TABLE does the same for a table of functions, and counts in slots.
#pragma once

#include <cstddef>

#define TESK_LAYOUT(Record, size, ...)       \
    static_assert(sizeof(Record) == (size)); \
    __VA_OPT__(TESK_REPEAT(TESK_HOLD_MEMBER(Record, 1, __VA_ARGS__)))
#define TESK_TABLE(Record, count, ...)                        \
    static_assert(sizeof(Record) == (count) * sizeof(void*)); \
    TESK_REPEAT(TESK_HOLD_MEMBER(Record, sizeof(void*), __VA_ARGS__))

#define TESK_HOLD_MEMBER(Record, unit, member, ...)                                           \
    static_assert(offsetof(Record, TESK_NAME_OF member) == (unit) * (TESK_OFFSET_OF member)); \
    __VA_OPT__(TESK_HOLD_NEXT_MEMBER TESK_PARENTHESES(Record, unit, __VA_ARGS__))
#define TESK_HOLD_NEXT_MEMBER() TESK_HOLD_MEMBER
#define TESK_PARENTHESES ()
#define TESK_NAME_OF(name, offset) name
#define TESK_OFFSET_OF(name, offset) offset

// A macro cannot call itself, but its result can be searched for macros again. TESK_REPEAT does
// that up to 256 times, which is the limit for the members of a record.
#define TESK_REPEAT(...) TESK_REPEAT_64(TESK_REPEAT_64(TESK_REPEAT_64(TESK_REPEAT_64(__VA_ARGS__))))
#define TESK_REPEAT_64(...) \
    TESK_REPEAT_16(TESK_REPEAT_16(TESK_REPEAT_16(TESK_REPEAT_16(__VA_ARGS__))))
#define TESK_REPEAT_16(...) TESK_REPEAT_4(TESK_REPEAT_4(TESK_REPEAT_4(TESK_REPEAT_4(__VA_ARGS__))))
#define TESK_REPEAT_4(...) TESK_REPEAT_1(TESK_REPEAT_1(TESK_REPEAT_1(TESK_REPEAT_1(__VA_ARGS__))))
#define TESK_REPEAT_1(...) __VA_ARGS__
