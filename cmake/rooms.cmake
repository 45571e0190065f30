# A room is a folder below src/ that becomes one static library, together with the tests that mirror
# it below tests/ and the benchmarks below bench/. Files are found, not listed: a new file needs no
# change here.
#
#   tesk_room(FOLDER [USES FOLDER ...] [TESTS_USE LIBRARY ...] [TEST_FOLDERS FOLDER ...])
#
# makes, for the folder a/b: the library a_b, the test program a_b_tests and, for each file in
# bench/a/b, a program a_b_NAME_bench. USES names the rooms directly below it, which must have been
# declared before; it may include those and all that they use. TESTS_USE names what only its tests
# link. A large room names TEST_FOLDERS and gets a test program for each: a_b_c_tests for a/b/c.

function(tesk_room folder)
  cmake_parse_arguments(ROOM "" "" "USES;TESTS_USE;TEST_FOLDERS" ${ARGN})
  string(REPLACE "/" "_" name ${folder})

  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/${folder}/*.cpp)
  tesk_library(${name} "${sources}" system_libraries Threads::Threads ${ROOM_USES})
  if(sources)
    # Nothing in the driver throws: an exception that left it would end the application.
    target_compile_options(${name} PRIVATE -fno-exceptions)
    if(WIN32 AND NOT name STREQUAL platform)
      target_precompile_headers(${name} REUSE_FROM platform)
    endif()
    set_property(GLOBAL APPEND PROPERTY TESK_ROOMS ${name})
  endif()

  set(below platform)
  foreach(used ${ROOM_USES})
    get_property(below_used GLOBAL PROPERTY TESK_BELOW_${used})
    if(NOT below_used)
      message(FATAL_ERROR "${folder} uses ${used}, which is no room below it")
    endif()
    list(APPEND below ${used} ${below_used})
  endforeach()
  list(REMOVE_DUPLICATES below)
  set_property(GLOBAL PROPERTY TESK_BELOW_${folder} ${below})
  tesk_check_includes(src/${folder} ${folder} ${below})

  if(ROOM_TEST_FOLDERS)
    foreach(part ${ROOM_TEST_FOLDERS})
      tesk_tests(${folder}/${part} ${name} ${ROOM_TESTS_USE})
    endforeach()
  else()
    tesk_tests(${folder} ${name} ${ROOM_TESTS_USE})
  endif()
endfunction()

# A static library, or an interface where there are only headers. Further arguments name what it
# links; a folder stands for its library.
function(tesk_library name sources)
  string(REPLACE "/" "_" used "${ARGN}")
  if(sources)
    add_library(${name} STATIC ${sources})
    target_link_libraries(${name} PUBLIC ${used})
  else()
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE ${used})
  endif()
endfunction()

# A test that the files below `folder` include nothing but the folders named after it.
function(tesk_check_includes folder)
  if(WIN32)
    return() # once is enough
  endif()
  add_test(NAME "floors: ${folder}"
           COMMAND ${CMAKE_SOURCE_DIR}/cmake/check_includes ${folder} ${ARGN}
           WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
endfunction()

# tesk_support(NAME [USES FOLDER ...]): the folder tests/support/NAME as the library support_NAME.
function(tesk_support name)
  cmake_parse_arguments(SUPPORT "" "" "USES" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/support/${name}/*.cpp)
  tesk_library(support_${name} "${sources}" test_support ${SUPPORT_USES})
endfunction()

# The test program and the benchmarks of `folder`; further arguments name what they link.
function(tesk_tests folder)
  if(WIN32 AND NOT folder MATCHES "${TESK_WINDOWS_TESTS}")
    return()
  endif()
  string(REPLACE "/" "_" name ${folder})
  string(REPLACE "/" "_" used "${ARGN}")
  # What supports the tests comes first: it may define a function in the driver's place.
  set(linked ${used})
  list(REVERSE linked)
  file(GLOB_RECURSE tests CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/${folder}/*.cpp)
  if(tests)
    add_executable(${name}_tests ${tests})
    target_link_libraries(${name}_tests PRIVATE ${linked} test_framework)
    target_precompile_headers(${name}_tests REUSE_FROM test_framework)
    # The label tells cmake/run_tests that the program holds many.
    add_test(NAME ${folder} COMMAND ${name}_tests)
    set_tests_properties(${folder} PROPERTIES LABELS gtest)
  endif()

  if(NOT TARGET benchmark::benchmark_main)
    return()
  endif()
  file(GLOB benches CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/bench/${folder}/*.cpp)
  foreach(bench ${benches})
    get_filename_component(stem ${bench} NAME_WE)
    add_executable(${name}_${stem}_bench EXCLUDE_FROM_ALL ${bench})
    target_link_libraries(${name}_${stem}_bench PRIVATE ${linked} test_support benchmark::benchmark_main)
    add_dependencies(benchmarks ${name}_${stem}_bench)
  endforeach()
endfunction()
