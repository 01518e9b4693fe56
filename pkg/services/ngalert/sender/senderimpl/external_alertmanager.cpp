#include "pkg/services/ngalert/sender/senderimpl/external_alertmanager.h"

#include <algorithm>
#include <deque>
#include <span>

#include "base/http/client.h"
#include "base/json/json.h"
#include "base/tasks/sleeper.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/definitions/postable_alerts.h"
#include "pkg/services/ngalert/models/admin_configuration.h"
#include "pkg/services/ngalert/sender/senderimpl/label_names.h"

namespace lumeris::ngalert::sender {
namespace {

constexpr size_t QueueCapacity = 10'000;
constexpr size_t MaxBatchSize = 64;
constexpr Duration PostTimeout = 10s;
constexpr size_t MaxAnswerSize = size_t{1} << 20;

/// An alert as JSON, which all alert managers share.
using EncodedAlert = std::shared_ptr<const std::string>;

/// The address to post to for an alert manager's URL.
Result<url::URL> PostURL(const url::URL& alertmanager) {
  url::URL post{.Scheme = alertmanager.Scheme, .Host = alertmanager.Host};
  if (post.Scheme != "http" && post.Scheme != "https") {
    return errors::Format("invalid scheme: %q", post.Scheme);
  }
  if (post.Port().empty()) {
    post.Host = text::Concat(text::TrimSuffix(post.Host, ":"), post.Scheme == "http" ? ":80" : ":443");
  }
  TRY(post.SetEscapedPath(alertmanager.EscapedPath()));
  return post.JoinPath("api/v2/alerts");
}

EncodedAlert Encode(const logging::Logger& logger, alertmanager::models::PostableAlert alert) {
  alertmanager::models::LabelSet labels =
      SanitizeLabelSet(logger, alert.Alert.Labels.value_or(alertmanager::models::LabelSet()));
  std::erase_if(labels, [](const auto& label) { return label.second.empty(); });
  alert.Alert.Labels = std::move(labels);
  alert.Annotations = SanitizeLabelSet(logger, alert.Annotations);
  return std::make_shared<const std::string>(MUST(json::Marshal(alert)));
}

}  // namespace

class ExternalAlertmanager::Target {
 public:
  Target(const ExternalAlertmanager& owner, url::URL configured, url::URL post)
      : Configured(std::move(configured)),
        Post(std::move(post)),
        logger(owner.logger),
        client{.Transport = owner.transport, .Timeout = PostTimeout, .FollowRedirects = false},
        posting(owner.clock, [this](const Context& ctx) { PostWaiting(ctx); }) {}

  void Add(const std::vector<EncodedAlert>& alerts) {
    {
      const std::lock_guard lock(mutex);
      waiting.insert(waiting.end(), alerts.begin(), alerts.end());
      if (waiting.size() > QueueCapacity) {
        const size_t surplus = waiting.size() - QueueCapacity;
        waiting.erase(waiting.begin(), waiting.begin() + static_cast<ptrdiff_t>(surplus));
        logger.Warn("Alert notification queue full, dropping alerts", "alertmanager", Post, "num_dropped", surplus);
      }
    }
    posting.Wake();
  }

  void Cancel() { posting.Cancel(); }
  void Stop() { posting.Stop(); }

  const url::URL Configured;
  const url::URL Post;

 private:
  std::vector<EncodedAlert> TakeBatch() {
    const std::lock_guard lock(mutex);
    const auto end = waiting.begin() + static_cast<ptrdiff_t>(std::min(waiting.size(), MaxBatchSize));
    std::vector<EncodedAlert> batch(waiting.begin(), end);
    waiting.erase(waiting.begin(), end);
    return batch;
  }

  void PostWaiting(const Context& ctx) {
    for (std::vector<EncodedAlert> batch; !ctx.IsDone() && !(batch = TakeBatch()).empty();) {
      const Result<> posted = PostBatch(ctx, batch);
      if (!posted && !ctx.IsDone()) {
        logger.Error("Error sending alert", "alertmanager", Post, "count", batch.size(), "err", posted.Err());
      }
    }
  }

