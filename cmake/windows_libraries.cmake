# The libraries that tests and the demo link, made for Windows: Debian has only their sources.

function(add_google_library name folder)
  set(folder /usr/src/googletest/${folder})
  add_library(${name} STATIC EXCLUDE_FROM_ALL ${folder}/src/${name}-all.cc)
  add_library(GTest::${name} ALIAS ${name})
  target_include_directories(${name} SYSTEM PUBLIC ${folder}/include PRIVATE ${folder})
  target_link_libraries(${name} PUBLIC ${ARGN})
endfunction()
add_google_library(gtest googletest Threads::Threads)
add_google_library(gmock googlemock gtest)

# To be made from their sources.
add_library(OpenSSL::Crypto INTERFACE IMPORTED)
add_library(PNG::PNG INTERFACE IMPORTED)
