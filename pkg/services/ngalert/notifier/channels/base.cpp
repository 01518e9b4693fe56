/*
 * Sets up what the notifiers share, and reads lists that are stored as one string with commas.
 */
#include "pkg/services/ngalert/notifier/channels/base.h"

#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/util/strings.h"

namespace lumeris::ngalert::channels {

DESCRIBE_AS(CommaSeparatedStrings, std::vector<std::string>);

// The logger is made from `name`, so the class must declare `name` first.
Base::Base(const FactoryConfig& parts, std::string_view kind)
    : name(parts.Config.Name),
      environment(parts.Environment),
      logger(log::New(text::Concat("alerting.notifier.", kind)).New("contactPoint", name)),
      disableResolveMessage(parts.Config.DisableResolveMessage) {}

// If the string can't be read, the list keeps its former content.
Result<> CommaSeparatedStrings::ReadJSON(json::Reader& reader) {
  std::string joined;
  TRY(json::Read(reader, joined));
  vector::operator=(util::SplitAtCommas(joined));
  return {};
}

}  // namespace lumeris::ngalert::channels
