#pragma once

#include <string_view>

#include "pkg/server/testkit/console.h"
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"

namespace lumeris::ngalert::store::testkit {

DBstore::Dependencies DependenciesOf(wiring::Graph& graph);

/// A console with the stores of unified alerting.
class StoresTest : public lumeris::testkit::ConsoleTest {
 protected:
  explicit StoresTest(std::string settings = "");

  DBstore store;
};

/// A rule of organisation 1 that can be stored, in the folder "folder" and the group "group".
models::AlertRule NewRule(std::string_view title);

}  // namespace lumeris::ngalert::store::testkit
