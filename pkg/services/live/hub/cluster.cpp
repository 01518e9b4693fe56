/*
 * Connects this server with the others through Redis: it passes notices on, counts the clients
 * present on a channel and puts questions to all servers. Join only connects, and Register then
 * makes the server known. Its record in Redis holds its counts; Announce renews it and
 * CountPresent changes it, one at a time under `writing`. `mutex` guards what is in memory and
 * isn't held during a call to Redis. HandleMessage receives everything and tells questions,
 * answers and notices apart by their channel.
 */
#include "pkg/services/live/hub/cluster.h"

#include <set>

#include "base/crypto/random.h"
#include "base/json/json.h"
#include "base/logging/logger.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/time/time.h"
#include "pkg/services/live/hub/site.h"

namespace lumeris::hub {
namespace {

constexpr errors::Named ErrUnreachable{"the Redis of live messaging can't be reached"};

constexpr Duration CallTimeout = 1s;
constexpr Duration AnnounceInterval = 2s;
// Four times the interval, so a single announcement that fails or is late doesn't make the server
// vanish. It is text because it becomes a word of a command.
constexpr std::string_view LifetimeInSeconds = "8";

/// The servers by the time of their last announcement. Whether one lives is told by its record; here it stays for an
/// hour, so that clocks which differ do no harm.
constexpr std::string_view NodesKey = "zq_live.nodes";
constexpr int64_t SecondsInNodes = 3600;

constexpr std::string_view SurveyChannel = "zq_live.survey";

std::string KeyOf(std::string_view node) {
  return text::Concat("zq_live.node.", node);
}

// What a server asks all others. `ID` leads the answers back to the right survey, and `ReplyTo` is
// the key of the server that asks.
struct Question {
  std::string ID;
  std::string ReplyTo;
  std::string Operation;
  std::string Data;
};
DESCRIBE(Question, FIELD(ID, .json = "id"), FIELD(ReplyTo, .json = "replyTo"), FIELD(Operation, .json = "operation"),
         FIELD(Data, .json = "data"));

struct AnswerOfNode {
  std::string ID;
  std::string Node;
  uint32_t Code = 0;
  std::string Data;
};
DESCRIBE(AnswerOfNode, FIELD(ID, .json = "id"), FIELD(Node, .json = "node"), FIELD(Code, .json = "code"),
         FIELD(Data, .json = "data"));

}  // namespace

// A survey that waits for answers. TakeAnswer changes it under the cluster's `mutex` and sets the
// signal when nobody is missing any more.
struct Cluster::OpenSurvey {
  std::set<std::string> Missing;
  std::vector<SurveyAnswer> Answers;
  tasks::Signal IsComplete;
};

// The callbacks of `subscriber` and `announcer` use the other members. These two are therefore
// declared last, so that they are built last and destroyed first.
Cluster::Cluster(Site& site, const std::string& address)
    : site(site),
      id(crypto::NewShortId()),
      key(KeyOf(id)),
      client({.Address = address, .Timeout = CallTimeout}),
      subscriber(
          {.Address = address}, site.Clock(),
          [this](std::string_view channel, std::string_view data) { HandleMessage(channel, data); },
          [this](std::string_view channel, const Error& reason) { HandleRefusal(channel, reason); }),
      announcer(site.Clock(), [this](const Context&) {
        // Comes before the attempt, so that there is a next one however this one ends.
        announcer.WakeAfter(AnnounceInterval);
        Announce().Ignore();  // It has been logged.
      }) {}

Result<std::unique_ptr<Cluster>> Cluster::Join(Site& site, const std::string& address) {
  std::unique_ptr<Cluster> cluster(new Cluster(site, address));
  TRY_OR(cluster->client.Do({}, {"PING"}), errors::Format("error connecting to Live Redis: %v", error));
  TRY_OR(cluster->subscriber.Connect({}), errors::Format("error creating Live Redis broker: %v", error));
  return cluster;
}

// The order matters: the handler has to be there before a question can come, and the subscriptions
// before the announcement, after which others wait for this server's answers.
Result<> Cluster::Register(SurveyHandler handler) {
  answerer = std::move(handler);
  subscriber.Subscribe(key);
  TRY(subscriber.Subscribe(std::string(SurveyChannel))->Wait(Context().WithTimeout(CallTimeout)));
  {
    const std::lock_guard lock(mutex);
    // The signal is also set when Redis refuses, so the wait alone doesn't prove that the
    // subscription stands.
    if (refusal) {
      return errors::Format("error creating Live Redis broker: %v", *refusal);
    }
  }
  TRY_OR(Announce(), errors::Format("error creating Live Redis presence manager: %v", error));
  announcer.WakeAfter(AnnounceInterval);
  return {};
}

// The announcer stops first, as it would otherwise write the record again. A second call changes
// nothing in Redis.
void Cluster::Unregister() {
  announcer.Stop();
  if (!isUnregistered.exchange(true)) {
    const tasks::Mutex::Guard turn = MUST(writing.Lock({}));
    Ask({{"ZREM", NodesKey, id}, {"DEL", key}}).Ignore();  // Otherwise it is forgotten by itself.
  }
}

// Once Redis is known to be gone, this fails without trying, so callers don't each wait for the
// timeout. Announce goes around it and finds out when Redis is back.
Result<std::vector<redis::Reply>> Cluster::Ask(const Commands& commands) {
  if (!isReachable) {
    return ErrUnreachable;
  }
  return TRY_OR(client.Transact({}, commands), LogUnreachable(error));
}

Error Cluster::LogUnreachable(const Error& error) {
  // An error that Redis itself has sent shows that it can be reached. The exchange lets only the
  // first of several failing calls write to the log.
  if (error.As<redis::ServerError>() == nullptr && isReachable.exchange(false)) {
    site.Log().Error("Live messaging has lost its Redis", "error", error);
  }
  return error;
}

// Renews this server's entry and its record's lifetime, and asks for the record's size in the same
// go. A record that has expired has size 0 and is written anew.
Result<> Cluster::Announce() {
  const tasks::Mutex::Guard turn = MUST(writing.Lock({}));
  const int64_t seconds = site.Clock().Now().Unix();
  const std::string now = std::to_string(seconds);
  const std::string longAgo = std::to_string(seconds - SecondsInNodes);
  const std::vector<redis::Reply> replies = TRY_OR(client.Transact({}, {{"ZADD", NodesKey, now, id},
                                                                        {"ZREMRANGEBYSCORE", NodesKey, "-inf", longAgo},
                                                                        {"EXPIRE", key, LifetimeInSeconds},
                                                                        {"HLEN", key}}),
                                                   LogUnreachable(error));
  // Has to happen before WriteRecord, whose call to Ask would otherwise fail at once.
  if (!isReachable.exchange(true)) {
    site.Log().Info("Live messaging has its Redis back");
  }
  size_t size = 0;
  {
    const std::lock_guard lock(mutex);
    size = present.size() + 1;
  }
  // With clients on three channels, the record must have four fields. The size doesn't show a
  // wrong count, such as 1 instead of 2 after a failed write, so `isOutdated` is needed as well.
  const bool isComplete = replies.size() == 4 && replies.back().Integer == static_cast<int64_t>(size);
  return isComplete && !isOutdated ? Result<>() : WriteRecord();
}

/// The record has a field for each channel, and one more, so that it is there without channels, too.
Result<> Cluster::WriteRecord() {
  isOutdated = false;
  std::vector<std::string> fields{"", "0"};
  {
    const std::lock_guard lock(mutex);
    for (const auto& [channel, count] : present) {
      fields.push_back(channel);
      fields.push_back(std::to_string(count));
    }
  }
  redis::Client::Words write{"HSET", key};
  write.insert(write.end(), fields.begin(), fields.end());
  // DEL removes the fields of channels on which nobody is left. It also ends the lifetime, so
  // EXPIRE has to set it again.
  const auto written = Ask({{"DEL", key}, write, {"EXPIRE", key, LifetimeInSeconds}});
  // After a failure the mark stays, and the next announcement tries again.
  isOutdated = isOutdated || !written;
  return written.Status();
}

// Changes the count in memory first and then writes the total, not the change. If two clients come
// at once, both calls write what they find under `writing`, so the last one writes 2, whichever it
// is.
void Cluster::CountPresent(const std::string& channel, int64_t change) {
  {
    const std::lock_guard lock(mutex);
    int64_t& count = present[channel];
    count += change;
    if (count == 0) {
      present.erase(channel);
    }
  }
  if (isUnregistered) {
    return;
  }
  const tasks::Mutex::Guard turn = MUST(writing.Lock({}));
  std::string count;
  {
    const std::lock_guard lock(mutex);
    const auto found = present.find(channel);
    count = found != present.end() ? std::to_string(found->second) : "";
  }
  // A channel without clients loses its field, which keeps the size that Announce compares right.
  // HSET may create a record that had expired, and that one needs a lifetime.
  const auto written = count.empty() ? Ask({{"HDEL", key, channel}})
                                     : Ask({{"HSET", key, channel, count}, {"EXPIRE", key, LifetimeInSeconds}});
  if (!written) {
    isOutdated = true;
  }
}

// Adds up the channel's field from the records of all listed servers. A server that died stays
// listed for up to an hour, but its record is gone after eight seconds, and it then counts as 0.
Result<int64_t> Cluster::ClientCount(std::string_view channel) {
  std::vector<std::string> keys;
  for (const redis::Reply& nodes : TRY(Ask({{"ZRANGE", NodesKey, "0", "-1"}}))) {
    for (const redis::Reply& node : nodes.Elements) {
      keys.push_back(KeyOf(node.Text));
    }
  }
  Commands commands;
  for (const std::string& each : keys) {
    commands.push_back({"HGET", each, channel});
  }
  int64_t total = 0;
  for (const redis::Reply& count : TRY(Ask(commands))) {
    total += text::ParseInt(count.Text, 10, 64).Or(0);  // Who has nobody there, or is gone, has no such field.
  }
  return total;
}

// Lists the servers whose record still exists. The replies come in the order of the commands, so
// the same index fits both lists.
Result<std::vector<std::string>> Cluster::LiveNodes() {
  std::vector<std::string> nodes;
  std::vector<std::string> keys;
  for (const redis::Reply& known : TRY(Ask({{"ZRANGE", NodesKey, "0", "-1"}}))) {
    for (const redis::Reply& node : known.Elements) {
      nodes.push_back(node.Text);
      keys.push_back(KeyOf(node.Text));
    }
  }
  Commands commands;
  for (const std::string& each : keys) {
    commands.push_back({"EXISTS", each});
  }
  const std::vector<redis::Reply> exist = TRY(Ask(commands));
  std::vector<std::string> live;
  for (size_t i = 0; i < nodes.size() && i < exist.size(); ++i) {
    if (exist[i].Integer == 1) {
      live.push_back(nodes[i]);
    }
  }
  return live;
}

std::shared_ptr<const tasks::Signal> Cluster::Follow(const std::string& channel) {
  return subscriber.Subscribe(RedisChannel(channel));
}

void Cluster::Unfollow(const std::string& channel) {
  subscriber.Unsubscribe(RedisChannel(channel));
}

Result<> Cluster::Publish(std::string_view channel, const Notice& notice) {
  const std::string target = RedisChannel(channel);
  const std::string text = TRY(FormatNotice(notice));
  return Ask({{"PUBLISH", target, text}}).Status();
}

void Cluster::HandleMessage(std::string_view channel, std::string_view data) {
  const std::string_view prefix = "zq_live.channel.";
  if (channel == SurveyChannel) {
    // Answering calls the handler and Redis, which would hold up the messages that follow, so a
    // task does it. The task gets its own copy of the text, as it may run after this call has
    // returned.
    site.StartTask([this, question = std::string(data)] { Answer(question); });
  } else if (channel == key) {
    TakeAnswer(data);
  } else if (const Result<Notice> notice = ParseNotice(data)) {
    site.Deliver(std::string(channel.substr(prefix.size())), *notice);
  } else {
    site.Log().Warn("Nobody understands a message in Redis", "channel", channel, "error", notice.Err());
  }
}

void Cluster::HandleRefusal(std::string_view channel, const Error& reason) {
  site.Log().Error("The Redis of live messaging refuses a subscription", "channel", channel, "error", reason);
  const std::lock_guard lock(mutex);
  refusal = reason;
}

// Asks all live servers and returns when each has answered. If `ctx` ends earlier, the survey
// fails and the answers that have come are dropped.
Result<std::vector<SurveyAnswer>> Cluster::Survey(const Context& ctx, std::string_view operation,
                                                  std::string_view data) {
  const auto survey = std::make_shared<OpenSurvey>();
  for (const std::string& node : TRY(LiveNodes())) {
    survey->Missing.insert(node);
  }
  // This server receives its own question, too, and so is waited for even when its record is
  // missing just now. In a set it counts once.
  survey->Missing.insert(id);
  const Question question{
      .ID = crypto::NewShortId(), .ReplyTo = key, .Operation = std::string(operation), .Data = std::string(data)};
  const std::string text = TRY(json::Marshal(question));
  {
    const std::lock_guard lock(mutex);
    // Before the question goes out, as the first answer could otherwise find no survey and be
    // lost.
    surveys.emplace(question.ID, survey);
  }
  Result<> outcome = Ask({{"PUBLISH", SurveyChannel, text}}).Status();
  if (outcome) {
    outcome = survey->IsComplete.Wait(ctx);
  }
  const std::lock_guard lock(mutex);
  // Done after a failure, too, so that no survey stays behind. From here on TakeAnswer can't find
  // it, and the answers can be moved out.
  surveys.erase(question.ID);
  TRY(outcome);
  return std::move(survey->Answers);
}

void Cluster::Answer(std::string_view text) {
  const Result<Question> question = json::Unmarshal<Question>(text);
  if (!question) {
    site.Log().Warn("Nobody understands a question in Redis", "error", question.Err());
    return;
  }
  SurveyAnswer answer = answerer(question->Operation, question->Data);
  const std::string reply = MUST(
      json::Marshal(AnswerOfNode{.ID = question->ID, .Node = id, .Code = answer.Code, .Data = std::move(answer.Data)}));
  Ask({{"PUBLISH", question->ReplyTo, reply}}).Ignore();  // Who asks doesn't wait for long.
}

// Text that can't be read is treated like an answer to a survey that has ended: it is dropped.
void Cluster::TakeAnswer(std::string_view text) {
  Result<AnswerOfNode> answer = json::Unmarshal<AnswerOfNode>(text);
  const std::lock_guard lock(mutex);
  const auto found = answer ? surveys.find(answer->ID) : surveys.end();
  if (found == surveys.end()) {
    return;  // The answer comes too late.
  }
  OpenSurvey& survey = *found->second;
  // Only the first answer of a node that was asked counts. A second one, or one from a server that
  // has joined since, finds nothing to erase.
  if (survey.Missing.erase(answer->Node) > 0) {
    survey.Answers.push_back({.Code = answer->Code, .Data = std::move(answer->Data)});
  }
  if (survey.Missing.empty()) {
    survey.IsComplete.Set();
  }
}

}  // namespace lumeris::hub
