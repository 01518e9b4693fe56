/*
 * Compares two dashboards once and hands the resulting delta to the writer of the chosen view, so
 * all views describe the same changes.
 */
#include "pkg/components/dashdiffs/dashdiffs.h"

#include "pkg/components/dashdiffs/views.h"
#include "pkg/components/simplejson/simplejson.h"

namespace lumeris::dashdiffs {

DiffType ParseDiffType(std::string_view name) {
  return name == "json" ? DiffType::JSON : name == "delta" ? DiffType::Delta : DiffType::Basic;
}

Result<std::string> CalculateDiff(DiffType type, const simplejson::Json& base, const simplejson::Json& changed) {
  for (const simplejson::Json* document : {&base, &changed}) {
    if (!document->Interface().IsObject()) {
      return errors::New("dashdiff: a dashboard must be an object");
    }
  }
  // Two unequal objects give a root delta of kind `Object`, so the writers below get a container
  // and no bare replacement.
  const std::optional<Delta> delta = Compare(base, changed);
  if (!delta) {
    return ErrNoDifference;
  }
  if (type == DiffType::Delta) {
    return FormatDelta(*delta);
  }
  return type == DiffType::JSON ? RenderLines(*delta) : RenderSummary(*delta);
}

}  // namespace lumeris::dashdiffs
