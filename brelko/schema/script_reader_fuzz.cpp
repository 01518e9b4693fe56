/*
 * Feeds arbitrary bytes to the script reader under each of four database types, reading statements
 * until the input ends or fails.
 */
#include "brelko/schema/script_reader.h"
#include "brelko/uri.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  using namespace brelko::dbtype;
  for (const std::string_view type : {SQLite, MySQL, Postgres, MSSQL}) {
    io::StringReader script(std::string(data, data + size));
    brelko::schema::ScriptReader statements(script, type);
    while (statements.Next().Or(std::nullopt)) {
    }
  }
  return 0;
}
