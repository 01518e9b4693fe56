/*
 * Turns a console path into a short name and sends whoever opens that name back to the path. A
 * POST stores the path through the short URL service and answers with the uid and a full link; a
 * GET on /goto looks the uid up, notes the visit and redirects. Both need a signed-in user. For a
 * name it can't resolve, the redirect handler returns an empty response, which leaves the request
 * to the index page.
 */
#include "pkg/api/shorturls/shorturls.h"

#include "base/text/strings.h"
#include "pkg/api/index/index_page.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/middleware/logger.h"
#include "pkg/services/shorturls/service.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/shortid.h"
#include "pkg/web/binding.h"

namespace lumeris::api {
namespace {

struct CreateShortURLCmd {
  std::string Path;
};
DESCRIBE(CreateShortURLCmd, FIELD(Path, .json = "path"));

}  // namespace

void ShortURLAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using middleware::RequireSignedIn;
  routes.Post("/api/short-urls", RequireSignedIn, routing::Wrap(this, &ShortURLAPI::CreateShortURL));
  routes.Get("/goto/:uid", RequireSignedIn, routing::Wrap(this, &ShortURLAPI::RedirectFromShortURL),
             [&page = services.IndexPage](models::ReqContext& c) { page.Index(c); });
}

response::Response ShortURLAPI::CreateShortURL(models::ReqContext& c) const {
  CreateShortURLCmd command;
  TRY_OR(web::Bind(c.Req(), command),
         response::Err(models::ErrShortURLBadRequest.Errorf("bad request data: %w", error)));
  logger.Debug("Received request to create short URL", "path", middleware::WithoutSecrets(command.Path));
  const models::ShortUrl created =
      TRY_OR(services.ShortURLs.CreateShortURL(c.Ctx(), c, command.Path), response::Err(error));
  // AppURL may end in a slash, so that is cut before /goto is added: otherwise the link would hold
  // two.
  const std::string url =
      text::Format("%s/goto/%s?orgId=%d", text::TrimSuffix(services.Cfg.AppURL, "/"), created.Uid, c.OrgID);
  c.Logger.Debug("Created short URL", "url", url);
  return response::JSON(http::StatusOK, json::Value::Object({{"uid", created.Uid}, {"url", url}}));
}

response::Response ShortURLAPI::RedirectFromShortURL(models::ReqContext& c) const {
  const std::string& uid = request::Param(c, ":uid");
  if (!util::IsValidShortUID(uid)) {
    return {};
  }
  const Result<models::ShortUrl> found = services.ShortURLs.GetShortURLByUID(c.Ctx(), c, uid);
  if (found.Is(models::ErrShortURLNotFound)) {
    logger.Debug("Not redirecting short URL since not found");
    return {};
  }
  if (!found) {
    logger.Error("Short URL redirection error", "err", found.Err());
    return {};
  }
  // A visit that can't be noted is only logged; the caller is still redirected.
  if (const Result<> noted = services.ShortURLs.UpdateLastSeenAt(c.Ctx(), *found); !noted) {
    logger.Error("Failed to update short URL last seen at", "error", noted.Err());
  }
  logger.Debug("Redirecting short URL", "path", middleware::WithoutSecrets(found->Path));
  // Joined without a separator, so AppURL has to end in a slash and the path has to be relative.
  return response::Redirect(services.Cfg.AppURL + found->Path);
}

}  // namespace lumeris::api
