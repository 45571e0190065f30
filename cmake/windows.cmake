# How the library that Windows loads is made on Linux: with Clang and its linker, which write symbols
# that the platform's own debugger reads. Of the GNU compiler for Windows come the import libraries, and
# the C++ library that tests link; it exists twice there, and only one has threads.
set(CMAKE_SYSTEM_NAME Windows)
set(CMAKE_SYSTEM_PROCESSOR x86_64)

set(CMAKE_CXX_COMPILER clang++-19)
set(CMAKE_CXX_COMPILER_TARGET x86_64-w64-mingw32)
set(CMAKE_RC_COMPILER x86_64-w64-mingw32-windres)
file(GLOB gnu_library /usr/lib/gcc/x86_64-w64-mingw32/*-posix)
string(CONCAT CMAKE_CXX_FLAGS_INIT "-O2 -DNDEBUG "
       "-stdlib++-isystem${gnu_library}/include/c++ "
       "-stdlib++-isystem${gnu_library}/include/c++/x86_64-w64-mingw32")
set(TESK_CXX_RUNTIME ${gnu_library}/libgcc_s_seh-1.dll ${gnu_library}/libstdc++-6.dll
    /usr/x86_64-w64-mingw32/lib/libwinpthread-1.dll)
set(CMAKE_EXE_LINKER_FLAGS_INIT "-fuse-ld=lld -L${gnu_library}")
set(CMAKE_SHARED_LINKER_FLAGS_INIT ${CMAKE_EXE_LINKER_FLAGS_INIT})
set(CMAKE_MODULE_LINKER_FLAGS_INIT ${CMAKE_EXE_LINKER_FLAGS_INIT})

set(CMAKE_CROSSCOMPILING_EMULATOR ${CMAKE_CURRENT_LIST_DIR}/run_in_wine)

set(CMAKE_FIND_ROOT_PATH /usr/x86_64-w64-mingw32)
set(CMAKE_FIND_ROOT_PATH_MODE_PROGRAM NEVER)
set(CMAKE_FIND_ROOT_PATH_MODE_LIBRARY ONLY)
set(CMAKE_FIND_ROOT_PATH_MODE_INCLUDE ONLY)
set(CMAKE_FIND_ROOT_PATH_MODE_PACKAGE ONLY)
