// Paths in the system's code page. On Japanese and Chinese systems a character may take two bytes,
// and the second of them may be the one that stands for a backslash elsewhere.
#pragma once

// The first backslash; null when there is none.
const char* FindBackslash(const char* path);

// What stands behind the last backslash, which may be all.
const char* GetFileName(const char* path);
