/*
 * Declares the server's metrics as references that services update directly, all made in one
 * registry. Creating a Catalogue runs the member initializers in order, and each calls a private
 * helper that registers a metric and returns it; the constructor body then fills the map of
 * front-end recorders. A scrape reads the registry and not this class. Build, environment and
 * plugin information is added afterwards through the Set methods. Front-end timings come as named
 * events, for which FrontendRecorder finds the function that records the value.
 */
#pragma once

#include <functional>

#include "base/prom/registry.h"
#include "base/records/records.h"

namespace lumeris::metrics {

/// What the names of the server's own metrics begin with.
inline constexpr const char* Namespace = "ardentix_lumeris_tessaly";

// Name selects a recorder through FrontendRecorder, which then observes Value unchanged, so it
// must already be in the unit of that metric.
struct FrontendMetricEvent {
  std::string Name;
  double Value = 0;
};
RECORD(FrontendMetricEvent);

struct PostFrontendMetricsCommand {
  std::vector<FrontendMetricEvent> Events;
};
RECORD(PostFrontendMetricsCommand);

using FrontendMetricsRecorder = std::function<void(const FrontendMetricEvent&)>;

/// The server's own metrics, all registered from the start so that the first scrape sees them at zero. Scrapers rely
/// on the names, labels and buckets. Safe to use from any thread.
class Catalogue {
  prom::Registry& registry;  // First, because the members below are made in it.

 public:
  /// The catalogue in the process-wide registry. Services take a `Catalogue&`, so that a test can have its own.
  static Catalogue& Default();

  // The registry is kept by reference and must outlive the catalogue. Every catalogue registers
  // the same names, so give each a registry of its own.
  explicit Catalogue(prom::Registry& registry);

  prom::Registry& Registry() const { return registry; }

  /// Once for the process.
  void SetBuildInformation(std::string_view version, std::string_view revision, std::string_view branch,
                           int64_t buildUnixSeconds);

  /// Once for the process. Without labels there is no such metric.
  void SetEnvironmentInformation(const prom::Labels& labels);

  // Meant for one call per plugin. A repeat with the same values sets the same series to 1 again,
  // while a new version or signature status adds a series and leaves the old one at 1.
  void SetPluginBuildInformation(std::string_view pluginID, std::string_view pluginType, std::string_view version,
                                 std::string_view signatureStatus);

  /// The recorder of a timing that the front end reports, or null for a name that has none.
  const FrontendMetricsRecorder* FrontendRecorder(const std::string& name) const;

