#pragma once

#include <vector>

#include "pkg/services/searchV2/searchimpl/org_index.h"

namespace lumeris::searchV2 {

struct DashboardQuery;

/// The folders and dashboards that somebody may read.
class ResourceFilter {
 public:
  explicit ResourceFilter(std::vector<std::string> uids);

  bool operator()(std::string_view uid) const;

 private:
  size_t PlaceOf(std::string_view uid) const;

  std::vector<std::string> uids;
  /// A hash table of the uids' numbers, from 1; 0 is free. It is made for every search, so it must cost little.
  std::vector<uint32_t> places;
};

/// How one clause of the query added to a score.
struct ScorePart {
  std::string_view Reason;
  double Value = 0;
};

struct Hit {
  const searchV2::Segment* Segment = nullptr;
  uint32_t Entity = 0;
  uint32_t Document = 0;
  double Score = 0;
};

struct FacetValue {
  std::string Value;
  uint64_t Count = 0;
};

struct Facet {
  std::string Field;
  std::vector<FacetValue> Values;  ///< The most frequent first.
};

struct Matches {
  uint64_t Count = 0;
  double MaxScore = 0;
  std::vector<Hit> Page;
  std::vector<std::vector<ScorePart>> Explanations;  ///< For each hit of the page, when the query asks for them.
  std::vector<Facet> Facets;  ///< In the query's order. A field that it names twice is counted once.
};

/// Whether the query looks for no text.
bool IsMatchAll(const DashboardQuery& query);

/// What of the index fits the query and may be read. The hits refer to the index, which must outlive them.
Matches FindMatches(const OrgIndex& index, const ResourceFilter& filter, const DashboardQuery& query);

/// The most frequent values of a field among all panels.
std::vector<FacetValue> CountPanels(const OrgIndex& index, Field field, int64_t limit);

}  // namespace lumeris::searchV2
