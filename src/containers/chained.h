// Elements that know each other: a chain takes no memory of its own. Whoever owns it holds a
// pointer to the first. An element leaves when it is destroyed.
#pragma once

namespace Ktl {

// class CThing : public CChained<CThing>
template <class Element>
class CChained {
public:
    CChained() = default;
    CChained(const CChained&) = delete;
    CChained& operator=(const CChained&) = delete;

    bool IsChained() const { return link_; }
    Element* GetNext() const { return next_; }

    // In front of the others. It must be in no chain.
    void Join(Element*& first) {
        next_ = first;
        if (next_)
            LinkOf(*next_) = &next_;
        link_ = &first;
        first = static_cast<Element*>(this);
    }
    void Leave() {
        if (!link_)
            return;
        *link_ = next_;
        if (next_)
            LinkOf(*next_) = link_;
        link_ = nullptr;
    }

protected:
    ~CChained() { Leave(); }

private:
    static Element**& LinkOf(CChained& element) { return element.link_; }

    Element* next_ = nullptr;
    // What designates this element in its chain; null while it is in none.
    Element** link_ = nullptr;
};

} // namespace Ktl