  // Requests and events.
  prom::Counter& InstanceStart = Counter("instance_start_total", "counter for started instances");
  // The three status counters start with the codes 200, 404, 500 and unknown at 0, so that even
  // the first response shows up as an increase.
  prom::CounterVec& PageResponseStatus = StatusCounters("page_response_status_total", "page http response status");
  prom::CounterVec& ApiResponseStatus = StatusCounters("api_response_status_total", "api http response status");
  prom::CounterVec& ProxyResponseStatus = StatusCounters("proxy_response_status_total", "proxy http response status");
  prom::Counter& ApiUserSignupStarted =
      Counter("api_user_signup_started_total", "amount of users who started the signup flow");
  prom::Counter& ApiUserSignupCompleted =
      Counter("api_user_signup_completed_total", "amount of users who completed the signup flow");
  prom::Counter& ApiUserSignupInvite = Counter("api_user_signup_invite_total", "amount of users who have been invited");
  prom::Counter& ApiAdminUserCreated = Counter("api_admin_user_created_total", "api admin user created counter");
  prom::Counter& ApiLoginPost = Counter("api_login_post_total", "api login post counter");
  prom::Counter& ApiLoginOauth = Counter("api_login_oauth_total", "api login oauth counter");
  prom::Counter& ApiLoginSaml = Counter("api_login_saml_total", "api login saml counter");
  prom::Counter& ApiOrgCreate = Counter("api_org_create_total", "api org created counter");
  prom::Counter& ApiDashboardSnapshotCreate =
      Counter("api_dashboard_snapshot_create_total", "dashboard snapshots created");
  prom::Counter& ApiDashboardSnapshotExternal =
      Counter("api_dashboard_snapshot_external_total", "external dashboard snapshots created");
  prom::Counter& ApiDashboardSnapshotGet = Counter("api_dashboard_snapshot_get_total", "loaded dashboards");
  prom::Counter& ApiModelsDashboardInsert = Counter("api_models_dashboard_insert_total", "dashboards inserted ");
  // A counter made by Counters has no series until a label value is first used, so unlike the
  // status counters it is missing from the first scrape.
  prom::CounterVec& AlertingResult = Counters("alerting_result_total", "alert execution result counter", {"state"});
  prom::CounterVec& AlertingNotificationSent =
      Counters("alerting_notification_sent_total", "counter for how many alert notifications have been sent", {"type"});
  prom::CounterVec& AlertingNotificationFailed =
      Counters("alerting_notification_failed_total", "counter for how many alert notifications have failed", {"type"});
  prom::Counter& AwsCloudwatchGetMetricStatistics =
      Counter("aws_cloudwatch_get_metric_statistics_total", "counter for getting metric statistics from aws");
  prom::Counter& AwsCloudwatchListMetrics =
      Counter("aws_cloudwatch_list_metrics_total", "counter for getting list of metrics from aws");
  prom::Counter& AwsCloudwatchGetMetricData =
      Counter("aws_cloudwatch_get_metric_data_total", "counter for getting metric data time series from aws");
  prom::Counter& DbDatasourceQueryById =
      Counter("db_datasource_query_by_id_total", "counter for getting datasource by id");
  // Label values go by position, status before type, as in RenderingRequestDuration. Both are
  // strings, so swapping them would compile and mislabel the series.
  prom::CounterVec& RenderingRequest =
      Counters("rendering_request_total", "counter for rendering requests", {"status", "type"});
  // The name ends in `_count` although this is a plain counter, not the count of a histogram or
  // summary.
  prom::Counter& PublicDashboardRequestCount =
      Counter("public_dashboard_request_count", "counter for public dashboards requests");
  prom::Counter& AccessEvaluationCount = Counter("access_evaluation_count", "number of evaluation calls");

  // Durations.
  prom::Summary& ApiDashboardSave = Summary("api_dashboard_save_milliseconds", "summary for dashboard save duration");
  // A summary without labels exposes the quantiles 0.5, 0.9 and 0.99 from the start, as NaN until
  // something is observed. Observe in the unit that the name gives, here milliseconds.
  prom::Summary& ApiDashboardGet = Summary("api_dashboard_get_milliseconds", "summary for dashboard get duration");
  prom::Summary& ApiDashboardSearch =
      Summary("api_dashboard_search_milliseconds", "summary for dashboard search duration");
  prom::Summary& ApiDataproxyRequestAll =
      Summary("api_dataproxy_request_all_milliseconds", "summary for dataproxy request duration");
  prom::Summary& AlertingExecutionTime =
      Summary("alerting_execution_time_milliseconds", "summary of alert execution duration");
  prom::Summary& LdapUsersSyncExecutionTime =
      Summary("ldap_users_sync_execution_time", "summary for LDAP users sync execution duration");
  // Quantiles are kept apart for each pair of status and type, and cannot be combined afterwards
  // into one for all requests.
  prom::SummaryVec& RenderingRequestDuration =
      Summaries("rendering_request_duration_milliseconds", "summary of rendering request duration", {"status", "type"});
  // Exposed as `access_permissions_duration`, with no namespace, unlike AccessEvaluationCount.
  // Anything above the last bound, 2.62144, counts only in the infinite bucket.
  prom::Histogram& AccessPermissionsDuration =
      AccessHistogram("access_permissions_duration", "Histogram for the runtime of permissions check function.");
  prom::Histogram& AccessEvaluationDuration =
      AccessHistogram("access_evaluation_duration", "Histogram for the runtime of evaluation function.");

