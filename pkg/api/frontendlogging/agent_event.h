#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/api/frontendlogging/key_val.h"
#include "pkg/api/frontendlogging/traces.h"

/// What browsers report: the batches of the built-in agent here, single events in Sentry's form in sentry_event.h.
namespace lumeris::frontendlogging {

using Attributes = std::map<std::string, std::string>;

struct TraceContext {
  std::string TraceID;
  std::string SpanID;

  frontendlogging::KeyVal KeyVal() const;
};
RECORD(TraceContext);

/// A line of a stack trace.
struct Frame {
  std::string Function;
  std::string Module;
  std::string Filename;  ///< The address of the script, or of the page that has it inside.
  int64_t Lineno = 0;
  int64_t Colno = 0;

  std::string String() const;
};
RECORD(Frame);

struct Stacktrace {
  std::vector<Frame> Frames;
};
RECORD(Stacktrace);

struct Exception {
  std::string Type;
  std::string Value;
  std::optional<frontendlogging::Stacktrace> Stacktrace;
  Time Timestamp;
  TraceContext Trace;

  std::string Message() const;
  std::string String() const;  ///< With the stack trace.
  frontendlogging::KeyVal KeyVal() const;
};
RECORD(Exception);

struct Log {
  std::string Message;
  std::string LogLevel;
  Attributes Context;
  Time Timestamp;
  TraceContext Trace;

  frontendlogging::KeyVal KeyVal() const;
  frontendlogging::KeyVal KeyValContext() const;
};
RECORD(Log);

struct Measurement {
  std::map<std::string, double> Values;
  Time Timestamp;
  TraceContext Trace;
  std::string Type;

  frontendlogging::KeyVal KeyVal() const;
};
RECORD(Measurement);

struct SDKIntegration {
  std::string Name;
  std::string Version;

  std::string String() const;
};
RECORD(SDKIntegration);

struct SDK {
  std::string Name;
  std::string Version;
  std::vector<SDKIntegration> Integrations;

  frontendlogging::KeyVal KeyVal() const;
};
RECORD(SDK);

struct App {
  std::string Name;
  std::string Release;
  std::string Version;
  std::string Environment;

  frontendlogging::KeyVal KeyVal() const;
};
RECORD(App);

struct User {
  std::string Email;
  std::string ID;
  std::string Username;
  frontendlogging::Attributes Attributes;

  frontendlogging::KeyVal KeyVal() const;
};
RECORD(User);

struct Session {
  std::string ID;
  frontendlogging::Attributes Attributes;

  frontendlogging::KeyVal KeyVal() const;
};
RECORD(Session);

struct Page {
  std::string ID;
  std::string URL;
  frontendlogging::Attributes Attributes;

  frontendlogging::KeyVal KeyVal() const;
};
RECORD(Page);

struct Browser {
  std::string Name;
  std::string Version;
  std::string OS;
  bool Mobile = false;

  frontendlogging::KeyVal KeyVal() const;
};
RECORD(Browser);

/// Where a batch comes from.
struct Meta {
  frontendlogging::SDK SDK;
  frontendlogging::App App;
  frontendlogging::User User;
  frontendlogging::Session Session;
  frontendlogging::Page Page;
  frontendlogging::Browser Browser;

  frontendlogging::KeyVal KeyVal() const;
};
RECORD(Meta);

struct FrontendZephrinJavascriptAgentEvent {
  std::vector<Exception> Exceptions;
  std::vector<Log> Logs;
  std::vector<Measurement> Measurements;
  frontendlogging::Meta Meta;
  std::optional<frontendlogging::Traces> Traces;
};
RECORD(FrontendZephrinJavascriptAgentEvent);

}  // namespace lumeris::frontendlogging
