/*
 * Checks a dashboard by writing it as JSON text, reading that into CUE and holding it against the
 * current schema.
 */
#include "pkg/coremodel/dashboard_validator.h"

#include "base/json/json.h"
#include "corvane/instance.h"
#include "pkg/coremodel/cue_context.h"
#include "pkg/coremodel/registry.h"

namespace lumeris::coremodel {

Result<> DashboardValidator::Validate(const simplejson::Json& model) const {
  json::Value document = model.Interface();
  if (document.IsObject()) {
    // A new object is filled because the document shares its members with the caller's model, and
    // erasing keys there would change it. Values that aren't objects go to the schema as they are.
    document = json::Value::Object();
    for (const json::Member& member : model.Interface().Members()) {
      // A null id or uid stands for a new dashboard.
      if (!member.GetValue().IsNull() || (member.Key() != "id" && member.Key() != "uid")) {
        document.Set(member.Key(), member.GetValue());
      }
    }
  }
  const cue::Value data = TRY(JSONtoCUE("dashboard.json", TRY(json::Marshal(document))));
  return coremodels.Dashboard().CurrentSchema().Validate(data).Status();
}

}  // namespace lumeris::coremodel
