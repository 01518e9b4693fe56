#pragma once

#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/sql/db.h"

/// Real databases for tests:
///
///     class TeamsTest : public sql::testkit::DatabaseTest {};
///     ON_ALL_DATABASES(TeamsTest);
///
///     TEST_P(TeamsTest, StartsEmpty) {
///       auto db = database.Open();
///
/// The servers are those that scripts/with-servers names in the environment. A program that runs without it starts
/// its own when it first needs one. A server that cannot be had fails the test.
namespace lumeris::sql::testkit {

inline constexpr std::array<std::string_view, 3> AllDrivers{"sqlite3", "postgres", "mysql"};

/// A database that exists for as long as this object, which must outlive the connections to it.
class TestDatabase {
 public:
  /// An empty database.
  explicit TestDatabase(std::string_view driver);
  TestDatabase(const TestDatabase&) = delete;
  TestDatabase& operator=(const TestDatabase&) = delete;
  ~TestDatabase();

  /// A copy of the template called `name`, which `fill` makes out of an empty database once for the whole test run.
  /// `fill` must leave no connection open.
  static std::unique_ptr<TestDatabase> FromTemplate(std::string_view driver, std::string_view name,
                                                    const std::function<void(const TestDatabase&)>& fill);

  std::unique_ptr<DB> Open() const;

  bool IsSQLite() const { return Driver == "sqlite3"; }
  bool IsPostgres() const { return Driver == "postgres"; }
  bool IsMySQL() const { return Driver == "mysql"; }

  const std::string Driver;
  const std::string Name;  ///< On SQLite the path of its file.
  const std::string Host;  ///< "address:port"; empty on SQLite.
  const std::string User;  ///< Needs no password.
  const std::string DataSource;

 private:
  TestDatabase(std::string_view driver, std::string name, const std::string& original);

  bool outlivesProgram = false;
};

/// A fixture whose tests run once for each driver, each on an empty database.
class DatabaseTest : public ::testing::TestWithParam<std::string_view> {
 protected:
  TestDatabase database{GetParam()};
};

inline std::string NameOfDriver(const ::testing::TestParamInfo<std::string_view>& info) {
  return std::string(info.param);
}

}  // namespace lumeris::sql::testkit

namespace lumeris::sql {

inline void PrintTo(const Value& value, std::ostream* out) {
  *out << text::Format("%.80q of kind %d", value.String(), value.Kind());
}

}  // namespace lumeris::sql

/// Runs the tests of a fixture that takes a driver's name on all three databases.
#define ON_ALL_DATABASES(Fixture)                                                               \
  INSTANTIATE_TEST_SUITE_P(, Fixture, ::testing::ValuesIn(::lumeris::sql::testkit::AllDrivers), \
                           ::lumeris::sql::testkit::NameOfDriver)
