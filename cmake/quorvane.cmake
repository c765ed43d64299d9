# How this project builds: one library for each folder, found by globbing, so that a new file touches no build file.

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env
      CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime
      CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_PCH_EXTSUM=1 ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${CMAKE_CXX_COMPILER_LAUNCHER})
endif()
find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()

# Another compiler or library warns of more, which is no reason to leave its user without a client.
if(DEFINED ENV{CI})
  set(end_by_warning -Werror)
endif()
# The same flags everywhere, or the precompiled header could not be shared.
add_compile_options(-fPIC -fno-semantic-interposition -Wall -Wextra ${end_by_warning} -Wno-unused-parameter
                    -Wno-missing-field-initializers $<$<COMPILE_LANG_AND_ID:CXX,GNU>:-Wno-subobject-linkage>)
if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
  # Vectors know the type of the records that they delete, and typeid may look at what a pointer points at.
  add_compile_options(-Wunreachable-code -Wno-delete-non-abstract-non-virtual-dtor
                      -Wno-potentially-evaluated-expression)
endif()
if(CCACHE)
  add_compile_options($<$<CXX_COMPILER_ID:GNU>:-fpch-preprocess>)
  if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
    # CMake would name the header, too, which is written into a precompiled one anyway, by a path that differs in each tree.
    set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -Xclang -include-pch -Xclang <PCH_FILE>)
  endif()
endif()
add_compile_options(-g1)  # lines are enough for a backtrace; the rest would fill gigabytes
add_link_options(-Wl,--as-needed)
if(QUORVANE_SANITIZE)
  # Sanitized code confuses the compiler's own search for uninitialised values.
  add_compile_options(-O1 $<$<CXX_COMPILER_ID:GNU>:-Wno-maybe-uninitialized> -D_GLIBCXX_ASSERTIONS)
  if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang" AND CMAKE_CXX_COMPILER_VERSION VERSION_GREATER_EQUAL 17)
    add_compile_options(-fno-builtin-memchr)  # clang 19 finds no byte above 127 among several
  endif()
endif()
if(NOT QUORVANE_SANITIZE OR QUORVANE_SANITIZE STREQUAL "thread")
  # g++ 12 takes joined strings for overflows when it optimises.
  add_compile_options(-Wno-array-bounds -Wno-restrict -Wno-stringop-overflow -Wno-stringop-overread)
endif()
if(QUORVANE_SANITIZE STREQUAL "address")
  # By clang: g++ writes down each place that is checked once for every file that includes it, and registers them all
  # whenever a test starts. Fixed addresses need no adapting either, and what a test never calls is left out. With the
  # check of function types, which g++ doesn't have, each start would adapt one address for every function.
  file(RELATIVE_PATH unchecked ${CMAKE_BINARY_DIR} ${CMAKE_SOURCE_DIR}/cmake/unchecked.txt)  # the same in each tree
  add_compile_options(-fsanitize=address,undefined -fno-sanitize=function -fno-sanitize-recover=undefined
                      -fno-omit-frame-pointer -ffunction-sections -fdata-sections
                      -fsanitize-address-globals-dead-stripping
                      -fsanitize-address-use-after-return=never  # twice the time where much is copied
                      -fsanitize-blacklist=${unchecked})  # by this name ccache knows that the file counts
  add_link_options(-fsanitize=address,undefined)
  string(APPEND CMAKE_EXE_LINKER_FLAGS " -no-pie -Wl,--gc-sections")
elseif(QUORVANE_SANITIZE STREQUAL "fuzz")
  # Another compiler, for its fuzzer. RapidJSON adds to null pointers, which only this one minds.
  add_compile_options(-fsanitize=fuzzer-no-link,address,undefined -fno-sanitize=pointer-overflow
                      -fno-sanitize-recover=undefined)
  add_link_options(-fsanitize=address,undefined)
elseif(QUORVANE_SANITIZE STREQUAL "thread")
  add_compile_options(-fsanitize=thread -Wno-array-bounds -Wno-stringop-overflow)
  add_link_options(-fsanitize=thread)
endif()

# quorvane_precompile(target header...): gives the target a precompiled header of its own.
#   Two trees never make the same bytes of one, so ccache tells them apart by what went into it.
function(quorvane_precompile target)
  target_precompile_headers(${target} PRIVATE ${ARGN})
  foreach(ending gch pch)  # g++, clang
    file(CONFIGURE OUTPUT ${CMAKE_CURRENT_BINARY_DIR}/CMakeFiles/${target}.dir/cmake_pch.hxx.${ending}.sum
         CONTENT "${CMAKE_CXX_COMPILER_VERSION} ${Qt6_VERSION} ${QUORVANE_SANITIZE} ${ARGN}")
  endforeach()
endfunction()

file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/pch.cpp CONTENT "")  # written once, or every set-up would compile it
add_library(pch OBJECT ${CMAKE_BINARY_DIR}/pch.cpp)
set(standard_headers
    <algorithm> <array> <atomic> <condition_variable> <cstdint> <cstring> <deque> <functional> <map> <memory> <mutex>
    <optional> <set> <source_location> <string> <string_view> <thread> <unordered_map> <utility> <variant> <vector>)
quorvane_precompile(pch ${standard_headers})

