// How a holder drops what one of its pointers designates. Each function takes the pointer itself
// and leaves it null; a null pointer is left alone.
#pragma once

#include "services/program_allocator.h"

namespace Ktl {

template <class T>
void SafeDelete(T*& object) {
    delete object;
    object = nullptr;
}

template <class T>
void SafeDeleteArray(T*& objects) {
    delete[] objects;
    objects = nullptr;
}

// Frees a block of memory that AllocateMemory has answered. No caller reaches this.
template <class T>
void SafeFree(T*& block) {
    FreeMemory(block);
    block = nullptr;
}

// Deletes an object. Unlike the other functions here, this one leaves the caller's pointer as it
// is. No caller reaches this.
template <class T>
void DeleteObject(T* object) {
    delete object;
}

} // namespace Ktl

namespace Dovr3D {

// Gives back one reference; the last one deletes the object.
template <class T>
void SafeRelease(T*& object) {
    if (!object)
        return;
    object->DecRefCount();
    if (object->GetRefCount() == 0)
        delete object;
    object = nullptr;
}

} // namespace Dovr3D
