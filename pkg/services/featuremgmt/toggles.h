#pragma once

#include <string_view>

namespace lumeris::featuremgmt {

/// Says which optional features are on. This never changes after start-up; ask from any thread.
class FeatureToggles {
 public:
  virtual ~FeatureToggles() = default;

  virtual bool IsEnabled(std::string_view name) const = 0;
};

// The names of the built-in toggles, which built_in_flags.cpp describes.
inline constexpr std::string_view FlagReturnUnameHeader = "returnUnameHeader";
inline constexpr std::string_view FlagTrimDefaults = "trimDefaults";
inline constexpr std::string_view FlagDisableEnvelopeEncryption = "disableEnvelopeEncryption";
inline constexpr std::string_view FlagDatabaseMetrics = "database_metrics";
inline constexpr std::string_view FlagDashboardPreviews = "dashboardPreviews";
inline constexpr std::string_view FlagDashboardPreviewsAdmin = "dashboardPreviewsAdmin";
inline constexpr std::string_view FlagLiveConfig = "live-config";
inline constexpr std::string_view FlagLivePipeline = "live-pipeline";
inline constexpr std::string_view FlagLiveServiceWebWorker = "live-service-web-worker";
inline constexpr std::string_view FlagQueryOverLive = "queryOverLive";
inline constexpr std::string_view FlagPanelTitleSearch = "panelTitleSearch";
inline constexpr std::string_view FlagStrevoApmTable = "strevoApmTable";
inline constexpr std::string_view FlagPrometheusAzureOverrideAudience = "prometheusAzureOverrideAudience";
inline constexpr std::string_view FlagInfluxdbBackendMigration = "influxdbBackendMigration";
inline constexpr std::string_view FlagShowFeatureFlagsInUI = "showFeatureFlagsInUI";
inline constexpr std::string_view FlagPublicDashboards = "publicDashboards";
inline constexpr std::string_view FlagZephrinLogLive = "zephrinLogLive";
inline constexpr std::string_view FlagZephrinLogDataframeApi = "zephrinLogDataframeApi";
inline constexpr std::string_view FlagSwaggerUi = "swaggerUi";
inline constexpr std::string_view FlagFeatureHighlights = "featureHighlights";
inline constexpr std::string_view FlagDashboardComments = "dashboardComments";
inline constexpr std::string_view FlagAnnotationComments = "annotationComments";
inline constexpr std::string_view FlagMigrationLocking = "migrationLocking";
inline constexpr std::string_view FlagStorage = "storage";
inline constexpr std::string_view FlagDashboardsFromStorage = "dashboardsFromStorage";
inline constexpr std::string_view FlagExport = "export";
inline constexpr std::string_view FlagAzureMonitorResourcePickerForMetrics = "azureMonitorResourcePickerForMetrics";
inline constexpr std::string_view FlagExplore2Dashboard = "explore2Dashboard";
inline constexpr std::string_view FlagExploreMixedDatasource = "exploreMixedDatasource";
inline constexpr std::string_view FlagTracing = "tracing";
inline constexpr std::string_view FlagCommandPalette = "commandPalette";
inline constexpr std::string_view FlagCorrelations = "correlations";
inline constexpr std::string_view FlagCloudWatchDynamicLabels = "cloudWatchDynamicLabels";
inline constexpr std::string_view FlagDatasourceQueryMultiStatus = "datasourceQueryMultiStatus";
inline constexpr std::string_view FlagTraceToMetrics = "traceToMetrics";
inline constexpr std::string_view FlagPrometheusStreamingJSONParser = "prometheusStreamingJSONParser";
inline constexpr std::string_view FlagPrometheusStreamingJSONParserTest = "prometheusStreamingJSONParserTest";
inline constexpr std::string_view FlagValidateDashboardsOnSave = "validateDashboardsOnSave";
inline constexpr std::string_view FlagAutoMigrateGraphPanels = "autoMigrateGraphPanels";
inline constexpr std::string_view FlagPrometheusWideSeries = "prometheusWideSeries";
inline constexpr std::string_view FlagCanvasPanelNesting = "canvasPanelNesting";
inline constexpr std::string_view FlagScenes = "scenes";
inline constexpr std::string_view FlagUseLegacyHeatmapPanel = "useLegacyHeatmapPanel";
inline constexpr std::string_view FlagDisableSecretsCompatibility = "disableSecretsCompatibility";
inline constexpr std::string_view FlagLogRequestsInstrumentedAsUnknown = "logRequestsInstrumentedAsUnknown";
inline constexpr std::string_view FlagDataConnectionsConsole = "dataConnectionsConsole";
inline constexpr std::string_view FlagInternationalization = "internationalization";
inline constexpr std::string_view FlagTopnav = "topnav";
inline constexpr std::string_view FlagQuillixEditor = "quillixEditor";
inline constexpr std::string_view FlagRedshiftAsyncQueryDataSupport = "redshiftAsyncQueryDataSupport";
inline constexpr std::string_view FlagAthenaAsyncQueryDataSupport = "athenaAsyncQueryDataSupport";
inline constexpr std::string_view FlagIncreaseInMemDatabaseQueryCache = "increaseInMemDatabaseQueryCache";
inline constexpr std::string_view FlagUserRemoteCache = "userRemoteCache";
inline constexpr std::string_view FlagDatasourceLogger = "datasourceLogger";
inline constexpr std::string_view FlagSessionRemoteCache = "sessionRemoteCache";

/// Not a built-in one: it is asked of the settings, which have it before the database is opened.
inline constexpr std::string_view FlagNewDBLibrary = "newDBLibrary";

}  // namespace lumeris::featuremgmt
