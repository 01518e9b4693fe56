#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "pkg/infra/log/log.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/web/context.h"

namespace lumeris::prom {
class Summary;
}

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::models {

struct UserToken;

/// What every API handler receives: the request (`c.Query("q")`, `c.JSON(...)`) and its caller (`c.OrgID`,
/// `c.HasRole(...)`). The context handler makes one for each request and stores it under `ctxkey::Key`.
/// For the request's own task only.
class ReqContext : public web::Context, public user::SignedInUser {
 public:
  /// With nobody signed in.
  ReqContext(web::Context context, log::Logger logger) : web::Context(std::move(context)), Logger(std::move(logger)) {}

  /// The caller alone, to hand to a service or to replace as a whole.
  user::SignedInUser& User() { return *this; }
  const user::SignedInUser& User() const { return *this; }

  /// Whether an operation failed only because the client has left. Whoever leaves a page cancels its requests, which is
  /// nobody's failure: it is told at debug level, if at all.
  bool HasClientLeft(const Error& error) const;

  /// When `HasClientLeft`, answers with 499 and without a body. `Handle`, `JsonApiErr` and the responses of handlers do
  /// this first.
  bool AnswerIfClientLeft(const Error& error) const;

  /// Answers with the HTML error page. An error is logged, and outside production also shown.
  void Handle(const setting::Cfg& cfg, int status, std::string_view title,
              const std::optional<Error>& error = {}) const;

  /// Answers with {"message": ...}. An error is logged, and outside production also shown.
  void JsonApiErr(int status, std::string_view message, const std::optional<Error>& error = {}) const;

  /// Whether the path begins with "/api", which decides between JSON and a page for a refusal.
  bool IsApiRequest() const { return Req().URL.Path.starts_with("/api"); }

  /// Unlike `HasRole`, this goes by the role in the organisation alone.
  bool HasUserRole(const roletype::RoleType& role) const { return OrgRole.Includes(role); }
  bool HasHelpFlag(user::HelpFlags1 flag) const { return HelpFlags1.HasFlag(flag); }

  /// Has the request's duration, in milliseconds, observed into `timer` when it is over.
  void TimeRequest(prom::Summary& timer) { PerfmonTimer = &timer; }

  /// `QueryBool`, or `fallback` when the field is absent or empty.
  bool QueryBoolWithDefault(std::string_view field, bool fallback) const;

  /// The session, for a caller who came with the login cookie.
  std::shared_ptr<models::UserToken> UserToken;
  /// The stored hash of the password that this request has given; empty for who came with anything else.
  std::string PasswordHash;
  bool IsSignedIn = false;
  /// The image renderer is calling, with its render key.
  bool IsRenderCall = false;
  /// Anonymous access is on, and this caller makes use of it.
  bool AllowAnonymous = false;
  bool SkipCache = false;
  log::Logger Logger;
  /// What the content security policy asks of this answer's scripts.
  std::string RequestNonce;
  bool IsPublicDashboardView = false;
  prom::Summary* PerfmonTimer = nullptr;
  /// Why the login cookie led to no session.
  std::optional<Error> LookupTokenErr;
  /// Why nobody can tell whose the login cookie is: the look-up of the session, or of its user, has failed. So the
  /// caller may well be signed in.
  std::optional<Error> IdentityFailure;
};

}  // namespace lumeris::models
