# What makes the target tesk64 the file that Windows loads. All that it needs besides the system's own
# libraries is linked into it.

# The linker optimises the whole driver as one, from objects of its own: the rooms' are for test programs,
# each of which would have to do that again.
foreach(room ${rooms})
  get_target_property(sources ${room} SOURCES)
  target_sources(tesk64 PRIVATE ${sources})
endforeach()
target_compile_options(tesk64 PRIVATE -O3 -flto=thin -g -gcodeview -fno-exceptions)
target_link_options(tesk64 PRIVATE -O3 -flto=thin)
target_precompile_headers(tesk64 PRIVATE ${standard_headers})

enable_language(RC)
set(version ${CMAKE_SOURCE_DIR}/src/driver/tesk64.rc)
target_sources(tesk64 PRIVATE ${version})

set(build_number ${CMAKE_SOURCE_DIR}/src/services/build_number.h)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${build_number})
file(STRINGS ${build_number} build REGEX "kDriverBuildNumber =")
string(REGEX REPLACE ".*= ([0-9]+).*" "\\1" build "${build}")
set_source_files_properties(${version} PROPERTIES COMPILE_DEFINITIONS BUILD=${build})

# The debugger looks for the symbols beside the library, whatever folder it was built in.
set_target_properties(tesk64 PROPERTIES PREFIX "")
set(symbols $<TARGET_FILE_DIR:tesk64>/tesk64.pdb)
target_link_options(tesk64 PRIVATE -static LINKER:--pdb=${symbols} LINKER:-Xlink=-pdbaltpath:tesk64.pdb)

add_test(NAME "driver: exports OpenAdapter alone and needs the system's libraries alone"
         COMMAND ${CMAKE_SOURCE_DIR}/cmake/check_dll $<TARGET_FILE:tesk64>)
