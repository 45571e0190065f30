// Paths in the system's code page. On Japanese and Chinese systems a character may take two bytes,
// and the second of them may be the one that stands for a backslash elsewhere.
#pragma once

// The first backslash; null when there is none.
const char* FindBackslash(const char* path);

// The part of the path behind its last backslash; the whole path when it has none.
const char* GetFileName(const char* path);
