#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/value.h"
#include "pkg/api/frontendlogging/agent_event.h"

namespace lumeris::frontendlogging {

using Document = std::map<std::string, json::Value>;

struct SentryFrame : Frame {
  std::string Symbol;
  std::string Package;
  std::string AbsPath;
  std::vector<std::string> PreContext;
  std::string ContextLine;
  std::vector<std::string> PostContext;
  bool InApp = false;
  Document Vars;
};
RECORD(SentryFrame);

struct SentryStacktrace {
  std::vector<SentryFrame> Frames;
  std::vector<uint64_t> FramesOmitted;
};
RECORD(SentryStacktrace);

struct SentryBreadcrumb {
  std::string Type;
  std::string Category;
  std::string Message;
  Document Data;
  std::string Level;
  Time Timestamp;
};
RECORD(SentryBreadcrumb);

struct SentryUser {
  std::string Email;
  std::string ID;
  std::string IPAddress;
  std::string Username;
};
RECORD(SentryUser);

struct SentryPackage {
  std::string Name;
  std::string Version;
};
RECORD(SentryPackage);

struct SentrySDK {
  std::string Name;
  std::string Version;
  std::vector<std::string> Integrations;
  std::vector<SentryPackage> Packages;
};
RECORD(SentrySDK);

struct SentryRequest {
  std::string URL;
  std::string Method;
  std::string Data;
  std::string QueryString;
  std::string Cookies;
  std::map<std::string, std::string> Headers;
  std::map<std::string, std::string> Env;
};
RECORD(SentryRequest);

struct SentryThread {
  std::string ID;
  std::string Name;
  std::optional<SentryStacktrace> Stacktrace;
  bool Crashed = false;
  bool Current = false;
};
RECORD(SentryThread);

struct SentrySpan {
  std::string TraceID;
  std::string SpanID;
  std::string ParentSpanID;
  std::string Op;
  std::string Description;
  std::string Status;
  std::map<std::string, std::string> Tags;
  Time StartTimestamp;
  Time Timestamp;
  Document Data;
};
RECORD(SentrySpan);

struct SentryEvent {
  std::vector<SentryBreadcrumb> Breadcrumbs;
  Document Contexts;
  std::string Dist;
  std::string Environment;
  std::string EventID;
  Document Extra;
  std::vector<std::string> Fingerprint;
  std::string Level;
  std::string Message;
  std::string Platform;
  std::string Release;
  SentrySDK SDK;
  std::string ServerName;
  std::vector<SentryThread> Threads;
  std::map<std::string, std::string> Tags;
  Time Timestamp;
  std::string Transaction;
  SentryUser User;
  std::string Logger;
  std::map<std::string, std::string> Modules;
  SentryRequest Request;
  std::string Type;
  Time StartTimestamp;
  std::vector<SentrySpan> Spans;
};
RECORD(SentryEvent);

struct FrontendSentryExceptionValue {
  std::string Value;
  std::string Type;
  SentryStacktrace Stacktrace;

  std::string FmtMessage() const;
};
RECORD(FrontendSentryExceptionValue);

struct FrontendSentryException {
  std::vector<FrontendSentryExceptionValue> Values;
};
RECORD(FrontendSentryException);

struct FrontendSentryEvent : SentryEvent {
  std::optional<FrontendSentryException> Exception;
};
RECORD(FrontendSentryEvent);

}  // namespace lumeris::frontendlogging
