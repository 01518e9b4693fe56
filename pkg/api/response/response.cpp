/*
 * Builds the answers of API handlers and writes them to the client. Answers made from a message or
 * an error are encoded at once, and an attached error stays with the answer until it is written;
 * only then is it logged and its trace ID added to the body. Choosing between cases ends in the
 * same few builders, so their rules for status and message hold for those answers too. Streamed
 * answers are encoded during the write instead.
 */
#include "pkg/api/response/response.h"

#include "pkg/infra/tracing/tracing.h"
#include "pkg/models/req_context.h"
#include "pkg/services/sqlstore/text_too_long.h"
#include "pkg/util/errutil/errutil.h"
#include "pkg/web/error_body.h"

namespace lumeris::response {
namespace {

constexpr std::string_view JsonContentType = "application/json";

// By the time a write fails the status has been sent, so logging is all that is left to do.
void LogWriteFailure(const models::ReqContext& context, const Result<>& written) {
  if (!written) {
    context.Logger.Error("Error writing to response", "err", written.Err());
  }
}

// Parses the finished body and encodes it again: {"message":"Bad"} becomes
// {"message":"Bad","traceID":"abc"}. A body that is no JSON object, or can't be encoded again, is
// returned unchanged.
std::string WithTraceID(const std::string& body, std::string_view traceID) {
  auto document = json::Unmarshal<json::Value>(body);
  if (!document || !document->IsObject()) {
    return body;
  }
  document->Set("traceID", traceID);
  return json::Marshal(*document).Or(body);
}

// Stops at the first failure, so a document that was cut short doesn't get the closing newline.
Result<> Stream(io::Writer& target, json::Source source) {
  json::Writer writer(target);
  TRY(json::Write(writer, source));
  TRY(writer.Finish());
  return target.Write("\n");
}

/// The first error in the chain that is itself structured.
const lumeris::Error* FindStructured(const lumeris::Error& error) {
  if (error.Payload<errutil::Error>() != nullptr) {
    return &error;
  }
  // Goes depth first: a cause and its own causes are searched before the next cause.
  for (const lumeris::Error& cause : error.Causes()) {
    if (const lumeris::Error* found = FindStructured(cause)) {
      return found;
    }
  }
  return nullptr;
}

}  // namespace

NormalResponse& NormalResponse::SetHeader(std::string_view name, std::string_view value) & {
  header.Set(name, value);
  return *this;
}

// For temporaries, as in `Respond(...).SetHeader(...)`. It returns a value, since a reference
// would outlive the temporary it refers to.
NormalResponse NormalResponse::SetHeader(std::string_view name, std::string_view value) && {
  header.Set(name, value);
  return std::move(*this);
}

Result<> NormalResponse::Write(std::string_view data) {
  body += data;
  return {};
}

void NormalResponse::WriteTo(models::ReqContext& context) const {
  // Has to come first: if the error comes from the caller's leaving, the request is answered
  // there, and nothing may be logged or written after it. An answer without an error isn't
  // checked.
  if (error && context.AnswerIfClientLeft(*error)) {
    return;
  }
  std::string tracedBody;
  if (error) {
    // The ID is wanted even if the trace isn't sampled, because it links the caller's answer to
    // the log record.
    const std::string traceID = tracing::TraceIDFromContext(context.Ctx(), /*sampledOnly=*/false);
    tracedBody = WithTraceID(body, traceID);
    errutil::LogFunc(logLevel, context.Logger)(errorMessage, "error", *error, "remote_addr", context.RemoteAddr(),
                                               "traceID", traceID);
  }
  web::ResponseWriter& writer = context.Resp();
  // Headers go out with the status, so they must be set before it. They replace those of the same
  // name that middleware has set.
  writer.Header().SetAll(header);
  writer.WriteHeader(status);
  LogWriteFailure(context, writer.Write(error ? tracedBody : body));
}

void StreamingResponse::WriteTo(models::ReqContext& context) const {
  web::ResponseWriter& writer = context.Resp();
  writer.Header().Set("Content-Type", JsonContentType);
  // The status is sent before the value is encoded, so a value that fails to encode can't become a
  // 500 any more.
  writer.WriteHeader(status);
  LogWriteFailure(context, Stream(writer, source));
}

void RedirectResponse::WriteTo(models::ReqContext& context) const {
  context.Redirect(location);
}

int Response::Status() const {
  return std::visit(
      [](const auto& response) {
        // The empty alternative, std::monostate, is the one without a `Status`.
        if constexpr (requires { response.Status(); }) {
          return response.Status();
        }
        return 0;
      },
      kind);
}

// The view points into this response and must not outlive it. A stream or a redirect gives an
// empty one.
std::string_view Response::Body() const {
  const auto* normal = std::get_if<NormalResponse>(&kind);
  return normal != nullptr ? normal->Body() : std::string_view();
}

void Response::WriteTo(models::ReqContext& context) const {
  std::visit(
      [&context](const auto& response) {
        if constexpr (requires { response.WriteTo(context); }) {
          response.WriteTo(context);
        }
      },
      kind);
}

NormalResponse Respond(int status, Body body) {
  // If the value couldn't be encoded, this returns the 500 from `Respond` itself, with the
  // encoding error attached so that it gets logged.
  std::string content =
      TRY_OR(std::move(body.content), Error(http::StatusInternalServerError, "body json marshal", error));
  return {{}, std::move(content), status};
}

NormalResponse JSON(int status, Body body) {
  return Respond(status, std::move(body)).SetHeader("Content-Type", JsonContentType);
}

NormalResponse Success(std::string_view message) {
  return JSON(http::StatusOK, json::Value::Object({{"message", message}}));
}

NormalResponse Empty(int status) {
  return Respond(status, nullptr);
}

NormalResponse Error(int status, std::string_view message, std::optional<lumeris::Error> error) {
  std::string_view shown = message;
  // Only a 500 is turned into a 400. With any other status, such as 502, the handler has already
  // said whose fault it is, and its message stays.
  if (const auto* refused =
          error && status == http::StatusInternalServerError ? error->As<sqlstore::TextTooLong>() : nullptr) {
    status = http::StatusBadRequest;
    shown = refused->Reason;
  }
  // `shown` may point into `error`, so the body has to be made before the error is moved away
  // below.
  NormalResponse response = JSON(status, web::ErrorBody(status, shown, error));
  if (error) {
    // The log keeps the handler's message even where the caller was shown the reason instead, so
    // "Failed" is logged while the answer says "n too long".
    response.errorMessage = message;
    response.error = std::move(error);
  }
  return response;
}

NormalResponse Err(const lumeris::Error& error) {
  const lumeris::Error* found = FindStructured(error);
  if (found == nullptr) {
    // With an empty message the caller sees just the text of the status. The type name goes into
    // the error, and `%w` keeps the original in its chain.
    return Error(http::StatusInternalServerError, "",
                 errors::Format("unexpected error type [%s]: %w", error.TypeName(), error));
  }
  const errutil::Error& structured = *found->Payload<errutil::Error>();
  NormalResponse response = JSON(structured.Reason.HTTPStatus(), structured.Public());
  response.errorMessage = structured.Reason.String();
  // Takes the structured error and not the one passed in, so text wrapped around it, such as
  // "wrapped: ", isn't logged.
  response.error = *found;
  response.logLevel = structured.LogLevel;
  return response;
}

NormalResponse ErrOrFallback(int status, std::string_view message, const lumeris::Error& error) {
  return error.As<errutil::Error>() != nullptr ? Err(error) : Error(status, message, error);
}

NormalResponse For(const lumeris::Error& error, std::string_view message, std::initializer_list<Case> cases) {
  // The first match wins, so when an error fits two cases, the more specific one has to be listed
  // first.
  for (const Case& foreseen : cases) {
    if (error.Is(foreseen.When)) {
      return Error(foreseen.Status, foreseen.Message.empty() ? error.Text() : foreseen.Message,
                   foreseen.Cause == Cause::Kept ? std::optional(error) : std::nullopt);
    }
  }
  return Error(http::StatusInternalServerError, message, error);
}

}  // namespace lumeris::response
