# What every folder of the tree uses to become a library with its tests and benchmarks.

find_package(Threads REQUIRED)
find_package(OpenSSL 3.0 REQUIRED)
find_package(EXPAT REQUIRED)
find_package(CURL REQUIRED)
include(GoogleTest)

find_program(CCACHE ccache)
if(CCACHE)
    # A fresh clone finds what another one compiled, and what uses a precompiled header is found at all.
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
        CCACHE_SLOPPINESS=pch_defines,time_macros ${CCACHE})
endif()
find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
endif()

# The libraries only lead to the objects: nobody takes them out of the build.
set(CMAKE_CXX_ARCHIVE_CREATE "<CMAKE_AR> qcT <TARGET> <LINK_FLAGS> <OBJECTS>")
set(CMAKE_CXX_ARCHIVE_FINISH "")

set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -g1")
if("$ENV{CI}" STREQUAL "true")
    add_compile_options(-Werror)
endif()
add_compile_options(-Wall -Wextra -Wno-unused-parameter -ffunction-sections -fdata-sections)
# The dynamic symbol table gives crash reports their function names.
add_link_options(-rdynamic -Wl,--gc-sections)
if(CMAKE_SIZEOF_VOID_P EQUAL 4)
    # Time goes on after 2038. Some processors leave atomics of 64 bits to a library.
    add_compile_definitions(_TIME_BITS=64 _FILE_OFFSET_BITS=64)
    link_libraries(atomic)
endif()

set(VORN_SANITIZE "" CACHE STRING "Build under a sanitizer: address (with undefined behaviour) or thread")
if(VORN_SANITIZE STREQUAL "address")
    add_compile_options(-O1 -fsanitize=address,undefined -fno-sanitize-recover=undefined)
    add_link_options(-fsanitize=address,undefined)
elseif(VORN_SANITIZE STREQUAL "thread")
    add_compile_options(-O1 -fsanitize=thread)
    add_link_options(-fsanitize=thread)
endif()

# Most of a build is the reading of the same headers: the groups read them once, and the standard library's come
# precompiled. A change costs its whole group, which so stays small.
option(VORN_GROUP_FILES "Compile the files of a library in groups" OFF)
set(CMAKE_UNITY_BUILD_BATCH_SIZE 10)

function(vorn_group_files TARGET)
    if(NOT VORN_GROUP_FILES)
        return()
    endif()
    if(NOT TARGET std_pch)
        file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/std_pch.cpp CONTENT "")
        add_library(std_pch OBJECT EXCLUDE_FROM_ALL ${CMAKE_BINARY_DIR}/std_pch.cpp)
        target_precompile_headers(std_pch PRIVATE
            <algorithm> <atomic> <functional> <map> <memory> <optional> <ranges> <string> <vector>)
    endif()
    set_target_properties(${TARGET} PROPERTIES UNITY_BUILD ON)
    target_precompile_headers(${TARGET} REUSE_FROM std_pch)
endfunction()

# All test programs: they are no part of `all`, so that who only runs the gateway need not wait for them.
add_custom_target(tests)

# Makes a program of the current folder one of `tests`, and of `tests_TOP` for the folder at the top of the tree.
function(vorn_add_to_tests TARGET)
    file(RELATIVE_PATH TOP ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
    string(REGEX REPLACE "/.*" "" TOP ${TOP})
    if(NOT TARGET tests_${TOP})
        add_custom_target(tests_${TOP})
        add_dependencies(tests tests_${TOP})
    endif()
    add_dependencies(tests_${TOP} ${TARGET})
endfunction()

# Reading GoogleTest's headers takes longer than compiling most tests.
file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/test_pch.cpp CONTENT "")
add_library(test_pch OBJECT EXCLUDE_FROM_ALL ${CMAKE_BINARY_DIR}/test_pch.cpp)
target_link_libraries(test_pch PRIVATE gtest Threads::Threads)
# Tests are run once for each time that they are compiled: optimising them costs more than it saves.
target_compile_options(test_pch PRIVATE -O0)
target_precompile_headers(test_pch PRIVATE <gtest/gtest.h>)

# Lets who links TARGET include the current folder's headers, by their path from ROOT, and none of the folders beside
# it: the include path is a folder of the build that holds nothing but a link to this one.
function(vorn_show_folder TARGET SCOPE ROOT)
    get_filename_component(ROOT ${ROOT} ABSOLUTE)
    file(RELATIVE_PATH NAME ${ROOT} ${CMAKE_CURRENT_SOURCE_DIR})
    set(WINDOW ${CMAKE_BINARY_DIR}/include/${TARGET})
    get_filename_component(PARENT ${WINDOW}/${NAME} DIRECTORY)
    file(MAKE_DIRECTORY ${PARENT})
    file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR} ${WINDOW}/${NAME} SYMBOLIC)
    target_include_directories(${TARGET} ${SCOPE} ${WINDOW})
endfunction()

# vorn_library(NAME [ROOT dir] [FOLDERS dir...] [LINKS target...] [TEST_LINKS target...])
#
# Makes the folder's *.cpp the static library NAME, its test/*.cpp the program NAME_test, and each
# bench/*.cpp and tools/*.cpp a program of its own. ROOT is where the folder's headers are included from
# (default: the folder above). LINKS are what the library stands on: nothing else is visible to it.
# FOLDERS are the subfolders into which a large library is parted.
function(vorn_library NAME)
    cmake_parse_arguments(ARG "" "ROOT" "FOLDERS;LINKS;TEST_LINKS" ${ARGN})
    if(NOT ARG_ROOT)
        set(ARG_ROOT ..)
    endif()
    list(TRANSFORM ARG_FOLDERS APPEND /*.cpp)
    file(GLOB SOURCES CONFIGURE_DEPENDS *.cpp ${ARG_FOLDERS})
    if(SOURCES)
        add_library(${NAME} STATIC ${SOURCES})
        vorn_group_files(${NAME})
        set(SCOPE PUBLIC)
    else()
        add_library(${NAME} INTERFACE)
        set(SCOPE INTERFACE)
    endif()
    vorn_show_folder(${NAME} ${SCOPE} ${ARG_ROOT})
    target_link_libraries(${NAME} ${SCOPE} ${ARG_LINKS} Threads::Threads)

    file(GLOB TESTS CONFIGURE_DEPENDS test/*.cpp)
    if(TESTS)
        add_executable(${NAME}_test EXCLUDE_FROM_ALL ${TESTS})
        vorn_add_to_tests(${NAME}_test)
        target_link_libraries(${NAME}_test PRIVATE ${NAME} ${ARG_TEST_LINKS} gtest gtest_main)
        target_compile_options(${NAME}_test PRIVATE -O0)
        target_precompile_headers(${NAME}_test REUSE_FROM test_pch)
        gtest_discover_tests(${NAME}_test DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 120)
    endif()

    file(GLOB PROGRAMS CONFIGURE_DEPENDS bench/*.cpp tools/*.cpp)
    foreach(SOURCE ${PROGRAMS})
        get_filename_component(PROGRAM ${SOURCE} NAME_WE)
        add_executable(${PROGRAM} ${SOURCE})
        target_link_libraries(${PROGRAM} PRIVATE ${NAME} ${ARG_TEST_LINKS})
    endforeach()
endfunction()

# Takes every folder below the current one that has a CMakeLists.txt.
function(vorn_folders)
    file(GLOB LISTS CONFIGURE_DEPENDS */CMakeLists.txt)
    foreach(LIST ${LISTS})
        get_filename_component(FOLDER ${LIST} DIRECTORY)
        add_subdirectory(${FOLDER})
    endforeach()
endfunction()
