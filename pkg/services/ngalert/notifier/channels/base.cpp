#include "pkg/services/ngalert/notifier/channels/base.h"

#include "base/json/json.h"
#include "base/text/strings.h"

namespace lumeris::ngalert::channels {

DESCRIBE_AS(CommaSeparatedStrings, std::vector<std::string>);

Base::Base(const FactoryConfig& parts, std::string_view kind)
    : name(parts.Config.Name),
      environment(parts.Environment),
      logger(log::New(text::Concat("alerting.notifier.", kind)).New("contactPoint", name)),
      disableResolveMessage(parts.Config.DisableResolveMessage) {}

Result<> CommaSeparatedStrings::ReadJSON(json::Reader& reader) {
  std::string joined;
  TRY(json::Read(reader, joined));
  clear();
  for (const std::string_view piece : text::SplitViews(joined, ",")) {
    if (const std::string_view trimmed = text::TrimSpace(piece); !trimmed.empty()) {
      emplace_back(trimmed);
    }
  }
  return {};
}

}  // namespace lumeris::ngalert::channels
