#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/http/handler.h"
#include "base/json/json.h"
#include "pkg/util/errutil/status.h"

namespace lumeris::models {
class ReqContext;
}

/// What API handlers return, for the framework to write:
///
///   response::Response TeamApi::GetTeam(models::ReqContext& c) {
///     const int64_t id = TRY(request::IDParam(c, ":teamId"));
///     const Team team = TRY_OR(teams.Get(c.Ctx(), c.OrgID, id),
///                              response::For(error, "Failed to get team", {{ErrTeamNotFound, 404, "Team not
///                              found"}}));
///     return response::JSON(200, team);
///   }
namespace lumeris::response {

/// An answer that is complete in memory. Code that wants a connection to write to can be given one of these.
class NormalResponse final : public http::ResponseWriter {
 public:
  NormalResponse(http::Header header, std::string body, int status)
      : status(status), body(std::move(body)), header(std::move(header)) {}

  int Status() const { return status; }
  std::string_view Body() const { return body; }

  /// The error that is logged when the answer is written, and the message of that record.
  const std::optional<lumeris::Error>& Err() const { return error; }
  const std::string& ErrMessage() const { return errorMessage; }

  NormalResponse& SetHeader(std::string_view name, std::string_view value) &;
  NormalResponse SetHeader(std::string_view name, std::string_view value) &&;

  http::Header& Header() override { return header; }
  void WriteHeader(int newStatus) override { status = newStatus; }
  Result<> Write(std::string_view data) override;

  /// With an error attached, a body that is a JSON object gains the member "traceID".
  void WriteTo(models::ReqContext& context) const;

 private:
  friend NormalResponse Error(int status, std::string_view message, std::optional<lumeris::Error> error);
  friend NormalResponse Err(const lumeris::Error& error);

  int status;
  std::string body;
  http::Header header;
  std::string errorMessage;
  std::optional<lumeris::Error> error;
  errutil::LogLevel logLevel = errutil::LogLevel::Error;
};

/// A JSON answer that is encoded while it is written, so that a failure leaves it cut short.
class StreamingResponse {
 public:
  template <class T>
  StreamingResponse(int status, T value)
      : status(status),
        owner(std::make_shared<const T>(std::move(value))),
        source(*static_cast<const T*>(owner.get())) {}

  int Status() const { return status; }
  void WriteTo(models::ReqContext& context) const;

 private:
  int status;
  std::shared_ptr<const void> owner;
  json::Source source;
};

class RedirectResponse {
 public:
  explicit RedirectResponse(std::string location) : location(std::move(location)) {}

  int Status() const { return http::StatusFound; }
  void WriteTo(models::ReqContext& context) const;

 private:
  std::string location;
};

/// One of the three kinds above, or none: a handler that returns `{}` writes nothing, and the next one runs.
class [[nodiscard]] Response {
 public:
  Response() = default;
  Response(NormalResponse response) : kind(std::move(response)) {}
  Response(StreamingResponse response) : kind(std::move(response)) {}
  Response(RedirectResponse response) : kind(std::move(response)) {}

  explicit operator bool() const { return !std::holds_alternative<std::monostate>(kind); }

  /// 0 for none.
  int Status() const;
  /// The body as far as it is known before writing.
  std::string_view Body() const;

  /// Null for the other kinds.
  NormalResponse* AsNormal() { return std::get_if<NormalResponse>(&kind); }

  void WriteTo(models::ReqContext& context) const;

 private:
  std::variant<std::monostate, NormalResponse, StreamingResponse, RedirectResponse> kind;
};

/// The body of an answer, made implicitly: texts and bytes go out as they are, any described value as compact JSON.
class Body {
 public:
  Body(std::string text) : content(std::move(text)) {}
  Body(std::string_view text) : Body(std::string(text)) {}
  Body(const char* text) : Body(std::string(text)) {}
  Body(const Bytes& bytes) : Body(AsText(bytes)) {}
  Body(std::nullptr_t) : Body("null") {}
  template <class T>
  Body(const T& value) : content(json::Marshal(value)) {}

 private:
  friend NormalResponse Respond(int status, Body body);

  Result<std::string> content;
};

inline NormalResponse CreateNormalResponse(http::Header header, std::string body, int status) {
  return {std::move(header), std::move(body), status};
}

/// Without a content type. A value that can't be encoded gives a 500 answer instead.
NormalResponse Respond(int status, Body body);

/// `Respond` with the content type "application/json".
NormalResponse JSON(int status, Body body);

/// 200 with {"message": ...}.
NormalResponse Success(std::string_view message);

/// The body null, without a content type.
NormalResponse Empty(int status);

/// {"message": ...}. An error is logged when the answer is written, and outside production also shown. A 500 whose
/// cause is a text that the database has no room for becomes a 400 that says so.
NormalResponse Error(int status, std::string_view message, std::optional<lumeris::Error> error = {});

/// The status and the public form of the structured error (`errutil::Error`) in `error`; 500 when there is none.
NormalResponse Err(const lumeris::Error& error);

/// `Err` for a structured error, `Error` for any other.
NormalResponse ErrOrFallback(int status, std::string_view message, const lumeris::Error& error);

/// Whether an answer takes its error along, as `Error` does, or tells only its message and logs nothing.
enum class Cause : uint8_t { Kept, Dropped };

/// The answer to one error that a handler foresees.
struct Case {
  lumeris::Error When;
  int Status;
  std::string_view Message;  ///< Empty: the error's own text.
  response::Cause Cause = Cause::Kept;
};

/// The answer of the first case that the error is; for any other error 500 with `message`.
NormalResponse For(const lumeris::Error& error, std::string_view message, std::initializer_list<Case> cases = {});

template <class T>
StreamingResponse JSONStreaming(int status, T value) {
  return {status, std::move(value)};
}

inline RedirectResponse Redirect(std::string location) {
  return RedirectResponse(std::move(location));
}

}  // namespace lumeris::response
