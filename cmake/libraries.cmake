# The libraries of the system that the modules link. scripts/packages.txt names the packages that hold them.
find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
option(BUILD_TESTING "Tests and benchmarks, too, which need GoogleTest and its benchmark library" ON)
if(BUILD_TESTING)
  find_package(GTest REQUIRED)
  find_package(benchmark REQUIRED)
endif()

set(BASE_MODULES
  ldap
  libcares
  libmariadb
  libnghttp2
  libpq
  libxxhash
  libzip
  openssl
  protobuf
  pugixml
  re2
  snappy
  sqlite3
  yaml-0.1
  zlib
)
pkg_check_modules(BASE REQUIRED IMPORTED_TARGET ${BASE_MODULES})

# librnp and libgit2 are only loaded when they are needed, by base/openpgp and base/git.
set(BASE_LIBRARIES PkgConfig::BASE Threads::Threads cctz dw hiredis script_engine unistring ${CMAKE_DL_LIBS})

# Debian's build of the script engine can't be interrupted, so it is compiled from the source in its package, with the
# options of base/script. Two limits have no option: a regular expression's billion steps take 14 seconds, and as long do
# the 262,144 instructions after which the engine asks whether it is late, if they work on a long text.
find_file(SCRIPT_ENGINE duktape.c PATHS /usr/share/duktape NO_DEFAULT_PATH REQUIRED)
# The build fails where a replacement finds nothing, for the limit would be gone without a word.
add_custom_command(OUTPUT script_engine.cpp DEPENDS ${SCRIPT_ENGINE} VERBATIM
  COMMAND sed -e "/define DUK_RE_EXECUTE_STEPS_LIMIT/s/1000000000L/5000000L/"
              -e "/define DUK_HTHREAD_INTCTR_DEFAULT/s/(256L [*] 1024L)/1000L/" ${SCRIPT_ENGINE} > script_engine.cpp
  COMMAND grep -q "define DUK_RE_EXECUTE_STEPS_LIMIT .*5000000L" script_engine.cpp
  COMMAND grep -q "define DUK_HTHREAD_INTCTR_DEFAULT .*1000L" script_engine.cpp)
add_library(script_engine STATIC script_engine.cpp)
set_target_properties(script_engine PROPERTIES POSITION_INDEPENDENT_CODE ON)
target_compile_options(script_engine PRIVATE
  -O2 -w -fno-sanitize=all -include ${CMAKE_SOURCE_DIR}/base/script/engine_options.h)
