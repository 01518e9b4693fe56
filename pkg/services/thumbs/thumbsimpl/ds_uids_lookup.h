#pragma once

#include "pkg/services/thumbs/thumbsimpl/crawler_auth.h"
#include "pkg/services/thumbs/thumbsimpl/repository.h"

namespace lumeris::thumbs {

/// Finds through the search index which data sources a dashboard shows. Safe to use from any thread.
class DsUidsLookup {
 public:
  DsUidsLookup(searchV2::SearchService& search, const CrawlerAuth& auth) : search(search), auth(auth) {}

  /// Without the console's own data source, which everybody may query. Absent while the search is switched off.
  Result<DatasourceUIDs> GetDatasourceUidsForDashboard(const Context& ctx, std::string_view dashboardUID,
                                                       int64_t orgID) const;

 private:
  searchV2::SearchService& search;
  const CrawlerAuth& auth;
};

}  // namespace lumeris::thumbs
