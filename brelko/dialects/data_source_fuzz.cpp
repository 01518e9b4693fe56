/*
 * Feeds the same arbitrary bytes to the data-source parser of eight drivers and ignores each
 * result.
 */
#include "brelko/registry.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string dataSource(data, data + size);
  for (const char* name : {"mssql", "mysql", "mymysql", "postgres", "pgx", "sqlite3", "oci8", "goracle"}) {
    lumeris::brelko::QueryDriver(name)->Parse(name, dataSource).Ignore();
  }
  return 0;
}