# quorvane_library(name "folder[;folder...]" [USES library...] [LIBS library...] [QT component...] [EXCLUDE regex]
#                  [OBJECT] [EXPORTED])
#   USES: libraries of ours, whose headers may be included. LIBS: of others. QT: has its own precompiled header.
#   OBJECT: linked whole, also what nobody calls. EXPORTED: the browser's library may call it in the client's.
function(quorvane_library name folders)
  cmake_parse_arguments(A "OBJECT;EXPORTED" "EXCLUDE" "USES;LIBS;QT" ${ARGN})
  list(TRANSFORM folders REPLACE "(.+)" "${CMAKE_SOURCE_DIR}/src/\\1/*.cpp")
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folders})
  if(A_EXCLUDE)
    list(FILTER sources EXCLUDE REGEX "${A_EXCLUDE}")
  endif()
  if(NOT sources)
    add_library(${name} INTERFACE)
    target_include_directories(${name} INTERFACE ${CMAKE_SOURCE_DIR}/src)
    target_link_libraries(${name} INTERFACE ${A_USES})
    return()
  endif()
  if(A_OBJECT)
    add_library(${name} OBJECT ${sources})
  else()
    add_library(${name} STATIC ${sources})
  endif()
  target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR}/src)
  target_link_libraries(${name} PUBLIC ${A_USES} PRIVATE ${A_LIBS})
  if(A_EXPORTED)
    set_target_properties(${name} PROPERTIES CXX_VISIBILITY_PRESET default)
  endif()
  if(A_QT)
    list(TRANSFORM A_QT PREPEND Qt6::)
    target_link_libraries(${name} PRIVATE ${A_QT})
    target_compile_definitions(${name} PRIVATE QT_NO_KEYWORDS QT_NO_CAST_FROM_ASCII)
    set_target_properties(${name} PROPERTIES AUTOMOC ON)
    set(qt_header <QtCore>)
    if("Qt6::Widgets" IN_LIST A_QT)
      set(qt_header <QtWidgets>)
    endif()
    quorvane_precompile(${name} <functional> <map> <memory> <string> <vector> ${qt_header})
  elseif(A_EXPORTED)
    quorvane_precompile(${name} ${standard_headers})  # the shared one would hide them
  else()
    target_precompile_headers(${name} REUSE_FROM pch)
  endif()
endfunction()

# quorvane_tests(name folder [USES library...] [LIBS library...] [ENV NAME=value...] [EXCLUDE regex] [TOGETHER]
#                [ALONE Suite.Test...] [ROOM Suite.Test...] [ROOT Suite.Test...])
#   One program with all *_test.cpp below tests/<folder>; every test runs in a process of its own, or, where starting one
#   costs more than the test, TOGETHER with a few neighbours.
#   A test that holds its work against the clock is named after ALONE: no other runs beside it. After ROOM, if the clock
#   leaves it several times as long as it takes: it comes first, with few others. After ROOT, if it needs root's rights;
#   "Suite." names all of a suite.
function(quorvane_tests name folder)
  cmake_parse_arguments(A "TOGETHER" "EXCLUDE" "USES;LIBS;ENV;ALONE;ROOM;ROOT" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/${folder}/*.cpp)
  if(A_EXCLUDE)
    list(FILTER sources EXCLUDE REGEX "${A_EXCLUDE}")
  endif()
  if(NOT sources)
    return()
  endif()
  add_executable(${name} ${sources})
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR})
  target_link_libraries(${name} PRIVATE test_main test_support ${A_USES} ${A_LIBS})
  target_precompile_headers(${name} REUSE_FROM pch)
  # EXPECT_… behind an "if" is one of two, for g++.
  target_compile_options(${name} PRIVATE $<$<CXX_COMPILER_ID:GNU>:-Wno-dangling-else -Wno-range-loop-construct>)
  set(most 1)
  if(A_TOGETHER)
    set(most 6)
  endif()
  set(file ${CMAKE_CURRENT_BINARY_DIR}/${name}_environment.cmake)
  file(CONFIGURE OUTPUT ${file} @ONLY CONTENT [[
include("@CMAKE_SOURCE_DIR@/cmake/find_tests.cmake")
quorvane_find_tests("@QUORVANE_OUTPUT@/@name@" @most@ "@A_ALONE@" "@A_ROOM@" "@A_ROOT@"
                    "TEST_DATA=@CMAKE_SOURCE_DIR@/tests/@folder@/data;@A_ENV@")
]])
  set_property(DIRECTORY APPEND PROPERTY TEST_INCLUDE_FILES ${file})
  list(JOIN sources "\n" sources)
  file(CONFIGURE OUTPUT ${CMAKE_CURRENT_BINARY_DIR}/${name}_sources.txt CONTENT "${sources}\n")  # for ./test -R
endfunction()

# quorvane_split_debug(target): moves the debug information of the release build into a file beside the target, where
# debuggers look for it.
function(quorvane_split_debug target)
  if(QUORVANE_SANITIZE)
    return()
  endif()
  add_custom_command(TARGET ${target} POST_BUILD VERBATIM
    COMMAND ${CMAKE_OBJCOPY} --only-keep-debug $<TARGET_FILE:${target}> $<TARGET_FILE:${target}>.debug
    COMMAND ${CMAKE_OBJCOPY} --strip-debug --add-gnu-debuglink=$<TARGET_FILE:${target}>.debug $<TARGET_FILE:${target}>)
endfunction()
