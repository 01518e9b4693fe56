# add_module(<name> FOLDER <folder> [DEPENDS <modules>...] [LINK <libraries>...])
#
# Turns the sources below a top-level folder into targets, by their names:
#   **/*_test.cpp       one test program for each family of folders, such as base_json_test
#   **/testkit/*.cpp    the library <name>_testkit, for the tests of this module and of those that depend on it
#   **/*_fuzz.cpp       one fuzzer each, with SAN=fuzzer
#   **/main.cpp         a program named like its folder
#   **/*_windows.cpp    nothing here: cmake/windows takes it in place of the source beside it
#   **/*.proto, *.fbs   generated code in the library <name> (cmake/generated.cmake)
#   everything else     the library <name>, which can't be called like a program
#
# The tests beside a program's main.cpp may start it, and so may those of the modules that depend on it.
function(add_module name)
  cmake_parse_arguments(PARSE_ARGV 1 module "" "FOLDER" "DEPENDS;LINK")
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} ${module_FOLDER}/*.cpp)
  list(FILTER sources EXCLUDE REGEX "_windows\\.cpp$")
  take_matching(sources tests "_test\\.cpp$")
  take_matching(sources fuzzers "_fuzz\\.cpp$")
  take_matching(sources testkit "/testkit/")
  take_matching(sources programs "/main\\.cpp$")
  generate_code(${module_FOLDER} generated)
  list(APPEND sources ${generated})

  add_library_of(${name} "${sources}" ${module_DEPENDS} ${module_LINK})
  if(BUILD_TESTING)
    list(TRANSFORM module_DEPENDS APPEND _testkit OUTPUT_VARIABLE testkit_below)
    add_library_of(${name}_testkit "${testkit}" ${name} ${testkit_below} GTest::gmock)
  else()
    set(tests)
  endif()

  foreach(source IN LISTS tests)
    test_program_of(${source} program)
    if(NOT TARGET ${program})
      add_executable(${program})
      target_precompile_headers(${program} REUSE_FROM test_headers)
      target_link_libraries(${program} PRIVATE ${name}_testkit GTest::gmock_main)
      list(APPEND test_programs ${program})
    endif()
    target_sources(${program} PRIVATE ${source})
  endforeach()

  foreach(source IN LISTS programs)
    cmake_path(GET source PARENT_PATH folder)
    cmake_path(GET folder FILENAME program)
    add_executable(${program} ${source})
    target_link_libraries(${program} PRIVATE ${name})
    set_property(GLOBAL APPEND PROPERTY ${name}_programs ${program})
    test_program_of(${source} tests_beside)
    if(TARGET ${tests_beside})
      add_dependencies(${tests_beside} ${program})
    endif()
  endforeach()

  foreach(module IN LISTS module_DEPENDS)
    get_property(programs GLOBAL PROPERTY ${module}_programs)
    list(APPEND programs_below ${programs})
  endforeach()
  foreach(program IN LISTS test_programs)
    add_shards_of(${program})
    if(programs_below)
      add_dependencies(${program} ${programs_below})
    endif()
  endforeach()

  if(SAN STREQUAL "fuzzer")
    foreach(source IN LISTS fuzzers)
      string(REGEX REPLACE "\\.cpp$" "" program ${source})
      string(REPLACE "/" "_" program ${program})
      add_executable(${program} EXCLUDE_FROM_ALL ${source})
      target_link_libraries(${program} PRIVATE ${name}_testkit)
      target_link_options(${program} PRIVATE -fsanitize=fuzzer)
      add_dependencies(fuzzers ${program})
    endforeach()
  endif()
endfunction()

# A program's tests are dealt out to as many processes as it has source files, so that they run side by side.
function(add_shards_of program)
  get_target_property(sources ${program} SOURCES)
  list(LENGTH sources count)
  foreach(number RANGE 1 ${count})
    math(EXPR index "${number} - 1")
    add_test(NAME ${program}.${number} COMMAND ${TEST_LAUNCHER} $<TARGET_FILE:${program}>
             WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
    set_tests_properties(${program}.${number} PROPERTIES TIMEOUT 900
                         ENVIRONMENT "GTEST_TOTAL_SHARDS=${count};GTEST_SHARD_INDEX=${index}")
    if(program STREQUAL "scenarios_test")
      # Each starts many programs. An alert waits ten seconds for its picture, which a busy machine may not keep.
      set_tests_properties(${program}.${number} PROPERTIES RUN_SERIAL TRUE)
    endif()
  endforeach()
endfunction()

# One program for each bench/*.cpp, built by the target "benchmarks". Those named *_bench are run by `make bench`;
# the others are servers and loads that the scripts beside them start.
function(add_benchmarks module)
  if(NOT BUILD_TESTING)
    return()
  endif()
  file(GLOB sources CONFIGURE_DEPENDS bench/*.cpp)
  foreach(source IN LISTS sources)
    cmake_path(GET source STEM program)
    add_executable(${program} EXCLUDE_FROM_ALL ${source})
    target_link_libraries(${program} PRIVATE ${module}_testkit benchmark::benchmark)
    add_dependencies(benchmarks ${program})
  endforeach()
endfunction()

add_custom_target(benchmarks)
add_custom_target(fuzzers)

# What nearly every test includes is parsed once. `make lint` goes without, so that a missing include still shows.
if(BUILD_TESTING)
  file(WRITE ${CMAKE_BINARY_DIR}/test_headers.cpp "")
  add_library(test_headers OBJECT EXCLUDE_FROM_ALL ${CMAKE_BINARY_DIR}/test_headers.cpp)
  target_link_libraries(test_headers PRIVATE base_testkit GTest::gmock_main)
  target_precompile_headers(test_headers PRIVATE
    <base/testkit/expect.h> <base/json/value.h>)
  target_compile_options(test_headers INTERFACE -fpch-preprocess)
  # The compiler refuses a precompiled header when so much as a comment of its sources has changed, which ccache
  # overlooks.
  set_target_properties(test_headers PROPERTIES
    CXX_COMPILER_LAUNCHER "${CMAKE_COMMAND};-E;env;CCACHE_COMMENTS=1;${CMAKE_CXX_COMPILER_LAUNCHER}")
endif()

# Moves the entries of the list `from` that match `pattern` into the list `to`.
macro(take_matching from to pattern)
  set(${to} ${${from}})
  list(FILTER ${to} INCLUDE REGEX "${pattern}")
  list(FILTER ${from} EXCLUDE REGEX "${pattern}")
endmacro()

function(add_library_of name sources)
  if(sources)
    if(SHARED_MODULES AND NOT name MATCHES "_testkit$")
      add_library(${name} SHARED ${sources})
    else()
      add_library(${name} STATIC ${sources})
    endif()
    if(BATCHES AND NOT name MATCHES "_testkit$")
      compile_in_batches(${name} "${sources}")
    endif()
    target_link_libraries(${name} PUBLIC ${ARGN})
  else()
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE ${ARGN})
  endif()
endfunction()

# Up to a dozen sources of a family become one for the compiler, which then reads their common headers once. A new file
# moves the batches of its family alone. Names in unnamed namespaces meet there. Where they clash, rename one of them, or
# list its source here if that would make the name worse.
set(COMPILED_ALONE
    base/crypto/pbkdf2_sha256.cpp
    base/jmespath/functions.cpp
    base/time/date_math.cpp
    brelko/dialects/mssql.cpp
    brelko/dialects/oracle.cpp
    brelko/dialects/postgres.cpp
    pellow/decimal.cpp
    pkg/components/imguploader/azure_blob.cpp
    pkg/components/imguploader/s3.cpp
    pkg/services/ngalert/notifier/notifierimpl/pipeline.cpp
    pkg/web/tree.cpp)

function(compile_in_batches library sources)
  set_target_properties(${library} PROPERTIES UNITY_BUILD ON UNITY_BUILD_MODE GROUP)
  if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    # It takes an included source for a header, whose unnamed namespaces would differ from one source to the next.
    target_compile_options(${library} PRIVATE -Wno-subobject-linkage)
  endif()
  list(REMOVE_ITEM sources ${COMPILED_ALONE})
  foreach(source IN LISTS sources)
    family_of(${source} family)
    list(APPEND ${family} ${source})
    list(LENGTH ${family} count)
    math(EXPR batch "(${count} - 1) / 12")
    set_property(SOURCE ${source} PROPERTY UNITY_GROUP ${family}_${batch})
  endforeach()
endfunction()

function(test_program_of source result)
  family_of(${source} family)
  set(${result} ${family}_test PARENT_SCOPE)
endfunction()

# A family is a package of base/, a folder of alertmanager/, pkg/, pkg/api/, pkg/components/, pkg/infra/, pkg/services/
# or plugin-sdk/, or else a whole module.
function(family_of source result)
  set(families "pkg/(api|components|infra|services)/[^/]+|(alertmanager|base|pkg|plugin-sdk)/[^/]+|[^/]+")
  string(REGEX REPLACE "^(${families})/.*" "\\1" family ${source})
  string(REGEX REPLACE "[/-]" "_" family ${family})
  set(${result} ${family} PARENT_SCOPE)
endfunction()
