#pragma once

#include "pkg/api/response/response.h"

namespace lumeris::models {
struct SearchUserQueryResult;
}
namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::user {
class SearchUserFilter;
class Service;
}  // namespace lumeris::user

namespace lumeris::searchusers {

/// The handlers that list the users of the whole server, by login. They read the parameters "query", "page", "perpage"
/// and those named like a filter. Their routes need the permission "users:read".
class OSSService {
 public:
  OSSService(const user::SearchUserFilter& filters, user::Service& users, const setting::Cfg& cfg)
      : filters(filters), users(users), cfg(cfg) {}

  /// Returns the users of the page alone.
  response::Response SearchUsers(models::ReqContext& c) const;

  /// Returns them with the number of all that match, and the page.
  response::Response SearchUsersWithPaging(models::ReqContext& c) const;

 private:
  Result<models::SearchUserQueryResult> Search(models::ReqContext& c) const;

  const user::SearchUserFilter& filters;
  user::Service& users;
  const setting::Cfg& cfg;
};

}  // namespace lumeris::searchusers
