#include "pkg/cmd/tessaly-cli/commands/datamigrations/encrypt_datasource_passwords.h"

#include <map>

#include "base/json/json.h"
#include "base/os/console.h"
#include "base/os/paint.h"
#include "base/text/bytes.h"
#include "base/text/numbers.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/util/encryption.h"
#include "pkg/util/strings.h"

namespace lumeris::cli::datamigrations {
namespace {

const std::vector<std::string> Types{"mysql", "influxdb", "elasticsearch", "graphite", "prometheus", "opentsdb"};

db::DBSession& InTheClear(db::DBSession& session, const std::string& column) {
  session.Table("data_source").In("type", Types).And(text::Format("%s IS NOT NULL AND %s <> ''", column, column));
  return session;
}

/// Returns false when the password has gone since it was seen.
Result<bool> UpdateRow(db::DBSession& session, const std::string& column, int64_t id, std::string_view secretKey) {
  InTheClear(session, column).And("id = ?", id).Select(column + ", secure_json_data").ForUpdate();
  const std::vector<std::vector<std::string>> rows = TRY(session.QuerySliceString());
  if (rows.empty()) {
    return false;
  }
  const std::string& stored = rows.front().at(1);
  std::map<std::string, Bytes> settings;
  if (!stored.empty()) {
    settings = TRY((json::Unmarshal<std::map<std::string, Bytes>>(stored)));
  }
  settings[util::ToCamelCase(column)] = ToBytes(TRY(util::Encrypt(rows.front().at(0), secretKey)));
  const std::string updated =
      TRY_OR(json::Marshal(settings), errors::Format("marshaling newSecureJsonData failed: %w", error));
  TRY(session.Exec(text::Format("UPDATE data_source SET secure_json_data = ?, %s = '' WHERE id = ?", column), updated,
                   id));
  return true;
}

/// Returns how many passwords it has moved.
Result<int> MigrateColumn(db::DB& db, const std::string& column, std::string_view secretKey) {
  const Context ctx;
  const auto rows = TRY_OR(
      db.FromSession(
          ctx, [&](db::DBSession& session) { return InTheClear(session, column).Select("id").QuerySliceString(); }),
      errors::Format("failed to select column: %s: %w", column, error));
  int count = 0;
  for (const std::vector<std::string>& row : rows) {
    const int64_t id = TRY(text::ParseInt(row.at(0)));
    const auto update = [&](db::DBSession& session) { return UpdateRow(session, column, id, secretKey); };
    count += TRY_OR(db.FromTransaction(ctx, update), errors::Format("failed to update column: %s: %w", column, error));
  }
  return count;
}

}  // namespace

Result<> EncryptDatasourcePasswords(db::DB& db, std::string_view secretKey) {
  const std::string done = os::Paint(os::Color::Green, "✔");
  std::string report;
  for (const char* column : {"password", "basic_auth_password"}) {
    if (const int count = TRY(MigrateColumn(db, column, secretKey)); count > 0) {
      report += text::Format("%s Encrypted %s field for %d datasources \n", done, column, count);
    }
  }
  if (report.empty()) {
    report = text::Format("%s All datasources secrets are already encrypted\n", done);
  }
  os::Print(
      "\n%s\nWarning: Datasource provisioning files need to be manually changed to prevent overwriting of the data "
      "during provisioning.",
      report);
  return {};
}

}  // namespace lumeris::cli::datamigrations
