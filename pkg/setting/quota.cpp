/*
 * Reads the quota limits from [quota] and turns each group of them into a map from name to limit.
 * The descriptions at the top drive that conversion: `QuotaToMap` walks the described fields, so a
 * new limit needs an entry there as well as a line in `ReadQuotaSettings`. The target names are
 * those of the map, not of the settings: `user_org` is listed as `org_user`.
 */
#include "pkg/setting/quota.h"

#include "pkg/setting/readers.h"

namespace lumeris::setting {

DESCRIBE(OrgQuota, FIELD(User, .target = "org_user"), FIELD(DataSource, .target = "data_source"),
         FIELD(Dashboard, .target = "dashboard"), FIELD(ApiKey, .target = "api_key"),
         FIELD(AlertRule, .target = "alert_rule"));

DESCRIBE(UserQuota, FIELD(Org, .target = "org_user"));

DESCRIBE(GlobalQuota, FIELD(Org, .target = "org"), FIELD(User, .target = "user"),
         FIELD(DataSource, .target = "data_source"), FIELD(Dashboard, .target = "dashboard"),
         FIELD(ApiKey, .target = "api_key"), FIELD(Session, .target = "-"), FIELD(AlertRule, .target = "alert_rule"),
         FIELD(File, .target = "file"));

namespace {

QuotaMap QuotaToMap(records::ConstRef quota) {
  QuotaMap limits;
  for (const records::Field& field : quota.type->fields) {
    if (field.tags.target != "-") {
      // A field without a target is listed under its own name. If two fields shared a name, the
      // first would stay.
      limits.emplace(field.tags.target.empty() ? field.name : field.tags.target, records::GetInteger(quota[field]));
    }
  }
  return limits;
}

}  // namespace

QuotaMap OrgQuota::ToMap() const {
  return QuotaToMap(records::ConstRef::To(*this));
}

QuotaMap UserQuota::ToMap() const {
  return QuotaToMap(records::ConstRef::To(*this));
}

QuotaMap GlobalQuota::ToMap() const {
  return QuotaToMap(records::ConstRef::To(*this));
}

void ReadQuotaSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("quota");
  QuotaSettings& quota = cfg.Quota;
  quota.Enabled = section.Key("enabled").MustBool(false);
  quota.Org.User = section.Key("org_user").MustInt(10);
  quota.Org.DataSource = section.Key("org_data_source").MustInt(10);
  quota.Org.Dashboard = section.Key("org_dashboard").MustInt(10);
  quota.Org.ApiKey = section.Key("org_api_key").MustInt(10);
  quota.User.Org = section.Key("user_org").MustInt(10);
  // The global limits default to -1, which is no limit, while those for an org or a user default
  // to 10.
  quota.Global.User = section.Key("global_user").MustInt(-1);
  quota.Global.Org = section.Key("global_org").MustInt(-1);
  quota.Global.DataSource = section.Key("global_data_source").MustInt(-1);
  quota.Global.Dashboard = section.Key("global_dashboard").MustInt(-1);
  quota.Global.ApiKey = section.Key("global_api_key").MustInt(-1);
  quota.Global.Session = section.Key("global_session").MustInt(-1);
  quota.Global.File = section.Key("global_file").MustInt(-1);
  // Needs the unified alerting settings to be read before. While that system is off both limits
  // stay 0, and `ToMap` still lists them.
  if (cfg.UnifiedAlerting.IsEnabled()) {
    quota.Org.AlertRule = section.Key("org_alert_rule").MustInt(100);
    quota.Global.AlertRule = section.Key("global_alert_rule").MustInt(-1);
  }
}

}  // namespace lumeris::setting
