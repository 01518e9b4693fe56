#include "pkg/services/featuremgmt/flag.h"
#include "pkg/services/featuremgmt/toggles.h"

namespace lumeris::featuremgmt {
namespace {

using enum FeatureFlagState::Value;

enum Trait : unsigned { NeedsDevMode = 1, NeedsRestart = 2, OnlyInFrontend = 4 };

struct Row {
  std::string_view name;
  FeatureFlagState::Value state;
  std::string_view description;
  unsigned traits = 0;
};

constexpr Row Rows[] = {
    {FlagReturnUnameHeader, Alpha, "Return the user's login in a header of every answer"},
    {FlagTrimDefaults, Beta, "Leave default values out of exported dashboards"},
    {FlagDisableEnvelopeEncryption, Stable, "Encrypt secrets with the secret key alone, without data keys"},
    {FlagDatabaseMetrics, Stable, "Measure and trace every database query"},
    {FlagDashboardPreviews, Alpha, "Render thumbnails of dashboards and show them in search results"},
    {FlagDashboardPreviewsAdmin, Alpha, "Manage the dashboard previews crawler process from the UI", NeedsDevMode},
    {FlagLiveConfig, Alpha, "Save Lumeris live configuration in SQL tables"},
    {FlagLivePipeline, Alpha, "Process live data by channel rules"},
    {FlagLiveServiceWebWorker, Alpha,
     "This will use a webworker thread to processes events rather than the main thread", OnlyInFrontend},
    {FlagQueryOverLive, Alpha, "Use Lumeris live websocket to execute backend queries", OnlyInFrontend},
    {FlagPanelTitleSearch, Alpha, "Search dashboards by the titles of their panels"},
    {FlagStrevoApmTable, Alpha, "Show APM table", OnlyInFrontend},
    {FlagPrometheusAzureOverrideAudience, Beta,
     "Let Prometheus data sources choose the audience of their Azure tokens"},
    {FlagInfluxdbBackendMigration, Alpha, "Query InfluxDB InfluxQL without the proxy", OnlyInFrontend},
    {FlagShowFeatureFlagsInUI, Alpha, "Show feature flags in the settings UI", NeedsDevMode},
    {FlagPublicDashboards, Alpha, "enables public access to dashboards"},
    {FlagZephrinLogLive, Alpha, "support websocket streaming for zephrinLog (early prototype)"},
    {FlagZephrinLogDataframeApi, Alpha, "use experimental zephrinLog api for websocket streaming (early prototype)"},
    {FlagSwaggerUi, Beta, "Serve a browser for the HTTP API"},
    {FlagFeatureHighlights, Stable, "Point out further features in the UI"},
    {FlagDashboardComments, Alpha, "Allow comments on dashboards"},
    {FlagAnnotationComments, Alpha, "Allow comments on annotations"},
    {FlagMigrationLocking, Beta, "Lock the database while its schema is migrated"},
    {FlagStorage, Alpha, "Keep dashboards and resources in configurable storage"},
    {FlagDashboardsFromStorage, Alpha, "Load dashboards from the generic storage interface", NeedsDevMode},
    {FlagExport, Alpha, "Export Lumeris instance (to git, etc)", NeedsDevMode},
    {FlagAzureMonitorResourcePickerForMetrics, Alpha, "New UI for Azure Monitor Metrics Query",
     NeedsDevMode | OnlyInFrontend},
    {FlagExplore2Dashboard, Beta, "Experimental Explore to Dashboard workflow", OnlyInFrontend},
    {FlagExploreMixedDatasource, Alpha, "Enable mixed datasource in Explore", OnlyInFrontend},
    {FlagTracing, Alpha, "Adds trace ID to error notifications", OnlyInFrontend},
    {FlagCommandPalette, Alpha, "Offer a palette of commands in the UI"},
    {FlagCorrelations, Alpha, "Manage correlations between data sources"},
    {FlagCloudWatchDynamicLabels, Stable, "Name CloudWatch series by dynamic labels"},
    {FlagDatasourceQueryMultiStatus, Alpha, "Answer with status 207 when some queries of a request fail"},
    {FlagTraceToMetrics, Alpha, "Enable trace to metrics links", OnlyInFrontend},
    {FlagPrometheusStreamingJSONParser, Beta, "Read Prometheus answers as a stream"},
    {FlagPrometheusStreamingJSONParserTest, Beta, "Read Prometheus answers both ways and log the differences"},
    {FlagValidateDashboardsOnSave, Alpha, "Validate dashboard JSON POSTed to api/dashboards/db", NeedsRestart},
    {FlagAutoMigrateGraphPanels, Beta, "Replace the angular graph panel with timeseries", OnlyInFrontend},
    {FlagPrometheusWideSeries, Alpha, "Return Prometheus series as one wide frame"},
    {FlagCanvasPanelNesting, Alpha, "Allow elements nesting", OnlyInFrontend},
    {FlagScenes, Alpha, "Experimental framework to build interactive dashboards", OnlyInFrontend},
    {FlagUseLegacyHeatmapPanel, Stable, "Keep the older heatmap panel"},
    {FlagDisableSecretsCompatibility, Alpha, "Disable duplicated secret storage in legacy tables", NeedsRestart},
    {FlagLogRequestsInstrumentedAsUnknown, Unknown, "Logs the path for requests that are instrumented as unknown"},
    {FlagDataConnectionsConsole, Alpha, "Show a page that gathers all data connections"},
    {FlagInternationalization, Alpha, "Show the UI in the user's language"},
    {FlagTopnav, Alpha, "Navigate from a bar at the top of the page"},
    {FlagQuillixEditor, Alpha, "Show the Quillix query editor"},
    {FlagRedshiftAsyncQueryDataSupport, Alpha, "Enable async query data support for Redshift", OnlyInFrontend},
    {FlagAthenaAsyncQueryDataSupport, Alpha, "Enable async query data support for Athena", OnlyInFrontend},
    {FlagIncreaseInMemDatabaseQueryCache, Unknown, "Enable more in memory caching for database queries"},
    {FlagUserRemoteCache, Alpha, "Keep signed-in users in the remote cache"},
    {FlagDatasourceLogger, Unknown, "Logs all datasource requests"},
    {FlagSessionRemoteCache, Alpha, "Keep sessions in the remote cache"},
};

}  // namespace

std::vector<FeatureFlag> BuiltInFlags() {
  std::vector<FeatureFlag> flags;
  for (const Row& row : Rows) {
    flags.push_back({.Name = std::string(row.name),
                     .Description = std::string(row.description),
                     .State = row.state,
                     .RequiresDevMode = (row.traits & NeedsDevMode) != 0,
                     .RequiresRestart = (row.traits & NeedsRestart) != 0,
                     .FrontendOnly = (row.traits & OnlyInFrontend) != 0});
  }
  return flags;
}

}  // namespace lumeris::featuremgmt
