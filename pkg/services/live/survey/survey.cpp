/*
 * Asks the servers through the hub node which managed channels an organisation has, and merges
 * their lists into one. Requests and answers travel as JSON with a numeric code. `SetupHandlers`
 * makes this server reply by way of `Answer`, and `CallManagedStreams` is the asking side, which
 * adds up the rates of channels that several servers report.
 */
#include "pkg/services/live/survey/survey.h"

#include <map>

#include "base/json/json.h"
#include "pkg/services/live/hub/node.h"
#include "pkg/services/live/managedstream/managedstream.h"

namespace lumeris::survey {

struct NodeManagedChannelsRequest {
  int64_t OrgID = 0;
};
DESCRIBE(NodeManagedChannelsRequest, FIELD(OrgID, .json = "orgId"));

struct NodeManagedChannelsResponse {
  std::vector<managedstream::ManagedChannel> Channels;
};
DESCRIBE(NodeManagedChannelsResponse, FIELD(Channels, .json = "channels"));

namespace {

constexpr std::string_view ManagedStreams = "managed_streams";
constexpr Duration Timeout = 1s;
constexpr uint32_t Success = 0;
constexpr uint32_t Failure = 1;

Result<std::string> Answer(managedstream::Runner& streams, std::string_view operation, std::string_view data) {
  // The operation is checked before the data is parsed, since the data's form depends on it.
  if (operation != ManagedStreams) {
    return errors::Format("unknown survey: %s", operation);
  }
  const auto request = TRY(json::Unmarshal<NodeManagedChannelsRequest>(data));
  NodeManagedChannelsResponse response;
  response.Channels = TRY(streams.GetManagedChannels(request.OrgID));
  return json::Marshal(response);
}

}  // namespace

Result<> Caller::SetupHandlers() {
  // The asking server learns only that an answer failed, as the error's text isn't sent along. The
  // handler keeps `this`, so the caller must live as long as the node may use it.
  return node.AnswerSurveys([this](std::string_view operation, std::string_view data) {
    Result<std::string> answer = Answer(managedStreamRunner, operation, data);
    return answer ? hub::SurveyAnswer{.Code = Success, .Data = *std::move(answer)} : hub::SurveyAnswer{.Code = Failure};
  });
}

Result<std::vector<managedstream::ManagedChannel>> Caller::CallManagedStreams(int64_t orgID) {
  const std::string request = TRY(json::Marshal(NodeManagedChannelsRequest{orgID}));
  std::map<std::string, managedstream::ManagedChannel> merged;
  for (const hub::SurveyAnswer& answer : TRY(node.Survey(Context().WithTimeout(Timeout), ManagedStreams, request))) {
    // One failed answer fails the whole call, so a partial list is never returned as if it were
    // complete.
    if (answer.Code != Success) {
      return errors::Format("unexpected survey code: %d", answer.Code);
    }
    for (managedstream::ManagedChannel& channel :
         TRY(json::Unmarshal<NodeManagedChannelsResponse>(answer.Data)).Channels) {
      // Read first, because the next line may move the channel into the map.
      const int64_t rate = channel.MinuteRate;
      // The first report of a channel supplies its entry, and later ones add only their rate: 30
      // and 12 make 42. A test data channel reported twice with 30 stays at 30.
      const auto [known, isNew] = merged.try_emplace(channel.Channel, std::move(channel));
      // Each server has the streams of the test data.
      if (!isNew && !known->first.starts_with("plugin/testdata/")) {
        known->second.MinuteRate += rate;
      }
    }
  }
  std::vector<managedstream::ManagedChannel> channels;
  for (auto& [name, channel] : merged) {
    channels.push_back(std::move(channel));
  }
  return channels;
}

}  // namespace lumeris::survey
