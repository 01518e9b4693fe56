#include "pkg/services/contexthandler/anonymous.h"

#include "pkg/infra/tracing/tracing.h"
#include "pkg/models/org.h"
#include "pkg/models/req_context.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::contexthandler {

bool AnonymousMethod::Identify(models::ReqContext& c, int64_t /*orgID*/) {
  const setting::Cfg& cfg = services.Cfg;
  if (!cfg.AnonymousEnabled) {
    return false;
  }
  const tracing::ScopedSpan span = services.Tracer.Start(c.Ctx(), "initContextWithAnonymousUser");
  const Result<models::Org> org = services.SQLStore.GetOrgByNameHandler(c.Ctx(), {.Name = cfg.AnonymousOrgName});
  if (!org) {
    if (c.AnswerIfClientLeft(org.Err())) {
      return true;
    }
    c.Logger.Error("Anonymous access organization error.", "org_name", cfg.AnonymousOrgName, "error", org.Err());
    return false;
  }
  c.User() = {
      .OrgID = org->Id, .OrgName = org->Name, .OrgRole = roletype::RoleType(cfg.AnonymousOrgRole), .IsAnonymous = true};
  c.AllowAnonymous = true;
  return true;
}

}  // namespace lumeris::contexthandler
