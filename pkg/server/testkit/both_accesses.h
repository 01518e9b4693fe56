#pragma once

#include <string>
#include <string_view>
#include <tuple>

#include "pkg/server/testkit/console.h"
#include "pkg/services/accesscontrol/role_registry.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::testkit {

/// A fixture for what must hold with access control and without it. The fixed roles are in force.
class BothAccessesTest : public ::testing::TestWithParam<std::tuple<std::string_view, bool>> {
 public:
  static std::string NameOf(const ::testing::TestParamInfo<ParamType>& info) {
    return std::string(std::get<0>(info.param)) + (std::get<1>(info.param) ? "_rbac" : "_legacy");
  }

 protected:
  explicit BothAccessesTest(std::string_view settings = "")
      : console({.Driver = std::get<0>(GetParam()),
                 .Settings = text::Format("[rbac]\nenabled = %t\n%s", hasAccessControl, settings)}) {
    MUST(graph.RoleRegistry->RegisterFixedRoles(ctx));
  }

  const bool hasAccessControl = std::get<1>(GetParam());
  const Context ctx;
  Console console;
  wiring::Graph& graph = console.Services();
};

}  // namespace lumeris::testkit

/// Runs the tests of such a fixture in both ways on each database.
#define WITH_AND_WITHOUT_ACCESS_CONTROL(Fixture)                                                                  \
  INSTANTIATE_TEST_SUITE_P(                                                                                       \
      , Fixture, ::testing::Combine(::testing::ValuesIn(::lumeris::sql::testkit::AllDrivers), ::testing::Bool()), \
      ::lumeris::testkit::BothAccessesTest::NameOf)
