# The libraries of the system that the rooms link. scripts/packages.txt names the packages that hold them.
find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)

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
  sqlite3
  yaml-0.1
  zlib
)
pkg_check_modules(BASE REQUIRED IMPORTED_TARGET ${BASE_MODULES})

# librnp is only loaded when it is needed, by base/openpgp.
set(BASE_LIBRARIES PkgConfig::BASE Threads::Threads cctz dw hiredis ${CMAKE_DL_LIBS})
set(CONSOLE_LIBRARIES)
