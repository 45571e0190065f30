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

# add_made_libraries(PACKAGE LIBRARY ...): what a source package makes, beside the build of all else.
set(libraries ${CMAKE_BINARY_DIR}/libraries)
set(make_library ${CMAKE_SOURCE_DIR}/cmake/make_windows_library)
file(MAKE_DIRECTORY ${libraries}/include)
function(add_made_libraries package)
  set(files ${ARGN})
  list(TRANSFORM files REPLACE "(.+)" "${libraries}/lib/lib\\1.a")
  add_custom_command(OUTPUT ${files} DEPENDS ${libraries}/fetched ${make_library}
                     COMMAND ${make_library} ${package} WORKING_DIRECTORY ${libraries}
                     COMMENT "Making ${package} for Windows")
  add_custom_target(make_${package} DEPENDS ${files})
  foreach(name file IN ZIP_LISTS ARGN files)
    add_library(${name} STATIC IMPORTED GLOBAL)
    set_target_properties(${name} PROPERTIES IMPORTED_LOCATION ${file}
                          INTERFACE_INCLUDE_DIRECTORIES ${libraries}/include)
    add_dependencies(${name} make_${package})
  endforeach()
endfunction()

add_custom_command(OUTPUT ${libraries}/fetched
                   COMMAND ${make_library} fetch ffmpeg x264 libjpeg-turbo libpng1.6
                   COMMAND ${CMAKE_COMMAND} -E touch fetched WORKING_DIRECTORY ${libraries}
                   COMMENT "Fetching the sources of libraries")
add_made_libraries(ffmpeg avcodec avutil)
target_link_libraries(avcodec INTERFACE avutil)
target_link_libraries(avutil INTERFACE bcrypt)
add_made_libraries(x264 x264)
add_made_libraries(libjpeg-turbo jpeg)
add_made_libraries(libpng1.6 png)
target_link_libraries(png INTERFACE z)
add_library(PNG::PNG ALIAS png)
