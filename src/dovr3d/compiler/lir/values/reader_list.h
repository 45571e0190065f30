// The instructions that read one register, each once and the newest first.
//
// Most registers have a few readers, and looking through those is quickest. But one that the
// payload brings may be read by half the kernel, and passes take out and enter again each of its
// readers: a long list has an index.
#pragma once

#include <algorithm>
#include <cstdint>

#include "containers/allocator.h"
#include "containers/hash_table.h"
#include "containers/linked_list.h"
#include "containers/object.h"

namespace Dovr3D {

class CVorn4LIRInstruction;

class CReaderList : public Ktl::CObject<CAllocator> {
public:
    CReaderList() = default;
    ~CReaderList() override { delete index_; }
    CReaderList(const CReaderList&) = delete;

    // Does nothing for a reader that is in the list. Answers false, with nothing changed, when
    // memory ran out.
    bool Add(CVorn4LIRInstruction* reader) {
        if (Contains(reader))
            return true;
        if (readers_.GetCount() >= lengthServed_ && !BuildIndex())
            return false;
        if (!readers_.AddHead(reader))
            return false;
        if (!index_ || index_->Add(reader, readers_.Begin()))
            return true;
        readers_.Remove(readers_.Begin());
        return false;
    }
    void Remove(CVorn4LIRInstruction* reader) {
        CPosition position;
        if (!index_)
            readers_.Remove(reader);
        else if (index_->Remove(reader, position))
            readers_.Remove(position);
    }
    bool Contains(const CVorn4LIRInstruction* reader) const {
        CPosition ignored;
        return index_ ? index_->Get(reader, ignored)
                      : std::find(readers_.begin(), readers_.end(), reader) != readers_.end();
    }
    void Clear() {
        readers_.Clear();
        delete index_;
        index_ = nullptr;
        lengthServed_ = kSearchedLength;
    }

    uint32_t GetCount() const { return readers_.GetCount(); }
    // Answers null past the end.
    CVorn4LIRInstruction* Get(uint32_t place) {
        return place < GetCount() ? *readers_.GetIterator(place) : nullptr;
    }
    auto begin() const { return readers_.begin(); }
    auto end() const { return readers_.end(); }

private:
    using CReaders = Ktl::CLinkedList<CVorn4LIRInstruction*, CAllocator>;
    using CPosition = CReaders::CIterator;
    using CIndex = Ktl::CHashTable<const CVorn4LIRInstruction*, CPosition, CAllocator>;

    static constexpr uint32_t kSearchedLength = 32;
    // An index never gets more buckets; a list that has grown by this factor gets a new index.
    static constexpr uint32_t kIndexGrowth = 8;

    bool BuildIndex() {
        const uint32_t length = lengthServed_ * kIndexGrowth;
        // Instructions lie at multiples of a power of two, so the number of buckets is odd.
        CIndex* const index = new CIndex(Ktl::CBucketCount(length + 1));
        if (!index)
            return false;
        for (CPosition position = readers_.Begin(); position != readers_.End(); ++position) {
            if (!index->Add(*position, position)) {
                delete index;
                return false;
            }
        }
        delete index_;
        index_ = index;
        lengthServed_ = length;
        return true;
    }

    CReaders readers_;
    CIndex* index_ = nullptr;
    // The length from which on the list needs an index, or a larger one.
    uint32_t lengthServed_ = kSearchedLength;
};

} // namespace Dovr3D
