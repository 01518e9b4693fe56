#include "pkg/services/live/pipeline/pipelineimpl/writers.h"

#include <deque>
#include <ranges>

#include "base/http/client.h"
#include "base/io/io.h"
#include "base/json/json.h"
#include "base/net/errors.h"
#include "base/tasks/mutex.h"
#include "base/tasks/sleeper.h"
#include "base/text/strings.h"
#include "base/time/time.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/live/pipeline/pipelineimpl/components.h"

namespace lumeris::pipeline {
namespace {

using remotewrite::TimeSeries;

constexpr Duration FlushInterval = 15s;
constexpr Duration TimeLimit = 2s;
constexpr size_t MaxHeld = size_t{16} << 20U;
/// An endpoint that refuses so many requests in a row is left alone until the next time.
constexpr int MaxRefusals = 500;
/// Prometheus refuses samples that are older than its newest one by more than this.
constexpr Duration MaxAge = 1h;
/// A request body that 1 Mbit/s carries within the time limit.
constexpr size_t SmallBody = size_t{128} << 10U;
/// How much of an error's text is read.
constexpr size_t MaxErrorText = size_t{4} << 10U;

bool IsSuccess(int status) {
  return status >= http::StatusOK && status < http::StatusMultipleChoices;
}

/// Whether an endpoint, or the line to it, was too slow for a request and needs small ones. One that was out of reach
/// gets all at once: after down-sampling, the first small request has the newest samples of a series, for which
/// Prometheus may refuse old ones of the next series.
bool IsTooSlow(const Result<>& sent) {
  if (!sent.Is(ErrDeadlineExceeded)) {
    return false;
  }
  const auto* failed = sent.Err().As<net::OpError>();
  return failed == nullptr || failed->Op != "dial";
}

/// What a kind of endpoint is called in messages, and how it is asked.
struct Protocol {
  std::string_view Sending;
  std::string_view Sent;
  std::string_view UnexpectedCode;
  std::string_view FlushFailed;
  // These are errors.
  std::string_view Unexpected;
  std::string_view CannotConstruct;
  std::string_view CannotSend;
  /// A 500 with this text, if there is one, refuses an item like a 400.
  std::string_view Refusal;
  std::vector<std::pair<std::string_view, std::string_view>> Header;
};

/// Sends items, in the order in which they came. A deriving class says what an item is.
template <class Item>
class Writer {
 public:
  Writer(tasks::Clock& clock, const Endpoint& endpoint, const Protocol& protocol)
      : clock(clock), protocol(protocol), endpoint(endpoint) {
    flushing.WakeAfter(FlushInterval);
  }
  virtual ~Writer() = default;

  /// All that is still to be sent goes there, too.
  void SendTo(const Endpoint& current) {
    const std::lock_guard lock(mutex);
    endpoint = current;
  }

  void Write(std::vector<Item> items) {
    const std::lock_guard lock(mutex);
    for (Item& item : items) {
      held += SizeOf(item);
      buffer.push_back(std::move(item));
    }
    DropOldest();
  }

  /// Sends what there is for the last time.
  void Finish() {
    const CancelScope limited = Context().WithTimeout(TimeLimit);
    const Subscription end = limited.OnDone([this] { life.Cancel(); });
    Flush();
  }

 protected:
  using Batch = std::vector<Item>;

  /// For the deriving class's destructor: what runs in the background uses that class.
  void Stop() {
    life.Cancel();
    flushing.Stop();
  }

  virtual size_t SizeOf(const Item& item) const = 0;
  virtual std::string Encode(const Batch& batch) const = 0;
  virtual Batch Prepare(Batch batch) const { return batch; }
  /// Takes the second half out of an item, if it can be cut.
  virtual std::optional<Item> Halve(Item& /*item*/) const { return std::nullopt; }
  /// Takes out the samples from before `time`, if items have samples.
  virtual Batch TakeBefore(const Time& /*time*/, Batch& /*batch*/) const { return {}; }

  const log::Logger logger = log::New("live.pipeline");

 private:
  void Flush() {
    const auto turn = flushTurn.Lock(life);
    std::vector<Batch> parts = turn ? Take() : std::vector<Batch>();
    if (parts.empty()) {
      return;
    }
    parts.front() = Prepare(std::move(parts.front()));
    Result<> sent = Send(parts);
    // Without an error, parts are left only after `MaxRefusals`. Then old samples must not hold up new ones.
    if (Batch old = sent ? TakeOld(parts) : Batch(); !old.empty()) {
      sent = Send(parts);
      parts.push_back(std::move(old));
    }
    if (!sent) {
      logger.Error(protocol.FlushFailed, "error", sent.Err());
    }
    isSlow = IsTooSlow(sent);
    const std::lock_guard lock(mutex);
    for (Batch& part : parts) {
      for (Item& item : std::views::reverse(part)) {
        held += SizeOf(item);
        buffer.push_front(std::move(item));
      }
    }
    DropOldest();
  }

