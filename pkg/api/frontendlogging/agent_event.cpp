#include "pkg/api/frontendlogging/agent_event.h"

#include "base/text/format.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/middleware/logger.h"

namespace lumeris::frontendlogging {

DESCRIBE(TraceContext, FIELD(TraceID, .json = "trace_id"), FIELD(SpanID, .json = "span_id"));
DESCRIBE(Frame, FIELD(Function, .json = "function"), FIELD(Module, .json = "module"),
         FIELD(Filename, .json = "filename"), FIELD(Lineno, .json = "lineno"), FIELD(Colno, .json = "colno"));
DESCRIBE(Stacktrace, FIELD(Frames, .json = "frames"));
DESCRIBE(Exception, FIELD(Type, .json = "type"), FIELD(Value, .json = "value"), FIELD(Stacktrace, .json = "stacktrace"),
         FIELD(Timestamp, .json = "timestamp"), FIELD(Trace, .json = "trace"));
DESCRIBE(Log, FIELD(Message, .json = "message"), FIELD(LogLevel, .json = "level"), FIELD(Context, .json = "context"),
         FIELD(Timestamp, .json = "timestamp"), FIELD(Trace, .json = "trace"));
DESCRIBE(Measurement, FIELD(Values, .json = "values"), FIELD(Timestamp, .json = "timestamp"),
         FIELD(Trace, .json = "trace"), FIELD(Type, .json = "type"));
DESCRIBE(SDKIntegration, FIELD(Name, .json = "name"), FIELD(Version, .json = "version"));
DESCRIBE(SDK, FIELD(Name, .json = "name"), FIELD(Version, .json = "version"),
         FIELD(Integrations, .json = "integrations"));
DESCRIBE(App, FIELD(Name, .json = "name"), FIELD(Release, .json = "release"), FIELD(Version, .json = "version"),
         FIELD(Environment, .json = "environment"));
DESCRIBE(User, FIELD(Email, .json = "email"), FIELD(ID, .json = "id"), FIELD(Username, .json = "username"),
         FIELD(Attributes, .json = "attributes"));
DESCRIBE(Session, FIELD(ID, .json = "id"), FIELD(Attributes, .json = "attributes"));
DESCRIBE(Page, FIELD(ID, .json = "id"), FIELD(URL, .json = "url"), FIELD(Attributes, .json = "attributes"));
DESCRIBE(Browser, FIELD(Name, .json = "name"), FIELD(Version, .json = "version"), FIELD(OS, .json = "os"),
         FIELD(Mobile, .json = "mobile"));
DESCRIBE(Meta, FIELD(SDK, .json = "sdk"), FIELD(App, .json = "app"), FIELD(User, .json = "user"),
         FIELD(Session, .json = "session"), FIELD(Page, .json = "page"), FIELD(Browser, .json = "browser"));
DESCRIBE(FrontendZephrinJavascriptAgentEvent, FIELD(Exceptions, .json = "exceptions"), FIELD(Logs, .json = "logs"),
         FIELD(Measurements, .json = "measurements"), FIELD(Meta, .json = "meta"), FIELD(Traces, .json = "traces"));

namespace {

constexpr int MeasurementDecimals = 6;

/// A list of the pairs whose values are not empty.
KeyVal Filled(std::initializer_list<std::pair<std::string_view, std::string>> pairs) {
  KeyVal filled;
  for (const auto& [key, value] : pairs) {
    KeyValAdd(filled, key, value);
  }
  return filled;
}

KeyVal WithAttributes(KeyVal pairs, const Attributes& attributes) {
  MergeKeyValWithPrefix(pairs, KeyValFromMap(attributes), "attr_");
  return pairs;
}

}  // namespace

KeyVal TraceContext::KeyVal() const {
  return Filled({{"traceID", TraceID}, {"spanID", SpanID}});
}

std::string Frame::String() const {
  return text::Format("\n  at %s (%s%s:%d:%d)", Function, Module.empty() ? "" : Module + "|",
                      middleware::WithoutSecrets(Filename), Lineno, Colno);
}

std::string Exception::Message() const {
  return text::Format("%s: %s", Type, Value);
}

std::string Exception::String() const {
  std::string trace = Message();
  if (Stacktrace) {
    for (const Frame& frame : Stacktrace->Frames) {
      trace += frame.String();
    }
  }
  return trace;
}

KeyVal Exception::KeyVal() const {
  auto pairs = Filled({{"timestamp", Timestamp.String()},
                       {"kind", "exception"},
                       {"type", Type},
                       {"value", Value},
                       {"stacktrace", String()}});
  MergeKeyVal(pairs, Trace.KeyVal());
  return pairs;
}

KeyVal Log::KeyVal() const {
  auto pairs = Filled({{"timestamp", Timestamp.String()}, {"kind", "log"}, {"message", Message}, {"level", LogLevel}});
  MergeKeyVal(pairs, KeyValContext());
  MergeKeyVal(pairs, Trace.KeyVal());
  return pairs;
}

KeyVal Log::KeyValContext() const {
  frontendlogging::KeyVal pairs;
  MergeKeyValWithPrefix(pairs, KeyValFromMap(Context), "context_");
  return pairs;
}

KeyVal Measurement::KeyVal() const {
  auto pairs = Filled({{"timestamp", Timestamp.String()}, {"kind", "measurement"}});
  for (const auto& [name, value] : Values) {
    KeyValAdd(pairs, name, text::FormatFixed(value, MeasurementDecimals));
  }
  MergeKeyVal(pairs, Trace.KeyVal());
  return pairs;
}

std::string SDKIntegration::String() const {
  return text::Format("%s:%s", Name, Version);
}

KeyVal SDK::KeyVal() const {
  std::string integrations;
  for (const SDKIntegration& integration : Integrations) {
    integrations += (integrations.empty() ? "" : ",") + integration.String();
  }
  return Filled({{"name", Name}, {"version", Version}, {"integrations", integrations}});
}

KeyVal App::KeyVal() const {
  return Filled({{"name", Name}, {"release", Release}, {"version", Version}, {"environment", Environment}});
}

KeyVal User::KeyVal() const {
  return WithAttributes(Filled({{"email", Email}, {"id", ID}, {"username", Username}}), Attributes);
}

KeyVal Session::KeyVal() const {
  return WithAttributes(Filled({{"id", ID}}), Attributes);
}

KeyVal Page::KeyVal() const {
  return WithAttributes(Filled({{"id", ID}, {"url", middleware::WithoutSecrets(URL)}}), Attributes);
}

KeyVal Browser::KeyVal() const {
  return Filled({{"name", Name}, {"version", Version}, {"os", OS}, {"mobile", std::string(text::FormatBool(Mobile))}});
}

KeyVal Meta::KeyVal() const {
  frontendlogging::KeyVal pairs;
  MergeKeyValWithPrefix(pairs, SDK.KeyVal(), "sdk_");
  MergeKeyValWithPrefix(pairs, App.KeyVal(), "app_");
  MergeKeyValWithPrefix(pairs, User.KeyVal(), "user_");
  MergeKeyValWithPrefix(pairs, Session.KeyVal(), "session_");
  MergeKeyValWithPrefix(pairs, Page.KeyVal(), "page_");
  MergeKeyValWithPrefix(pairs, Browser.KeyVal(), "browser_");
  return pairs;
}

}  // namespace lumeris::frontendlogging
