/*
 * Runs an SQL script statement by statement, straight on the database, and collects the results in
 * script order.
 */
#include "base/os/file.h"
#include "brelko/engine.h"
#include "brelko/schema/script_reader.h"

namespace lumeris::brelko {

Result<std::vector<sql::ExecResult>> Engine::Import(io::Reader& script) const {
  schema::ScriptReader statements(script, DBType());
  std::vector<sql::ExecResult> results;
  while (const std::optional<std::string> statement = TRY(statements.Next())) {
    if (showSQL && !showExecTime) {
      LogStatement(*logger, *statement, {});
    }
    // The first failure ends the import and returns only the error; statements already run are not
    // undone here.
    results.push_back(TRY(db->Exec(defaultContext, *statement)));
  }
  return results;
}

Result<std::vector<sql::ExecResult>> Engine::ImportFile(std::string_view path) const {
  os::File file = TRY(os::File::Open(path));
  return Import(file);
}

}  // namespace lumeris::brelko