  Result<> PostBatch(const Context& ctx, const std::vector<EncodedAlert>& batch) const {
    const std::string list = text::Join(batch, ",", [](const EncodedAlert& alert) { return *alert; });
    http::Request request{.Context = ctx, .Method = "POST", .URL = Post};
    request.SetBody(text::Concat("[", list, "]"));
    request.Header.Set("Content-Type", "application/json");
    request.Header.Set("User-Agent", "Zephrin");
    if (Configured.User) {
      request.SetBasicAuth(Configured.User->Username, text::TrimSpace(Configured.User->Password.value_or("")));
    }
    const http::Response response = TRY(client.Do(std::move(request)));
    // The connection can serve again only once the answer has been read.
    io::ReadAll(*response.Body, MaxAnswerSize).Ignore();
    if (response.StatusCode / 100 != 2) {
      return errors::Format("bad response status %s", response.Status);
    }
    return {};
  }

  const log::Logger& logger;
  const http::Client client;
  std::mutex mutex;
  std::deque<EncodedAlert> waiting;
  tasks::Sleeper posting;
};

ExternalAlertmanager::ExternalAlertmanager(tasks::Clock& clock, http::Sender transport)
    : clock(clock), transport(std::move(transport)) {}

ExternalAlertmanager::~ExternalAlertmanager() = default;

Result<> ExternalAlertmanager::ApplyConfig(const std::vector<std::string>& urls) {
  std::vector<url::URL> alertmanagers;
  for (const std::string& url : urls) {
    alertmanagers.push_back(TRY(models::ParseAlertmanagerURL(url)));
  }
  std::vector<std::unique_ptr<Target>> unused;  // Destroyed without the lock, for that takes a moment.
  {
    const std::lock_guard lock(mutex);
    unused = std::exchange(targets, {});
    for (url::URL& alertmanager : alertmanagers) {
      const auto same = std::ranges::find_if(
          unused, [&](const auto& target) { return target && target->Configured == alertmanager; });
      if (same != unused.end()) {
        targets.push_back(std::move(*same));
        continue;
      }
      Result<url::URL> post = PostURL(alertmanager);
      if (post) {
        targets.push_back(std::make_unique<Target>(*this, std::move(alertmanager), std::move(post).Take()));
      } else {
        logger.Error("Creating discovered Alertmanagers failed", "err", post.Err());
      }
    }
  }
  return {};
}

void ExternalAlertmanager::SendAlerts(const definitions::PostableAlerts& alerts) {
  std::span<const alertmanager::models::PostableAlert> taken = alerts.PostableAlerts;
  logger.Debug("sending alerts to the external Alertmanager(s)", "am_count", Alertmanagers().size(), "alert_count",
               taken.size());
  if (taken.size() > QueueCapacity) {
    logger.Warn("Alert batch larger than queue capacity, dropping alerts", "num_dropped", taken.size() - QueueCapacity);
    taken = taken.last(QueueCapacity);
  }
  std::vector<EncodedAlert> encoded;
  for (const alertmanager::models::PostableAlert& alert : taken) {
    encoded.push_back(Encode(logger, alert));
  }
  const std::lock_guard lock(mutex);
  for (const std::unique_ptr<Target>& target : targets) {
    target->Add(encoded);
  }
}

void ExternalAlertmanager::Stop() {
  logger.Info("Stopping notification manager...");
  const std::lock_guard lock(mutex);
  for (const std::unique_ptr<Target>& target : targets) {
    target->Cancel();
  }
  for (const std::unique_ptr<Target>& target : targets) {
    target->Stop();
  }
}

std::vector<url::URL> ExternalAlertmanager::Alertmanagers() const {
  const std::lock_guard lock(mutex);
  std::vector<url::URL> urls;
  for (const std::unique_ptr<Target>& target : targets) {
    urls.push_back(target->Post);
  }
  return urls;
}

}  // namespace lumeris::ngalert::sender