  // Levels and totals.
  prom::Gauge& RenderingQueueSize = Gauge("rendering_queue_size", "size of rendering queue");
  // A gauge without labels reads 0 from registration until it is first set, so 0 can mean either
  // none or not yet counted.
  prom::Gauge& AlertingActiveAlerts = Gauge("alerting_active_alerts", "amount of active alerts");
  // Exposed names mix `stat_total_` and `stat_totals_`, so take them from the string and not from
  // the member: StatTotalDashboard is `stat_totals_dashboard`, but StatTotalUsers is
  // `stat_total_users`.
  prom::Gauge& StatTotalDashboard = Gauge("stat_totals_dashboard", "total amount of dashboards");
  prom::Gauge& StatTotalFolder = Gauge("stat_totals_folder", "total amount of folders");
  prom::Gauge& StatTotalUsers = Gauge("stat_total_users", "total amount of users");
  prom::Gauge& StatActiveUsers = Gauge("stat_active_users", "number of active users");
  prom::Gauge& StatTotalOrgs = Gauge("stat_total_orgs", "total amount of orgs");
  prom::Gauge& StatTotalPlaylists = Gauge("stat_total_playlists", "total amount of playlists");
  prom::Gauge& StatTotalViewers = Gauge("stat_totals_viewers", "total amount of viewers");
  prom::Gauge& StatTotalEditors = Gauge("stat_totals_editors", "total amount of editors");
  prom::Gauge& StatTotalAdmins = Gauge("stat_totals_admins", "total amount of admins");
  prom::Gauge& StatTotalActiveViewers = Gauge("stat_totals_active_viewers", "total amount of viewers");
  prom::Gauge& StatTotalActiveEditors = Gauge("stat_totals_active_editors", "total amount of active editors");
  prom::Gauge& StatTotalActiveAdmins = Gauge("stat_totals_active_admins", "total amount of active admins");
  // A series keeps its last value until it is set again, so a plugin whose datasources are all
  // gone has to be set to 0.
  prom::GaugeVec& StatTotalDatasource =
      Gauges("stat_totals_datasource", "total number of defined datasources, labeled by pluginId", {"plugin_id"});
  prom::Gauge& StatTotalDashboardVersions =
      Gauge("stat_totals_dashboard_versions", "total amount of dashboard versions in the database");
  prom::Gauge& StatTotalAnnotations = Gauge("stat_totals_annotations", "total amount of annotations in the database");
  prom::Gauge& StatTotalAlertRules = Gauge("stat_totals_alert_rules", "total amount of alert rules in the database");
  prom::Gauge& StatTotalLibraryPanels =
      Gauge("stat_totals_library_panels", "total amount of library panels in the database");
  prom::Gauge& StatTotalLibraryVariables =
      Gauge("stat_totals_library_variables", "total amount of library variables in the database");
  prom::GaugeVec& StatTotalDataKeys =
      Gauges("stat_totals_data_keys", "total amount of data keys in the database", {"active"});
  prom::Gauge& StatTotalPublicDashboard = Gauge("stat_totals_public_dashboard", "total amount of public dashboards");
  // Registered from the start but without a series, so it shows in a scrape only after
  // SetPluginBuildInformation has run.
  prom::GaugeVec& PluginBuildInfo = Gauges("plugin_build_info",
                                           "A metric with a constant '1' value labeled by pluginId, pluginType and "
                                           "version from which Ardentix lumeris plugin was built",
                                           {"plugin_id", "plugin_type", "version", "signature_status"});

 private:
  using LabelNames = std::vector<std::string>;

  // The initializers above may call these helpers although they are declared later, since the
  // class counts as complete there. They run during construction, so they may use `registry` but
  // not `frontendRecorders`, which does not exist yet.
  prom::Counter& Counter(const char* name, const char* help);
  prom::CounterVec& Counters(const char* name, const char* help, LabelNames labels);
  prom::CounterVec& StatusCounters(const char* name, const char* help);
  prom::Gauge& Gauge(const char* name, const char* help);
  prom::GaugeVec& Gauges(const char* name, const char* help, LabelNames labels);
  prom::Summary& Summary(const char* name, const char* help);
  prom::SummaryVec& Summaries(const char* name, const char* help, LabelNames labels);
  prom::Histogram& AccessHistogram(const char* name, const char* help);

  // Filled in the constructor and unchanged after it, so lookups need no lock and the pointers
  // from FrontendRecorder stay valid as long as the catalogue.
  std::map<std::string, FrontendMetricsRecorder> frontendRecorders;
};

}  // namespace lumeris::metrics
