#include "pkg/services/notifications/slack.h"

#include "base/json/json.h"
#include "base/text/strings.h"

namespace lumeris::notifications {
namespace {

struct SlackAnswer {
  bool Ok = false;
  std::string Error;
};
DESCRIBE(SlackAnswer, FIELD(Ok, .json = "ok"), FIELD(Error, .json = "error"));

}  // namespace

std::string SlackMentions(std::string_view channel, const std::vector<std::string>& groups,
                          const std::vector<std::string>& users) {
  std::vector<std::string> mentions;
  if (!channel.empty()) {
    mentions.push_back(text::Concat("<!", channel, "|", channel, ">"));
  }
  const auto mention = [&](const std::vector<std::string>& ids, std::string_view sign) {
    if (!ids.empty()) {
      mentions.push_back(text::Join(ids, "", [&](const std::string& id) { return text::Concat("<", sign, id, ">"); }));
    }
  };
  mention(groups, "!subteam^");
  mention(users, "@");
  return text::Join(mentions, " ");
}

Result<std::string> SlackRefusal(std::string_view answer) {
  const Result<json::Value> document = json::Parse(answer);
  if (!document) {
    return "";
  }
  SlackAnswer read;
  TRY(json::FromValue(*document, read));
  return read.Ok ? "" : read.Error;
}

}  // namespace lumeris::notifications
