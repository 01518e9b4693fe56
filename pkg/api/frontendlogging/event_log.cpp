#include "pkg/api/frontendlogging/event_log.h"

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/api/frontendlogging/ctx_vector.h"
#include "pkg/api/frontendlogging/sentry_event.h"
#include "pkg/api/frontendlogging/source_maps.h"
#include "pkg/middleware/logger.h"

namespace lumeris::frontendlogging {
namespace {

using logging::Level;

/// Each record repeats where its batch comes from, so that a small batch could fill the disk.
constexpr size_t MaxBatchSize = size_t{8} << 20;
constexpr size_t BytesBesidePairs = 200;

std::string Printed(const json::Value& value) {
  if (value.IsNumber()) {
    return text::FormatFloat(value.AsDouble().value_or(0), text::FloatLayout::General);
  }
  if (value.IsArray()) {
    return "[" + text::Join(value.Items(), " ", Printed) + "]";
  }
  return value.String();
}

/// The values of an object go under keys that begin with `key`, which is restored at the end.
void AddEventContextToLogContext(std::string& key, const json::Value& value, CtxVector& pairs) {
  if (!value.IsObject()) {
    pairs.Add(key, Printed(value));
    return;
  }
  const size_t length = key.size();
  for (const json::Member& member : value.Members()) {
    if (pairs.IsFull()) {
      return;
    }
    key += '_';
    key += member.Key();
    AddEventContextToLogContext(key, member.GetValue(), pairs);
    key.resize(length);
  }
}

CtxVector ToLogContext(const Context& ctx, const FrontendSentryEvent& event, SourceMapStore& store) {
  const auto userAgent = event.Request.Headers.find("User-Agent");
  CtxVector pairs;
  pairs.Add("url", middleware::WithoutSecrets(event.Request.URL));
  pairs.Add("user_agent", userAgent != event.Request.Headers.end() ? userAgent->second : "");
  pairs.Add("event_id", event.EventID);
  pairs.Add("original_timestamp", event.Timestamp);
  if (event.Exception) {
    pairs.Add("stacktrace", FmtStacktraces(ctx, *event.Exception, store));
  }
  for (const auto& [name, value] : event.Contexts) {
    std::string key = "context_" + name;
    AddEventContextToLogContext(key, value, pairs);
  }
  if (!event.User.Email.empty()) {
    pairs.Add("user_email", event.User.Email);
    pairs.Add("user_id", event.User.ID);
  }
  return pairs;
}

std::string MessageOf(const FrontendSentryEvent& event) {
  if (!event.Message.empty()) {
    return event.Message;
  }
  return event.Exception && !event.Exception->Values.empty() ? event.Exception->Values.front().FmtMessage() : "unknown";
}

Level LevelOfEvent(std::string_view name) {
  return name == "debug"     ? Level::Debug
         : name == "warning" ? Level::Warn
         : name == "error"   ? Level::Error
                             : Level::Info;
}

Level LevelOfLog(std::string_view name) {
  return name == "debug" || name == "trace" ? Level::Debug
         : name == "warn"                   ? Level::Warn
         : name == "error"                  ? Level::Error
                                            : Level::Info;
}

/// The records of a batch.
class Batch {
 public:
  Batch(const Meta& meta, const log::Logger& logger) : logger(logger) {
    for (const auto& [key, value] : meta.KeyVal()) {
      metaPairs.Add(key, value);
    }
  }

  /// The pairs with which each record begins.
  const CtxVector& MetaPairs() const { return metaPairs; }

  void Write(Level level, std::string_view message, const CtxVector& pairs) {
    size += BytesBesidePairs + message.size() + pairs.Size();
    pairs.Log(logger, level, message);
  }

  bool IsFull() const { return size >= MaxBatchSize; }

 private:
  const log::Logger& logger;
  CtxVector metaPairs;
  size_t size = 0;
};

void LogLogs(const std::vector<Log>& logs, Batch& batch) {
  for (const Log& log : logs) {
    if (batch.IsFull()) {
      return;
    }
    CtxVector pairs = batch.MetaPairs();
    pairs.Add("kind", "log");
    pairs.Add("original_timestamp", log.Timestamp);
    for (const auto& [key, value] : log.KeyValContext()) {
      pairs.Add(key, value);
    }
    pairs.Add("original_log_level", log.LogLevel);
    batch.Write(LevelOfLog(log.LogLevel), log.Message, pairs);
  }
}

void LogMeasurements(const std::vector<Measurement>& measurements, Batch& batch) {
  for (const Measurement& measurement : measurements) {
    for (const auto& [name, value] : measurement.Values) {
      if (batch.IsFull()) {
        return;
      }
      CtxVector pairs = batch.MetaPairs();
      pairs.Add(name, value);
      pairs.Add("kind", "measurement");
      pairs.Add("original_timestamp", measurement.Timestamp);
      batch.Write(Level::Info, "Measurement: " + measurement.Type, pairs);
    }
  }
}

void LogExceptions(const Context& ctx, const std::vector<Exception>& exceptions, SourceMapStore& store, Batch& batch) {
  for (const Exception& received : exceptions) {
    if (batch.IsFull()) {
      return;
    }
    const Exception exception = TransformException(ctx, received, store);
    CtxVector pairs = batch.MetaPairs();
    pairs.Add("kind", "exception");
    pairs.Add("type", exception.Type);
    pairs.Add("value", exception.Value);
    pairs.Add("stacktrace", exception.String());
    pairs.Add("original_timestamp", exception.Timestamp);
    batch.Write(Level::Error, exception.Message(), pairs);
  }
}

}  // namespace

void LogEvent(const Context& ctx, const FrontendSentryEvent& event, SourceMapStore& store, const log::Logger& logger) {
  ToLogContext(ctx, event, store).Log(logger, LevelOfEvent(event.Level), MessageOf(event));
}

void LogEvent(const Context& ctx, const FrontendZephrinJavascriptAgentEvent& event, SourceMapStore& store,
              const log::Logger& logger) {
  Batch batch(event.Meta, logger);
  LogLogs(event.Logs, batch);
  LogMeasurements(event.Measurements, batch);
  LogExceptions(ctx, event.Exceptions, store, batch);
  if (batch.IsFull()) {
    logger.Warn("The rest of a report is left out, because it is too large");
  }
}

}  // namespace lumeris::frontendlogging
