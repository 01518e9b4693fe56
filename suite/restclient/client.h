#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "suite/restclient/request.h"

namespace lumeris::oauth2 {
class TokenSource;
}
namespace lumeris::os {
class File;
}

/// What the clients of the suite's REST APIs run on. An API is a row of data for each operation, and a method of one
/// line:
///
///   Result<restclient::Answer<Datacenter>> DatacentersApiService::GetDatacenter(const Context& ctx,
///                                                                               std::string_view id) const {
///     return client.Call<Datacenter>(ctx, {"GET", "/app/v1/datacenters/{id}"}, {.Path = {id}});
///   }
namespace lumeris::restclient {

// The credentials of a call travel in its context. With several of them, an access token is sent beside one of the
// other two, of which basic credentials win.
inline constexpr ContextKey<std::shared_ptr<oauth2::TokenSource>> ContextOAuth2;
inline constexpr ContextKey<http::Credentials> ContextBasicAuth;
inline constexpr ContextKey<std::string> ContextAccessToken;

/// How the servers of the suite tell what went wrong.
struct ErrorResponse {
  std::string ErrorMessage;
  std::string AdditionalInfo;
};
RECORD(ErrorResponse);

/// The payload of every failure after an answer has come: its status was 300 or more, or its body could not be read.
/// A failure without it means that there was no answer.
struct GenericOpenAPIError {
  int StatusCode = 0;
  /// The status line after the protocol, as it came, or what was wrong with the body.
  std::string Message;
  std::string Body;
  std::optional<ErrorResponse> Model;
  std::optional<Error> Err;  ///< Why the body could not be read.

  const std::string& Text() const { return Message; }
  const std::optional<Error>& Cause() const { return Err; }
};

struct Operation {
  std::string_view Method;
  /// With a "{name}" for each parameter, such as "/app/v1/datacenters/{id}".
  std::string_view Path;
  /// Those whose bodies are an `ErrorResponse`.
  std::array<int, 3> ErrorStatuses = {http::StatusInternalServerError};
  /// Media types with commas between them.
  std::string_view Accepts = "application/json";
  std::string_view BodyTypes = "application/json";
};

struct Arguments {
  std::vector<text::Arg> Path{};  ///< In the order of the path.
  BodyValue Body{};
  url::Values Query{};
};

template <class T>
struct Answer {
  T Value{};
  http::Response Response{};  ///< Its body is read already.
};

/// Each call sends one request and holds its answer in memory. Safe to use from many tasks at once.
class APIClient {
 public:
  explicit APIClient(Configuration configuration) : configuration(std::move(configuration)) {}

  const Configuration& GetConfig() const { return configuration; }

  /// For operations without a result.
  Result<http::Response> Call(const Context& ctx, const Operation& operation, const Arguments& arguments = {}) const;

  /// T is any described type. A text takes the answer's body as it is.
  template <class T>
  Result<Answer<T>> Call(const Context& ctx, const Operation& operation, const Arguments& arguments = {}) const {
    Answer<T> answer;
    answer.Response = TRY(CallInto(records::Ref::To(answer.Value), ctx, operation, arguments));
    return answer;
  }

  /// The answer's body as a file in the temporary folder, positioned at its start, which belongs to the caller. Nothing
  /// when the body is empty.
  Result<Answer<std::optional<os::File>>> Download(const Context& ctx, const Operation& operation,
                                                   const Arguments& arguments = {}) const;

 private:
  Result<http::Response> CallInto(records::Ref result, const Context& ctx, const Operation& operation,
                                  const Arguments& arguments) const;

  const Configuration configuration;
};

}  // namespace lumeris::restclient
