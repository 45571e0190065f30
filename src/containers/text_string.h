// The text that the disassembler and the dumps build piece by piece.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstring>

#include "containers/object.h"

namespace Ktl {

// Owns its text, which is null until something was stored. No operation reports a failure. When
// memory runs out Set and Format leave no text, so test GetText() where it matters; an append
// leaves the text as it was. A null argument changes nothing; every argument may point into the
// string itself.
template <class Allocator>
class CString : public CObject<Allocator> {
public:
    CString() = default;
    explicit CString(const char* text) { Set(text); }
    CString(const CString& other) : CObject<Allocator>(other) { Set(other.text_); }
    ~CString() override { Allocator::FreeStorage(text_); }

    CString& operator=(const CString&) = delete;
    CString& operator=(const char* text) {
        Set(text);
        return *this;
    }

    void Set(const char* text);
    void Append(const char* text);
    [[gnu::format(printf, 2, 3)]] void Format(const char* format, ...);
    [[gnu::format(printf, 2, 3)]] void AppendFormat(const char* format, ...);

    const char* GetText() const { return text_; }
    // Bytes before the terminating zero.
    uint64_t GetLength() const { return length_; }
    // Bytes that the text may take before it moves, the terminating zero included.
    uint64_t GetCapacity() const { return capacity_; }

private:
    // The first text is stored in its exact size; one that has to move for an append will grow
    // again.
    static constexpr uint64_t kGrowthStep = 128;

    // Formatted text is first written behind the terminating zero and then moved onto it, so that
    // the arguments stay whole while they are read. That takes one byte more than the text will.
    static constexpr uint64_t kSpareByte = 1;

    static char* Allocate(uint64_t capacity) {
        return static_cast<char*>(Allocator::AllocateStorage(capacity + kSpareByte));
    }
    // Puts a new text in place of the old one, which is freed last, because the new one may have
    // been made from it.
    void Replace(char* text, uint64_t capacity, uint64_t length) {
        Allocator::FreeStorage(text_);
        text_ = text;
        capacity_ = capacity;
        length_ = length;
    }
    void FormatArguments(const char* format, va_list arguments);
    void AppendArguments(const char* format, va_list arguments);

    char* text_ = nullptr;
    uint64_t length_ = 0;
    uint64_t capacity_ = 0;
};

template <class Allocator>
void CString<Allocator>::Set(const char* text) {
    if (!text)
        return;
    const uint64_t length = std::strlen(text);
    char* block = Allocate(length + 1);
    if (!block)
        return Replace(nullptr, 0, 0);
    std::memcpy(block, text, length + 1);
    Replace(block, length + 1, length);
}

template <class Allocator>
void CString<Allocator>::Append(const char* text) {
    if (!text)
        return;
    if (!text_)
        return Set(text);
    const uint64_t added = std::strlen(text);
    const uint64_t need = length_ + added + 1;
    if (need <= capacity_) {
        std::memcpy(text_ + length_, text, added);
        length_ += added;
        text_[length_] = 0;
        return;
    }
    char* block = Allocate(need + kGrowthStep);
    if (!block)
        return;
    std::memcpy(block, text_, length_);
    std::memcpy(block + length_, text, added);
    block[length_ + added] = 0;
    Replace(block, need + kGrowthStep, length_ + added);
}

template <class Allocator>
void CString<Allocator>::Format(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    if (format)
        FormatArguments(format, arguments);
    va_end(arguments);
}

template <class Allocator>
void CString<Allocator>::AppendFormat(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    if (format && text_)
        AppendArguments(format, arguments);
    else if (format)
        FormatArguments(format, arguments);
    va_end(arguments);
}

template <class Allocator>
void CString<Allocator>::FormatArguments(const char* format, va_list arguments) {
    va_list measured;
    va_copy(measured, arguments);
    const int length = std::vsnprintf(nullptr, 0, format, measured);
    va_end(measured);
    if (length < 0)
        return;
    const uint64_t capacity = uint64_t(length) + 1;
    char* block = Allocate(capacity);
    if (!block)
        return Replace(nullptr, 0, 0);
    std::vsnprintf(block, capacity, format, arguments);
    // The length is measured, not taken from the formatter: a zero byte among the arguments ends
    // the text.
    Replace(block, capacity, std::strlen(block));
}

template <class Allocator>
void CString<Allocator>::AppendArguments(const char* format, va_list arguments) {
    va_list again;
    va_copy(again, arguments);
    char* end = text_ + length_;
    const uint64_t room = capacity_ - length_;
    const int added = std::vsnprintf(end + kSpareByte, room, format, arguments);
    const uint64_t need = uint64_t(added) + 1;
    if (added >= 0 && need <= room) {
        std::memmove(end, end + kSpareByte, need);
        length_ += std::strlen(end);
    } else if (added >= 0) {
        const uint64_t capacity = length_ + need + kGrowthStep;
        if (char* block = Allocate(capacity)) {
            std::memcpy(block, text_, length_);
            std::vsnprintf(block + length_, need, format, again);
            Replace(block, capacity, length_ + std::strlen(block + length_));
        }
    }
    va_end(again);
}

} // namespace Ktl
