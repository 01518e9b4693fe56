#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/redis/client.h"
#include "base/redis/subscriber.h"
#include "base/tasks/mutex.h"
#include "base/tasks/sleeper.h"
#include "pkg/services/live/hub/notice.h"

namespace lumeris::hub {

class Site;

/// This server's place among those that share a Redis. Each announces itself there every two seconds, with how many
/// clients are present on its channels, and is forgotten when it doesn't for eight.
///
/// While Redis can't be reached, everything that needs it fails at once, but for the first calls, which may take a
/// second. Safe to use from any thread.
class Cluster {
 public:
  static Result<std::unique_ptr<Cluster>> Join(Site& site, const std::string& address);

  /// From now on the others know of this server, and ask it.
  Result<> Register(SurveyHandler handler);
  /// The others count no clients of this server any more.
  void Unregister();
  /// Receives nothing more. Waits until what was just received has been handled.
  void StopReceiving() { subscriber.Close(); }

  /// The signal is set when nothing published on the channel from then on is missed, or when Redis refuses or is gone.
  std::shared_ptr<const tasks::Signal> Follow(const std::string& channel);
  void Unfollow(const std::string& channel);

  /// To all servers, this one included.
  Result<> Publish(std::string_view channel, const Notice& notice);

  /// So many more clients of this server are present on the channel.
  void CountPresent(const std::string& channel, int64_t change);
  Result<int64_t> ClientCount(std::string_view channel);

  Result<std::vector<std::string>> LiveNodes();
  Result<std::vector<SurveyAnswer>> Survey(const Context& ctx, std::string_view operation, std::string_view data);

 private:
  struct OpenSurvey;
  using Commands = std::vector<redis::Client::Words>;

  Cluster(Site& site, const std::string& address);

  Result<std::vector<redis::Reply>> Ask(const Commands& commands);
  /// Returns the error.
  Error LogUnreachable(const Error& error);
  /// The heartbeat: tells the other nodes that this one is there.
  Result<> Announce();
  Result<> WriteRecord();
  void HandleMessage(std::string_view channel, std::string_view data);
  void HandleRefusal(std::string_view channel, const Error& reason);
  void Answer(std::string_view question);
  void TakeAnswer(std::string_view answer);

  Site& site;
  const std::string id;
  const std::string key;  ///< The name of the record with who is present here, and of the channel for answers.
  redis::Client client;
  std::atomic<bool> isReachable = true;
  std::atomic<bool> isUnregistered = false;

  tasks::Mutex writing;  ///< Held from looking at what is present until Redis has it.
  std::atomic<bool> isOutdated = true;

  std::mutex mutex;
  std::map<std::string, int64_t, std::less<>> present;
  std::map<std::string, std::shared_ptr<OpenSurvey>, std::less<>> surveys;
  SurveyHandler answerer;        ///< Set before the first question can come.
  std::optional<Error> refusal;  ///< Why Redis has last refused a subscription.

  redis::Subscriber subscriber;
  tasks::Sleeper announcer;
};

}  // namespace lumeris::hub
