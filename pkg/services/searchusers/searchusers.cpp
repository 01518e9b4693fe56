/*
 * Answers HTTP requests for users with JSON. Both handlers call Search, which builds the query
 * from the request, runs it through the user service and completes each hit with its avatar and
 * sign-in labels. One handler returns the bare list, the other the whole result with its paging
 * figures, and both turn an error into a failure response.
 */
#include "pkg/services/searchusers/searchusers.h"

#include "pkg/api/dtos/gravatar.h"
#include "pkg/api/request/request.h"
#include "pkg/models/auth_module_label.h"
#include "pkg/services/user/filter.h"
#include "pkg/services/user/user.h"

namespace lumeris::searchusers {
namespace {

constexpr std::string_view SearchFailed = "Failed to fetch users";

}  // namespace

response::Response OSSService::SearchUsers(models::ReqContext& c) const {
  const auto found = TRY_OR(Search(c), response::For(error, SearchFailed));
  // No match gives the JSON value null, not an empty array.
  if (found.Users.empty()) {
    return response::JSON(http::StatusOK, nullptr);
  }
  return response::JSON(http::StatusOK, found.Users);
}

response::Response OSSService::SearchUsersWithPaging(models::ReqContext& c) const {
  return response::JSON(http::StatusOK, TRY_OR(Search(c), response::For(error, SearchFailed)));
}

Result<models::SearchUserQueryResult> OSSService::Search(models::ReqContext& c) const {
  const request::Page page = request::RequestedPage(c);
  models::SearchUsersQuery query{
      .SignedInUser = &c.User(),
      .Query = c.Query("query"),
      .Page = page.Number,
      .Limit = page.Size,
  };
  // Filter names double as query parameter names. GetFilter returns null for a parameter that is
  // absent or unusable, and that filter is skipped.
  for (const auto& [name, handler] : filters.GetFilterList()) {
    if (auto filter = filters.GetFilter(name, c.QueryStrings(name))) {
      query.Filters.push_back(std::move(filter));
    }
  }

  models::SearchUserQueryResult found = TRY(users.Search(c.Ctx(), query));
  for (models::UserSearchHitDTO& hit : found.Users) {
    hit.AvatarUrl = dtos::GetGravatarUrl(cfg, hit.Email);
    for (const std::string& authModule : hit.AuthModule.Modules) {
      hit.AuthLabels.emplace_back(models::AuthModuleLabel(authModule));
    }
  }
  // Reports the page and limit actually used, not the raw parameters: a request with perpage=-5 is
  // answered with perPage 1000.
  found.Page = query.Page;
  found.PerPage = query.Limit;
  return found;
}

}  // namespace lumeris::searchusers