  /// All that has gathered, as one part; no part when that is nothing.
  std::vector<Batch> Take() {
    const std::lock_guard lock(mutex);
    std::vector<Batch> parts;
    if (!buffer.empty()) {
      parts.emplace_back(std::move_iterator(buffer.begin()), std::move_iterator(buffer.end()));
    }
    buffer.clear();
    held = 0;
    return parts;
  }

  /// Takes the samples out that are over `MaxAge` old.
  Batch TakeOld(std::vector<Batch>& parts) const {
    const Time limit = clock.Now() - MaxAge;
    Batch old;
    for (Batch& part : std::views::reverse(parts)) {
      std::ranges::move(TakeBefore(limit, part), std::back_inserter(old));
    }
    std::erase_if(parts, [](const Batch& part) { return part.empty(); });
    return old;
  }

  /// Sends the parts from the last to the first, and leaves those that are to be tried again. An endpoint may refuse a
  /// whole request for one bad item, so a refused part goes out in halves until that item stands alone. A slow
  /// endpoint gets small requests from the start.
  Result<> Send(std::vector<Batch>& parts) const {
    Result<> outcome;
    size_t dropped = 0;
    int droppedFor = 0;
    for (int refusals = 0; !parts.empty() && refusals < MaxRefusals && outcome;) {
      std::string body = Encode(parts.back());
      if (isSlow && body.size() > SmallBody && HalveLast(parts)) {
        continue;
      }
      const Result<int> status = Post(std::move(body));
      if (!status) {
        outcome = status.Err();
      } else if (IsSuccess(*status)) {
        parts.pop_back();
        refusals = 0;
      } else if (*status != http::StatusBadRequest && *status != http::StatusRequestEntityTooLarge) {
        logger.Error(protocol.UnexpectedCode, "code", *status);
        outcome = errors::New(std::string(protocol.Unexpected));
      } else {
        ++refusals;
        if (!HalveLast(parts)) {
          parts.pop_back();
          ++dropped;
          droppedFor = *status;
        }
      }
    }
    if (dropped > 0) {
      logger.Error(protocol.UnexpectedCode, "code", droppedFor, "dropped", dropped);
    }
    return outcome;
  }

  /// Makes two parts of the last one, if it can be cut.
  bool HalveLast(std::vector<Batch>& parts) const {
    Batch& batch = parts.back();
    Batch second;
    if (batch.size() > 1) {
      const auto middle = batch.begin() + static_cast<ptrdiff_t>(batch.size() / 2);
      second.assign(std::move_iterator(middle), std::move_iterator(batch.end()));
      batch.erase(middle, batch.end());
    } else if (std::optional<Item> half = Halve(batch.front())) {
      second.push_back(std::move(*half));
    } else {
      return false;
    }
    parts.insert(parts.end() - 1, std::move(second));
    return true;
  }

  /// The status of the answer, or 400 for a 500 that refuses an item.
  Result<int> Post(std::string body) const {
    const Endpoint current = CurrentEndpoint();
    const auto failure = [](std::string_view text, const Error& cause) {
      return errors::New(text::Concat(text, ": ", cause.Text()), cause);
    };
    const size_t length = body.size();
    http::Request request =
        TRY_OR(http::NewRequest(life, "POST", current.URL, std::move(body)), failure(protocol.CannotConstruct, error));
    for (const auto& [name, value] : protocol.Header) {
      request.Header.Set(name, std::string(value));
    }
    if (current.BasicAuth) {
      request.SetBasicAuth(current.BasicAuth->User, current.BasicAuth->Password);
    }
    const std::string url = request.URL.Redacted();
    logger.Debug(protocol.Sending, "url", url, "bodyLength", length);
    const Instant start = clock.Monotonic();
    const http::Response response = TRY_OR(client.Do(std::move(request)), failure(protocol.CannotSend, error));
    if (IsSuccess(response.StatusCode)) {
      logger.Debug(protocol.Sent, "url", url, "elapsed", clock.Since(start));
    }
    return RefusesItem(response) ? http::StatusBadRequest : response.StatusCode;
  }

