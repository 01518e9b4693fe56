#include "pkg/services/contexthandler/render_key.h"

#include "base/tasks/clock.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/models/req_context.h"
#include "pkg/services/rendering/rendering.h"
#include "pkg/services/user/user.h"

namespace lumeris::contexthandler {

bool RenderKeyMethod::Identify(models::ReqContext& c, int64_t /*orgID*/) {
  const std::string key = c.GetCookie("renderKey");
  if (key.empty()) {
    return false;
  }
  const tracing::ScopedSpan span = services.Tracer.Start(c.Ctx(), "initContextWithRenderAuth");
  const std::optional<rendering::RenderUser> render = services.RenderService.GetRenderUser(span.Context(), key);
  if (!render) {
    if (const Result<> searched = c.Ctx().Check(); !searched && c.AnswerIfClientLeft(searched.Err())) {
      return true;
    }
    c.JsonApiErr(http::StatusUnauthorized, "Invalid Render Key");
    return true;
  }

  c.User() = {.UserID = render->UserID, .OrgID = render->OrgID, .OrgRole = roletype::RoleType(render->OrgRole)};
  if (render->UserID != 0) {
    c.User() =
        services.Users.GetSignedInUserWithCacheCtx(span.Context(), {.UserId = render->UserID, .OrgId = render->OrgID})
            .Or(c.User());
  }
  c.IsSignedIn = true;
  c.IsRenderCall = true;
  // A render is no visit of the user, and so is not recorded as one.
  c.LastSeenAt = services.Clock.Now();
  return true;
}

}  // namespace lumeris::contexthandler
