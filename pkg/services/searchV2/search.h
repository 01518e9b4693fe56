#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "base/records/records.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::searchV2 {

/// A field of the index, whose values are counted over all matches.
struct FacetField {
  std::string Field;
  int64_t Limit = 0;  ///< How many values; below 1 stands for 50.
};
RECORD(FacetField);

/// What to search for. Empty fields don't filter.
struct DashboardQuery {
  std::string Query;  ///< The user's text; "*" matches everything too.
  std::string Location;
  std::string Sort;  ///< Empty: the best matches first.
  std::string Datasource;
  std::vector<std::string> Tags;  ///< A match has all of them.
  std::vector<std::string> Kind;  ///< "folder", "dashboard" or "panel".
  std::string PanelType;
  std::vector<std::string> UIDs;
  bool Explain = false;  ///< Adds how the score came about.
  bool WithAllowedActions = false;
  std::vector<FacetField> Facet;
  bool SkipLocation = false;
  std::string HasPreview;
  int64_t Limit = 0;  ///< Below 1 stands for 50.
  int64_t From = 0;   ///< How many matches to skip.
};
RECORD(DashboardQuery);

struct IsSearchReadyResponse {
  bool IsReady = false;
  std::string Reason;  ///< Why not.
};

/// The full-text search in dashboards, folders and panels. Safe to use from any thread.
class SearchService {
 public:
  virtual ~SearchService() = default;

  /// Whether the search is switched off.
  virtual bool IsDisabled() const = 0;

  /// Has the whole index built anew, and doesn't wait for that. A request that is already pending covers this one.
  virtual void TriggerReIndex() = 0;

  /// When only the organisation's index is missing, this has it built in the background.
  virtual IsSearchReadyResponse IsReady(const Context& ctx, int64_t orgID) = 0;

  /// What the user may see of the matches.
  virtual backend::DataResponse DoDashboardQuery(const Context& ctx, const std::optional<backend::User>& user,
                                                 int64_t orgID, const DashboardQuery& query) = 0;
};

}  // namespace lumeris::searchV2