  bool RefusesItem(const http::Response& response) const {
    if (protocol.Refusal.empty() || response.StatusCode != http::StatusInternalServerError) {
      return false;
    }
    io::LimitedReader text(*response.Body, MaxErrorText);
    return io::ReadAll(text).Or("").contains(protocol.Refusal);
  }

  Endpoint CurrentEndpoint() const {
    const std::lock_guard lock(mutex);
    return endpoint;
  }

  /// With `mutex` held.
  void DropOldest() {
    while (held > MaxHeld) {
      held -= SizeOf(buffer.front());
      buffer.pop_front();
    }
  }

  tasks::Clock& clock;
  const Protocol& protocol;
  const http::Client client{.Timeout = TimeLimit};

  mutable std::mutex mutex;
  Endpoint endpoint;
  std::deque<Item> buffer;
  size_t held = 0;

  const CancelScope life = Context().WithCancel();
  tasks::Mutex flushTurn;
  bool isSlow = false;  ///< By the end of the last flush. Guarded by `flushTurn`.
  tasks::Sleeper flushing{clock, [this](const Context&) {
                            flushing.WakeAfter(FlushInterval);
                            Flush();
                          }};
};

const Protocol RemoteWrite{
    .Sending = "Sending to remote write endpoint",
    .Sent = "Successfully sent to remote write endpoint",
    .UnexpectedCode = "Unexpected response code from remote write endpoint",
    .FlushFailed = "Error flush to remote write",
    .Unexpected = "unexpected response code from remote write endpoint",
    .CannotConstruct = "error constructing remote write request",
    .CannotSend = "error sending remote write request",
    // Versions such as 2.42 say this of a sample from before their `out_of_order_time_window`.
    .Refusal = "too old sample",
    .Header = {{"Content-Type", "application/x-protobuf"},
               {"Content-Encoding", "snappy"},
               {"X-Prometheus-Remote-Write-Version", "0.1.0"}},
};

class SeriesWriter final : public Writer<TimeSeries> {
 public:
  SeriesWriter(tasks::Clock& clock, const Endpoint& endpoint, int64_t sampleMilliseconds)
      : Writer(clock, endpoint, RemoteWrite), sampleMilliseconds(sampleMilliseconds) {}
  ~SeriesWriter() override { Stop(); }

 private:
  size_t SizeOf(const TimeSeries& series) const override {
    size_t size = sizeof(TimeSeries) + series.Samples.size() * sizeof(remotewrite::Sample);
    for (const remotewrite::Label& label : series.Labels) {
      size += sizeof(label) + label.Name.size() + label.Value.size();
    }
    return size;
  }

  std::string Encode(const Batch& batch) const override { return remotewrite::TimeSeriesToBytes(batch); }

  Batch Prepare(Batch batch) const override {
    LogSize("Remote write flush", batch);
    if (sampleMilliseconds > 0) {
      batch = DownSample(std::move(batch));
      LogSize("After down-sampling", batch);
    }
    return batch;
  }

  /// One series for each set of labels.
  Batch DownSample(Batch batch) const {
    Batch sampled;
    std::map<std::vector<std::string_view>, size_t> places;
    for (TimeSeries& series : batch) {
      std::vector<std::string_view> key;
      for (const remotewrite::Label& label : series.Labels) {
        key.insert(key.end(), {label.Name, label.Value});
      }
      const auto [place, isNew] = places.try_emplace(std::move(key), sampled.size());
      if (isNew) {
        sampled.push_back({series.Labels, {}});
      }
      std::vector<remotewrite::Sample>& kept = sampled[place->second].Samples;
      for (const remotewrite::Sample& sample : series.Samples) {
        const int64_t last = kept.empty() ? 0 : kept.back().Timestamp;
        if (last == 0 || sample.Timestamp - sampleMilliseconds > last) {
          kept.push_back(sample);
        }
      }
    }
    std::erase_if(sampled, [](const TimeSeries& series) { return series.Samples.empty(); });
    return sampled;
  }

  std::optional<TimeSeries> Halve(TimeSeries& series) const override {
    if (series.Samples.size() < 2) {
      return std::nullopt;
    }
    return TakeFrom(series.Samples.begin() + static_cast<ptrdiff_t>(series.Samples.size() / 2), series);
  }

  Batch TakeBefore(const Time& time, Batch& batch) const override {
    const auto isBefore = [limit = time.UnixMilli()](const remotewrite::Sample& sample) {
      return sample.Timestamp < limit;
    };
    Batch before;
    for (TimeSeries& series : batch) {
      const auto rest = std::stable_partition(series.Samples.begin(), series.Samples.end(), isBefore);
      if (rest != series.Samples.begin()) {
        TimeSeries later = rest == series.Samples.end() ? TimeSeries() : TakeFrom(rest, series);
        before.push_back(std::exchange(series, std::move(later)));
      }
    }
    std::erase_if(batch, [](const TimeSeries& series) { return series.Samples.empty(); });
    return before;
  }

