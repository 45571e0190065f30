/*
 * Walks a path character by character, taking a two-byte character as one step, so that its second
 * byte never counts as a separator.
 */
#include "services/narrow_path.h"

#include "platform/text.h"

const char* FindBackslash(const char* path) {
    for (; *path; ++path) {
        if (*path == '\\')
            return path;
        // Without the test of path[1], a lead byte at the very end would carry the walk past the
        // terminator.
        if (IsDBCSLeadByte(static_cast<BYTE>(*path)) && path[1])
            ++path;
    }
    return nullptr;
}

const char* GetFileName(const char* path) {
    while (const char* backslash = FindBackslash(path))
        path = backslash + 1;
    return path;
}
