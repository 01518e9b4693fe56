#include "pkg/api/frontendlogging/sentry_event.h"

#include "base/text/format.h"

namespace lumeris::frontendlogging {

DESCRIBE(SentryFrame, EMBEDDED(Frame), FIELD(Symbol, .json = "symbol,omitempty"),
         FIELD(Package, .json = "package,omitempty"), FIELD(AbsPath, .json = "abs_path,omitempty"),
         FIELD(PreContext, .json = "pre_context,omitempty"), FIELD(ContextLine, .json = "context_line,omitempty"),
         FIELD(PostContext, .json = "post_context,omitempty"), FIELD(InApp, .json = "in_app"),
         FIELD(Vars, .json = "vars,omitempty"));
DESCRIBE(SentryStacktrace, FIELD(Frames, .json = "frames,omitempty"),
         FIELD(FramesOmitted, .json = "frames_omitted,omitempty"));
DESCRIBE(SentryBreadcrumb, FIELD(Type, .json = "type,omitempty"), FIELD(Category, .json = "category,omitempty"),
         FIELD(Message, .json = "message,omitempty"), FIELD(Data, .json = "data,omitempty"),
         FIELD(Level, .json = "level,omitempty"), FIELD(Timestamp, .json = "timestamp"));
DESCRIBE(SentryUser, FIELD(Email, .json = "email,omitempty"), FIELD(ID, .json = "id,omitempty"),
         FIELD(IPAddress, .json = "ip_address,omitempty"), FIELD(Username, .json = "username,omitempty"));
DESCRIBE(SentryPackage, FIELD(Name, .json = "name,omitempty"), FIELD(Version, .json = "version,omitempty"));
DESCRIBE(SentrySDK, FIELD(Name, .json = "name,omitempty"), FIELD(Version, .json = "version,omitempty"),
         FIELD(Integrations, .json = "integrations,omitempty"), FIELD(Packages, .json = "packages,omitempty"));
DESCRIBE(SentryRequest, FIELD(URL, .json = "url,omitempty"), FIELD(Method, .json = "method,omitempty"),
         FIELD(Data, .json = "data,omitempty"), FIELD(QueryString, .json = "query_string,omitempty"),
         FIELD(Cookies, .json = "cookies,omitempty"), FIELD(Headers, .json = "headers,omitempty"),
         FIELD(Env, .json = "env,omitempty"));
DESCRIBE(SentryThread, FIELD(ID, .json = "id,omitempty"), FIELD(Name, .json = "name,omitempty"),
         FIELD(Stacktrace, .json = "stacktrace,omitempty"), FIELD(Crashed, .json = "crashed,omitempty"),
         FIELD(Current, .json = "current,omitempty"));
DESCRIBE(SentrySpan, FIELD(TraceID, .json = "trace_id"), FIELD(SpanID, .json = "span_id"),
         FIELD(ParentSpanID, .json = "parent_span_id,omitempty"), FIELD(Op, .json = "op,omitempty"),
         FIELD(Description, .json = "description,omitempty"), FIELD(Status, .json = "status,omitempty"),
         FIELD(Tags, .json = "tags,omitempty"), FIELD(StartTimestamp, .json = "start_timestamp"),
         FIELD(Timestamp, .json = "timestamp"), FIELD(Data, .json = "data,omitempty"));
DESCRIBE(SentryEvent, FIELD(Breadcrumbs, .json = "breadcrumbs,omitempty"),
         FIELD(Contexts, .json = "contexts,omitempty"), FIELD(Dist, .json = "dist,omitempty"),
         FIELD(Environment, .json = "environment,omitempty"), FIELD(EventID, .json = "event_id,omitempty"),
         FIELD(Extra, .json = "extra,omitempty"), FIELD(Fingerprint, .json = "fingerprint,omitempty"),
         FIELD(Level, .json = "level,omitempty"), FIELD(Message, .json = "message,omitempty"),
         FIELD(Platform, .json = "platform,omitempty"), FIELD(Release, .json = "release,omitempty"),
         FIELD(SDK, .json = "sdk"), FIELD(ServerName, .json = "server_name,omitempty"),
         FIELD(Threads, .json = "threads,omitempty"), FIELD(Tags, .json = "tags,omitempty"),
         FIELD(Timestamp, .json = "timestamp"), FIELD(Transaction, .json = "transaction,omitempty"),
         FIELD(User, .json = "user"), FIELD(Logger, .json = "logger,omitempty"),
         FIELD(Modules, .json = "modules,omitempty"), FIELD(Request, .json = "request"),
         FIELD(Type, .json = "type,omitempty"), FIELD(StartTimestamp, .json = "start_timestamp"),
         FIELD(Spans, .json = "spans,omitempty"));
DESCRIBE(FrontendSentryExceptionValue, FIELD(Value, .json = "value"), FIELD(Type, .json = "type"),
         FIELD(Stacktrace, .json = "stacktrace"));
DESCRIBE(FrontendSentryException, FIELD(Values, .json = "values"));
DESCRIBE(FrontendSentryEvent, EMBEDDED(SentryEvent), FIELD(Exception, .json = "exception"));

std::string FrontendSentryExceptionValue::FmtMessage() const {
  return text::Format("%s: %s", Type, Value);
}

}  // namespace lumeris::frontendlogging
