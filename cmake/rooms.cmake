# A room is a folder below src/ that becomes one static library, together with the tests that mirror
# it below tests/ and the benchmarks below bench/. Files are found, not listed: a new file needs no
# change here.
#
#   tesk_room(FOLDER [USES FOLDER ...] [TESTS_USE SUPPORT ...])
#
# makes, for the folder a/b: the library a_b, the test program a_b_tests and, for each file in
# bench/a/b, a program a_b_NAME_bench. USES names the rooms whose headers it includes; rooms may use
# each other in circles. TESTS_USE names folders below tests/support.

function(tesk_room folder)
  cmake_parse_arguments(ROOM "" "" "USES;TESTS_USE" ${ARGN})
  string(REPLACE "/" "_" name ${folder})

  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/${folder}/*.cpp)
  if(sources)
    add_library(${name} STATIC ${sources})
    # Nothing in the driver throws: an exception that left it would end the application.
    target_compile_options(${name} PRIVATE -fno-exceptions)
    target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR}/src)
    set(scope PUBLIC)
    set_property(GLOBAL APPEND PROPERTY TESK_ROOMS ${name})
  else()
    add_library(${name} INTERFACE)
    target_include_directories(${name} INTERFACE ${CMAKE_SOURCE_DIR}/src)
    set(scope INTERFACE)
  endif()
  target_link_libraries(${name} ${scope} tesk_platform Threads::Threads)
  foreach(used ${ROOM_USES})
    string(REPLACE "/" "_" used ${used})
    target_link_libraries(${name} ${scope} ${used})
  endforeach()

  tesk_tests(${folder} ${name} ${ROOM_TESTS_USE})
endfunction()

# tesk_support(NAME [USES FOLDER ...]): the folder tests/support/NAME as the library support_NAME.
function(tesk_support name)
  cmake_parse_arguments(SUPPORT "" "" "USES" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/support/${name}/*.cpp)
  if(sources)
    add_library(support_${name} STATIC ${sources})
    set(scope PUBLIC)
  else()
    add_library(support_${name} INTERFACE)
    set(scope INTERFACE)
  endif()
  target_link_libraries(support_${name} ${scope} test_support)
  foreach(used ${SUPPORT_USES})
    string(REPLACE "/" "_" used ${used})
    target_link_libraries(support_${name} ${scope} ${used})
  endforeach()
endfunction()

# The test program and the benchmarks that belong to the library `name`; further arguments name what
# they use of tests/support.
function(tesk_tests folder name)
  set(support ${ARGN})
  list(TRANSFORM support PREPEND support_)
  file(GLOB_RECURSE tests CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/${folder}/*.cpp)
  if(tests)
    add_executable(${name}_tests ${tests})
    target_link_libraries(${name}_tests PRIVATE ${name} test_support ${support} GTest::gmock GTest::gtest_main)
    gtest_discover_tests(${name}_tests DISCOVERY_MODE PRE_TEST TEST_PREFIX "${folder}: "
                         PROPERTIES TIMEOUT 900)
  endif()

  file(GLOB benches CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/bench/${folder}/*.cpp)
  foreach(bench ${benches})
    get_filename_component(stem ${bench} NAME_WE)
    add_executable(${name}_${stem}_bench EXCLUDE_FROM_ALL ${bench})
    target_link_libraries(${name}_${stem}_bench PRIVATE ${name} test_support ${support} benchmark::benchmark_main)
    add_dependencies(benchmarks ${name}_${stem}_bench)
  endforeach()
endfunction()
