#pragma once

#include <string>
#include <string_view>
#include <tuple>

#include "pkg/server/testkit/console.h"
#include "pkg/services/sqlstore/testkit/rows.h"

namespace lumeris::testkit {

/// A fixture for a service that has one store on the ORM and, with the toggle "newDBLibrary", one on the plain session.
class BothStoresTest : public ::testing::TestWithParam<std::tuple<std::string_view, bool>> {
 public:
  static std::string NameOf(const ::testing::TestParamInfo<ParamType>& info) {
    return std::string(std::get<0>(info.param)) + (std::get<1>(info.param) ? "_plain" : "_orm");
  }

 protected:
  /// `toggles` are further ones, separated by spaces.
  explicit BothStoresTest(std::string_view toggles = "", std::string_view settings = "")
      : console({.Driver = std::get<0>(GetParam()),
                 .Settings = text::Format("[feature_toggles]\nenable = %s %s\n%s", isPlain ? "newDBLibrary" : "",
                                          toggles, settings)}) {}

  const bool isPlain = std::get<1>(GetParam());
  const Context ctx;
  Console console;
  sqlstore::SQLStore& store = dynamic_cast<sqlstore::SQLStore&>(*console.Services().SQLStore);
};

}  // namespace lumeris::testkit

/// Runs the tests of such a fixture with each store on each database.
#define ON_BOTH_STORES(Fixture)                                                                                   \
  INSTANTIATE_TEST_SUITE_P(                                                                                       \
      , Fixture, ::testing::Combine(::testing::ValuesIn(::lumeris::sql::testkit::AllDrivers), ::testing::Bool()), \
      ::lumeris::testkit::BothStoresTest::NameOf)
