/*
 * Checks on the supported test databases that two callers who add a data source at the same moment
 * do not both succeed, and that the loser learns which value was taken.
 */
#include "pkg/services/datasources/service/store.h"

#include "base/testkit/expect.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::datasources::service {
namespace {

class DataSourceStoreTest : public sqlstore::testkit::StoreTest {
 protected:
  Result<> Add(const Context& inside, const std::string& name, const std::string& uid) {
    return dataSources.AddDataSource(inside, {.Name = name, .Type = "prometheus", .Uid = uid, .OrgId = 1}, {}).Status();
  }

  metrics::Catalogue catalogue{around.Metrics};
  const SqlStore dataSources{store, around.Clock, catalogue};
};
ON_ALL_DATABASES(DataSourceStoreTest);

// The shared name contains the word "uid" and WriteError asks about the uid first, so mistaking
// the value for the column would give the wrong error. In the second race the names differ and the
// uid is given, so no check precedes the insert and the unique index alone decides.
TEST_P(DataSourceStoreTest, OfTwoWhoTakeANameOrAUidAtOnceOneIsToldSo) {
  const auto first = [&](const Context& inside) { return Add(inside, "the uid", "a"); };
  EXPECT_FAILS(Race(first, [&] { return Add(ctx, "the uid", "b"); }), DataSourceNameExistsError);
  const auto second = [&](const Context& inside) { return Add(inside, "one", "c"); };
  EXPECT_FAILS(Race(second, [&] { return Add(ctx, "two", "c"); }), DataSourceUidExistsError);
}

}  // namespace
}  // namespace lumeris::datasources::service
