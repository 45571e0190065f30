// While commands are written, the driver's notes about surfaces are ahead of the GPU: a note may
// say that the cleared depths are in memory, though the GPU has not written them yet. When a batch
// first changes a note, the journal remembers what the note said before, and if the batch is lost,
// the note says that again.
//
// The notes belong to others, and may go at any time.
#pragma once

#include "containers/chained.h"

namespace Dovr3D {

class CBatchJournal {
public:
    class CEntry;

    CBatchJournal() = default;
    ~CBatchJournal() { OnBatchTaken(); }
    CBatchJournal(const CBatchJournal&) = delete;
    CBatchJournal& operator=(const CBatchJournal&) = delete;

    void OnBatchTaken();
    void OnBatchLost();

private:
    CEntry* first_ = nullptr;
};

class CBatchJournal::CEntry : public Ktl::CChained<CBatchJournal::CEntry> {
protected:
    ~CEntry() = default;
    void Enter(CBatchJournal& journal) { Join(journal.first_); }

private:
    friend CBatchJournal;
    virtual void Restore() = 0;
};

inline void CBatchJournal::OnBatchTaken() {
    while (first_)
        first_->Leave();
}

inline void CBatchJournal::OnBatchLost() {
    for (CEntry* entry = first_; entry; entry = entry->GetNext())
        entry->Restore();
    OnBatchTaken();
}

// A note of plain values.
template <class Note>
class CJournaled final : public CBatchJournal::CEntry {
public:
    const Note& operator*() const { return now_; }
    const Note* operator->() const { return &now_; }

    // Changes the note to what is true once the batch has run.
    Note& Edit(CBatchJournal& journal) { return Edit(journal, now_); }
    // Changes the note likewise, but after a lost batch it will say `before`. For changes whose
    // commands may have had an earlier batch submitted while they were written.
    Note& Edit(CBatchJournal& journal, const Note& before) {
        if (!IsChained()) {
            before_ = before;
            Enter(journal);
        }
        return now_;
    }
    // Changes the note to what is true even if the batch is lost.
    Note& EditForGood() { return now_; }
    // Begins the note anew, about something else.
    void Reset(const Note& note = {}) {
        Leave();
        now_ = note;
    }

private:
    void Restore() override { now_ = before_; }

    Note now_;
    Note before_;
};

} // namespace Dovr3D
