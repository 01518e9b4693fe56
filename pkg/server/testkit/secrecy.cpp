#include "pkg/server/testkit/secrecy.h"

#include "base/crypto/encoding.h"
#include "base/text/strings.h"
#include "brelko/engine.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"

namespace lumeris::testkit {
namespace {

/// The mapper's own list has the system's tables too on PostgreSQL.
std::string TablesSQL(std::string_view driver) {
  if (driver == "sqlite3") {
    return "SELECT name FROM sqlite_master WHERE type = 'table'";
  }
  return driver == "mysql" ? "SHOW TABLES" : "SELECT tablename FROM pg_tables WHERE schemaname = current_schema()";
}

std::string AllValues(sqlstore::SQLStore& store) {
  const auto rowsOf = [&](const std::string& query) {
    return MUST(store.FromSession({}, [&](db::DBSession& session) { return session.QuerySliceString(query); }));
  };
  std::string values;
  for (const std::vector<std::string>& table : rowsOf(TablesSQL(store.Engine().DriverName()))) {
    for (const std::vector<std::string>& row : rowsOf("SELECT * FROM " + store.Engine().Quote(table[0]))) {
      values += text::Join(row, "|") + "\n";
    }
  }
  return values;
}

}  // namespace

void ExpectKeptSecret(const std::vector<std::string>& secrets, const Console& console, const LogCapture& log) {
  const std::string logged = text::Join(log.Lines(), "\n");
  const std::string stored = AllValues(dynamic_cast<sqlstore::SQLStore&>(*console.Services().SQLStore));
  ASSERT_TRUE(logged.contains("level=debug") && stored.contains("Main Org.")) << "there is nothing to search";

  for (const std::string& secret : secrets) {
    for (const std::string& form :
         {secret, url::QueryEscape(secret), crypto::Base64Encode(secret), crypto::HexEncode(secret)}) {
      EXPECT_FALSE(logged.contains(form)) << "the log shows " << form;
      EXPECT_FALSE(stored.contains(form)) << "the database shows " << form;
    }
  }
}

}  // namespace lumeris::testkit
