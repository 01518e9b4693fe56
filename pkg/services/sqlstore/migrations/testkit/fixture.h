#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/testkit/expect.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::migrations::testkit {

using Lines = std::vector<std::string>;

/// A fixture for `ON_ALL_DATABASES` that runs the system's list, or parts of it, over rows written by hand.
class MigrationTest : public ::testing::TestWithParam<std::string_view> {
 protected:
  enum class Start { Empty, Migrated };

  explicit MigrationTest(Start start = Start::Migrated);

  /// What a start of the server does.
  Result<> Migrate();

  /// Leaves the database as a version would whose list ended just before `id`.
  void MigrateUpTo(std::string_view id);

  /// Takes the ids out of the log and migrates.
  Result<> RunAgain(const Lines& ids);

  /// The ids that a start would register now.
  Lines RegisteredIDs();

  /// The ids that have succeeded, in the order of the log.
  Lines LoggedIDs();

  void Exec(std::string_view statement);

  /// Each row is its values in SQL, separated by commas.
  void Insert(std::string_view table, std::string_view columns, const Lines& rows);

  /// `Insert` that also fills the columns created and updated.
  void InsertDated(std::string_view table, std::string_view columns, Lines rows);

  /// The rows of a query, each as its values separated by spaces. NULL is the empty text.
  Lines Rows(std::string_view query);

  const lumeris::testkit::LogCapture log;
  const std::unique_ptr<sql::testkit::TestDatabase> database;
  sqlstore::testkit::Surroundings around;
  const std::unique_ptr<sqlstore::SQLStore> store;
};

}  // namespace lumeris::migrations::testkit
