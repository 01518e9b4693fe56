#include "pkg/services/ngalert/provisioning/templates.h"

#include "pkg/services/ngalert/definitions/provisioning.h"
#include "pkg/services/ngalert/provisioning/configuration.h"
#include "pkg/services/ngalert/provisioning/errors.h"

namespace lumeris::ngalert::provisioning {

using definitions::MessageTemplate;

Result<std::map<std::string, std::string>> TemplateService::GetTemplates(const Context& ctx, int64_t orgID) const {
  return TRY(GetLastConfiguration(ctx, stores, orgID)).Cfg.TemplateFiles;
}

Result<MessageTemplate> TemplateService::SetTemplate(const Context& ctx, int64_t orgID, MessageTemplate tmpl) const {
  TRY_OR(tmpl.Validate(), InvalidObjectSpec(error));
  CfgRevision revision = TRY(GetLastConfiguration(ctx, stores, orgID));
  revision.Cfg.TemplateFiles[tmpl.Name] = tmpl.Template;
  TRY(PersistConfig(ctx, stores, revision, tmpl, tmpl.Provenance));
  return tmpl;
}

Result<> TemplateService::DeleteTemplate(const Context& ctx, int64_t orgID, std::string_view name) const {
  CfgRevision revision = TRY(GetLastConfiguration(ctx, stores, orgID));
  const MessageTemplate tmpl{.Name = std::string(name)};
  revision.Cfg.TemplateFiles.erase(tmpl.Name);
  return PersistConfig(ctx, stores, revision, tmpl, models::ProvenanceNone);
}

}  // namespace lumeris::ngalert::provisioning
