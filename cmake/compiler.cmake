set(CMAKE_CXX_STANDARD 23)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
if(NOT CMAKE_BUILD_TYPE)
  set(CMAKE_BUILD_TYPE Debug CACHE STRING "Debug or Release" FORCE)
endif()
set(DEBUG_INFO 1 CACHE STRING "The level of debug information: 2 lets a debugger show variables")
set(SAN "" CACHE STRING "Sanitizers: address (with undefined), thread or fuzzer")

# Line tables are all that stack traces need, and cost a fraction of full debug information.
set(CMAKE_CXX_FLAGS_DEBUG "-O0 -g${DEBUG_INFO} -D_GLIBCXX_ASSERTIONS")
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -g1 -DNDEBUG -fstack-protector-strong")

# Whoever builds with a newer compiler can switch it off, also by --compile-no-warning-as-error.
set(CMAKE_COMPILE_WARNING_AS_ERROR ON CACHE BOOL "Warnings end the build")
add_compile_options(
  -Wall -Wextra -Wno-missing-field-initializers -Wno-invalid-offsetof
  -ffile-prefix-map=${CMAKE_SOURCE_DIR}=.)
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
  # g++ 12 reports these inside the standard library's own strings and optionals when it optimises.
  add_compile_options(-Wno-restrict -Wno-maybe-uninitialized -Wno-stringop-overflow -Wno-stringop-overread
                      -Wno-array-bounds -Wno-free-nonheap-object)
  # g++ 14 suspects references that functions return of leading into their temporary arguments.
  add_compile_options(-Wno-dangling-reference)
else()
  # clang objects to what the standard library of g++ 12 itself calls in std::stable_sort.
  add_compile_options(-Wno-deprecated-declarations)
endif()
add_link_options(-fuse-ld=mold -Wl,--as-needed)
include_directories(${CMAKE_SOURCE_DIR})

if(SAN STREQUAL "address")
  set(sanitizers -fsanitize=address,undefined -fno-sanitize-recover=all)
elseif(SAN STREQUAL "thread")
  set(sanitizers -fsanitize=thread)
  include_directories(SYSTEM cmake/thread_sanitizer)
elseif(SAN STREQUAL "fuzzer")
  set(sanitizers -fsanitize=fuzzer-no-link,address,undefined -fno-sanitize-recover=all)
elseif(SAN)
  message(FATAL_ERROR "SAN must be address, thread or fuzzer, not ${SAN}")
endif()
add_compile_options(${sanitizers})
add_link_options(${sanitizers})
if(SAN)
  set(TEST_LAUNCHER ${CMAKE_SOURCE_DIR}/scripts/with-sanitizer-reports)
endif()

# More than two hundred test programs with a copy of the modules in each would take 27 GB.
if(CMAKE_BUILD_TYPE STREQUAL "Debug" AND NOT SAN STREQUAL "fuzzer")
  set(SHARED_MODULES ON)
endif()

# What is built to be run is built from nothing by whoever tries the system; the tests' build has each source compiled
# by itself, with its own includes.
if(CMAKE_BUILD_TYPE STREQUAL "Release")
  set(BATCHES ON)
endif()

# Thin archives: a library is a list of its objects, not a copy of them.
set(CMAKE_CXX_ARCHIVE_CREATE "<CMAKE_AR> qcsT <TARGET> <OBJECTS>")
set(CMAKE_CXX_ARCHIVE_APPEND "<CMAKE_AR> qsT <TARGET> <OBJECTS>")
set(CMAKE_CXX_ARCHIVE_FINISH "")

# Each checkout passes its own root, so that all of them share one cache.
find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER
      ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
      CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE})
endif()
