/*
 * Serves reading and creating comments. Each handler binds the request body to a command, passes
 * it to the comments service with the caller's organisation and identity, and wraps the result in
 * a JSON object with one key. The read is a POST too, since its object and paging come in the
 * body. TRY and TRY_OR leave a handler early with the refusal.
 */
#include "pkg/api/comments/comments.h"

#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/comments/comments.h"

namespace lumeris::api {
namespace {

response::Response Refusal(const Error& error) {
  return response::For(error, "internal error", {{comments::ErrPermissionDenied, http::StatusForbidden, ""}});
}

}  // namespace

void CommentsAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  const auto addRoutes = [&](routing::RouteRegister& comments) {
    comments.Post("/get", routing::Wrap(this, &CommentsAPI::CommentsGet));
    comments.Post("/create", routing::Wrap(this, &CommentsAPI::CommentsCreate));
  };
  routes.Group("/api/comments", addRoutes, middleware::RequireSignedIn);
}

response::Response CommentsAPI::CommentsGet(models::ReqContext& c) const {
  const auto command = TRY(request::Bound<comments::GetCmd>(c));
  const std::vector<comments::CommentDto> found =
      TRY_OR(services.Comments.Get(c.Ctx(), c.OrgID, c, command), Refusal(error));
  return response::JSON(http::StatusOK, std::map<std::string, std::vector<comments::CommentDto>>{{"comments", found}});
}

response::Response CommentsAPI::CommentsCreate(models::ReqContext& c) const {
  const auto command = TRY(request::Bound<comments::CreateCmd>(c));
  // A caller with no user ID, such as a key, gets past this point only as a server or organisation
  // admin. Callers with a user ID skip the test and are judged by the service.
  if (c.UserID == 0 && !c.IsZephrinAdmin && c.OrgRole != roletype::RoleAdmin) {
    return response::Error(http::StatusForbidden, "admin role required");
  }
  const comments::CommentDto created = TRY_OR(services.Comments.Create(c.Ctx(), c.OrgID, c, command), Refusal(error));
  return response::JSON(http::StatusOK, std::map<std::string, comments::CommentDto>{{"comment", created}});
}

}  // namespace lumeris::api
