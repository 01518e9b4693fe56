# The libraries of the system that the rooms link. scripts/packages.txt names the packages that hold them.
find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)

set(BASE_MODULES
  libcares
  libmariadb
  libnghttp2
  libpq
  openssl
  protobuf
  re2
  sqlite3
  yaml-0.1
  zlib
)
pkg_check_modules(BASE REQUIRED IMPORTED_TARGET ${BASE_MODULES})

set(BASE_LIBRARIES PkgConfig::BASE Threads::Threads backtrace cctz hiredis)
set(CONSOLE_LIBRARIES)

# backtrace.h comes with g++ and lies among that compiler's own headers.
if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
  execute_process(COMMAND g++ -print-file-name=include OUTPUT_VARIABLE gcc_headers OUTPUT_STRIP_TRAILING_WHITESPACE)
  set_source_files_properties(base/errors/stack.cpp PROPERTIES COMPILE_OPTIONS "-idirafter${gcc_headers}")
endif()
