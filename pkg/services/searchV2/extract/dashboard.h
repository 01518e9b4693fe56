#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/services/searchV2/dslookup/dslookup.h"

/// What a dashboard's document says about it, in short.
namespace lumeris::extract {

struct PanelInfo {
  int64_t ID = 0;
  std::string Title;
  std::string Description;
  std::string Type;  ///< The panel's plug-in, or "row".
  std::string PluginVersion;
  std::vector<dslookup::DataSourceRef> Datasource;  ///< Of the panel and its queries, each once, in any order.
  std::vector<std::string> Transformer;
  std::vector<PanelInfo> Collapsed;  ///< Of a row. Their references are left as they were written.
};
RECORD(PanelInfo);

struct DashboardInfo {
  std::string UID;  ///< For the caller to fill in.
  int64_t ID = 0;
  std::string Title;
  std::string Description;
  std::vector<std::string> Tags;
  std::vector<std::string> TemplateVars;
  std::vector<dslookup::DataSourceRef> Datasource;  ///< Of all panels, each once, in any order.
  std::vector<PanelInfo> Panels;
  int64_t SchemaVersion = 0;
  int64_t LinkCount = 0;
  std::string TimeFrom;
  std::string TimeTo;
  std::string TimeZone;
  std::string Refresh;
  bool ReadOnly = false;
};
RECORD(DashboardInfo);

struct ReadDashboardResult {
  DashboardInfo Info;  ///< What was read before the failure.
  Result<> Outcome;    ///< Fails when the document is broken, or a value is of the wrong kind.
};

/// Reads the document in one pass, without a tree of it.
ReadDashboardResult ReadDashboard(std::string_view document, const dslookup::DatasourceLookup& lookup);

}  // namespace lumeris::extract
