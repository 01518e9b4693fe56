/*
 * Prepares what contact points render: template data built from the context, and texts cut to a
 * length.
 */
#include "alertmanager/notify/texts.h"

#include "alertmanager/notify/context_values.h"
#include "alertmanager/template/template.h"
#include "base/logging/logger.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"

namespace lumeris::alertmanager::notify {

templates::Data GetTemplateData(const Context& ctx, const templates::Template& tmpl, const types::AlertSlice& alerts,
                                const Time& now, const logging::Logger& logger) {
  const std::string* receiver = ctx.Value(ReceiverName);
  // Each missing value gets its own log line and doesn't stop the rendering, so a notification
  // still goes on with an empty receiver or no group labels.
  if (receiver == nullptr) {
    logger.Error("Missing receiver");
  }
  const types::LabelSet* groupLabels = ctx.Value(GroupLabels);
  if (groupLabels == nullptr) {
    logger.Error("Missing group labels");
  }
  return tmpl.Data(receiver != nullptr ? *receiver : "", groupLabels != nullptr ? *groupLabels : types::LabelSet(),
                   alerts, now);
}

std::optional<std::string> Truncate(std::string_view text, size_t limit) {
  if (text::RuneCount(text) <= limit) {
    return std::nullopt;
  }
  // The "…" takes one of the characters: four with a limit of 3 become two and "…".
  return text::Concat(text::FirstRunes(text, limit - 1), "…");
}

}  // namespace lumeris::alertmanager::notify