  /// Takes out the samples from `first` on.
  static TimeSeries TakeFrom(std::vector<remotewrite::Sample>::iterator first, TimeSeries& series) {
    TimeSeries taken{series.Labels, {first, series.Samples.end()}};
    series.Samples.erase(first, series.Samples.end());
    return taken;
  }

  void LogSize(std::string_view message, const Batch& batch) const {
    size_t samples = 0;
    for (const TimeSeries& series : batch) {
      samples += series.Samples.size();
    }
    logger.Debug(message, "numTimeSeries", batch.size(), "numSamples", samples);
  }

  const int64_t sampleMilliseconds;
};

const Protocol ZephrinLog{
    .Sending = "Sending to ZephrinLog endpoint",
    .Sent = "Successfully sent to ZephrinLog",
    .UnexpectedCode = "Unexpected response code from zephrinLog endpoint",
    .FlushFailed = "Error flush to ZephrinLog",
    .Unexpected = "unexpected response code ZephrinLog endpoint",
    .CannotConstruct = "error constructing zephrinLog push request",
    .CannotSend = "error sending to ZephrinLog",
    .Header = {{"Content-Type", "application/json"}},
};

/// Its items are log streams in JSON.
class LogWriter final : public Writer<std::string> {
 public:
  LogWriter(tasks::Clock& clock, const Endpoint& endpoint) : Writer(clock, endpoint, ZephrinLog) {}
  ~LogWriter() override { Stop(); }

 private:
  size_t SizeOf(const std::string& stream) const override { return sizeof(stream) + stream.size(); }

  std::string Encode(const Batch& streams) const override {
    return text::Concat(R"({"streams":[)", text::Join(streams, ","), "]}");
  }

  Batch Prepare(Batch batch) const override {
    logger.Debug("zephrinLog flush", "numStreams", batch.size());
    return batch;
  }
};

}  // namespace

Writers::~Writers() {
  leaving.Wait().Ignore();
}

template <class Writer, class... Settings>
std::shared_ptr<Writer> Writers::Find(const std::string& owner, const Endpoint& endpoint, const Settings&... settings) {
  std::vector<std::string> key{typeid(Writer).name(), owner, endpoint.URL, std::to_string(settings)...};
  if (endpoint.BasicAuth) {
    key.push_back(endpoint.BasicAuth->User);
  }
  const std::lock_guard lock(mutex);
  std::erase_if(writers, [](const auto& entry) { return entry.second.expired(); });
  std::weak_ptr<void>& known = writers[std::move(key)];
  if (const auto writer = std::static_pointer_cast<Writer>(known.lock())) {
    writer->SendTo(endpoint);
    return writer;
  }
  const auto leave = [this](Writer* writer) {
    leaving.Start([writer = std::unique_ptr<Writer>(writer)](const Context&) -> Result<> {
      writer->Finish();
      return {};
    });
  };
  std::shared_ptr<Writer> writer(new Writer(clock, endpoint, settings...), leave);
  known = writer;
  return writer;
}

Writers::WriteSeries Writers::ForRemoteWrite(const std::string& owner, const Endpoint& endpoint,
                                             int64_t sampleMilliseconds) {
  if (endpoint.URL.empty()) {
    return [logger = log::New("live.pipeline")](const std::vector<TimeSeries>&) {
      logger.Debug("Skip sending to remote write: no url");
    };
  }
  return [writer = Find<SeriesWriter>(owner, endpoint, sampleMilliseconds)](std::vector<TimeSeries> series) {
    writer->Write(std::move(series));
  };
}

Writers::WriteLine Writers::ForZephrinLog(const std::string& owner, const Endpoint& endpoint) {
  if (endpoint.URL.empty()) {
    return [logger = log::New("live.pipeline")](const std::map<std::string, std::string>&, std::string_view) {
      logger.Debug("Skip sending to ZephrinLog: no url");
    };
  }
  return [writer = Find<LogWriter>(owner, endpoint), this](const std::map<std::string, std::string>& labels,
                                                           std::string_view line) {
    const json::Value entry = json::Value::Array({clock.Now().UnixNano(), line});
    const auto stream =
        json::Value::Object({{"stream", json::Value::ObjectOf(labels)}, {"values", json::Value::Array({entry})}});
    writer->Write({json::Marshal(stream).Take()});
  };
}

}  // namespace lumeris::pipeline
