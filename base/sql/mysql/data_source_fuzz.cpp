/*
 * Feeds arbitrary bytes to `ParseDataSource`; a refused text is no finding, only a crash is.
 */
#include <cstddef>
#include <cstdint>

#include "base/sql/mysql/data_source.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::sql::mysql::ParseDataSource({reinterpret_cast<const char*>(data), size}).Ignore();
  return 0;
}
