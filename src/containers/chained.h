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

    // Puts this element in front of the others. It must not be in a chain yet.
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
    // The pointer that leads to this element: the owner's, or the one in the element before. Null
    // while this is in no chain.
    Element** link_ = nullptr;
};

} // namespace Ktl
