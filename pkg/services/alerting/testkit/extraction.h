#pragma once

#include "base/text/numbers.h"
#include "pkg/services/alerting/channel_store.h"
#include "pkg/services/alerting/conditions/query.h"
#include "pkg/services/alerting/engineimpl/extractor.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/datasources/permissions/permissions.h"
#include "pkg/services/datasources/testkit/idle.h"

namespace lumeris::alerting::testkit {

/// The default has the id 1, and the uid or name of any other is its id. Looking for "out of reach" fails.
class SomeDataSources final : public lumeris::datasources::testkit::IdleDataSources {
 public:
  // The uid takes precedence over the name. A uid of "12" yields id 12, while "prod" is not a
  // number and yields the not-found error. The text "out of reach" gives a different error, so
  // tests can tell a failed lookup from a missing data source.
  Result<datasources::DataSource> GetDataSource(const Context&, const datasources::GetDataSourceQuery& query) override {
    const std::string& text = query.Uid.empty() ? query.Name : query.Uid;
    if (text == "out of reach") {
      return errors::New("out of reach");
    }
    const int64_t id = TRY_OR(text::ParseInt(text), datasources::DataSourceNotFoundError);
    return datasources::DataSource{.Id = id};
  }
  Result<datasources::DataSource> GetDefaultDataSource(const Context&, int64_t) override {
    return datasources::DataSource{.Id = 1};
  }
};

/// Has channel 7.
struct SomeChannels final : AlertNotificationStore {
  Result<std::set<int64_t>> GetAlertNotificationIDs(const Context&, int64_t) override { return std::set<int64_t>{7}; }
  Result<std::vector<models::AlertNotification>> GetAlertNotificationsToSend(const Context&, int64_t,
                                                                             const std::vector<std::string>&,
                                                                             const std::vector<int64_t>&) override {
    // Fail must not return, since no value follows it.
    errors::Fail("not asked for");
  }
  Result<AlertNotificationState> GetOrCreateAlertNotificationState(const Context&,
                                                                   const GetOrCreateNotificationStateQuery&) override {
    errors::Fail("not asked for");
  }
  Result<int64_t> SetAlertNotificationStateToPending(const Context&,
                                                     const SetAlertNotificationStateToPendingCommand&) override {
    errors::Fail("not asked for");
  }
  Result<> SetAlertNotificationStateToComplete(const Context&,
                                               const SetAlertNotificationStateToCompleteCommand&) override {
    errors::Fail("not asked for");
  }
};

/// Allows all data sources but 9.
struct Allowed final : datasources::permissions::DatasourcePermissionsService {
  Result<std::vector<std::string>> FilterDatasourceUidsBasedOnQueryPermissions(
      const Context&, const user::SignedInUser&, const std::vector<std::string>&) override {
    errors::Fail("not asked for");
  }
  Result<std::vector<datasources::DataSource>> FilterDatasourcesBasedOnQueryPermissions(
      const Context&, const user::SignedInUser&, const std::vector<datasources::DataSource>& all) override {
    // Only the first entry decides: a list starting with 9 comes back empty, any other comes back
    // whole. An empty list makes at() throw, so callers must pass at least one data source.
    return all.at(0).Id == 9 ? std::vector<datasources::DataSource>() : all;
  }
};

/// The extraction of alerts from dashboards, without a server around it.
struct Extraction {
  SomeDataSources DataSources;
  Allowed Permissions;
  SomeChannels Channels;
  const ConditionFactories Conditions = {{"query", conditions::NewQueryCondition}};
  // Has to stay last: members are initialised in the order of their declaration, and this one is
  // given all those above. It is also destroyed first.
  DashAlertExtractorService Extractor{{Permissions, DataSources, Channels, Conditions}};
};

}  // namespace lumeris::alerting::testkit
