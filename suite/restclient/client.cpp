#include "suite/restclient/client.h"

#include <algorithm>

#include "base/text/strings.h"

namespace lumeris::restclient {
namespace {

constexpr size_t MaxAnswerSize = size_t{64} << 20;

/// The operation's path with the parameters in their places. None of them adds an element to it.
std::string FillPath(std::string_view path, const std::vector<text::Arg>& parameters) {
  std::string filled;
  for (const text::Arg& parameter : parameters) {
    const auto [before, rest, found] = text::Cut(path, "{");
    filled.append(before).append(url::QueryEscape(ParameterToString(parameter)));
    path = text::Cut(rest, "}").After;
  }
  return filled.append(path);
}

}  // namespace

DESCRIBE(ErrorResponse, FIELD(ErrorMessage, .json = "errorMessage,omitempty"),
         FIELD(AdditionalInfo, .json = "additionalInfo,omitempty"));

Result<http::Response> APIClient::Call(const Context& ctx, const Operation& operation,
                                       const Arguments& arguments) const {
  return CallInto({}, ctx, operation, arguments);
}

Result<http::Response> APIClient::CallInto(records::Ref result, const Context& ctx, const Operation& operation,
                                           const Arguments& arguments) const {
  RequestParts parts{.Method = operation.Method,
                     .Url = configuration.BasePath + FillPath(operation.Path, arguments.Path),
                     .Body = arguments.Body,
                     .Query = arguments.Query};
  if (const std::string_view accepted = SelectHeaderAccept(operation.Accepts); !accepted.empty()) {
    parts.Header.Set("Accept", accepted);
  }
  if (arguments.Body.IsPresent()) {
    parts.Header.Set("Content-Type", SelectHeaderContentType(operation.BodyTypes));
  }
  http::Response response = TRY(configuration.HTTPClient.Do(TRY(PrepareRequest(ctx, configuration, std::move(parts)))));

  GenericOpenAPIError failure{.StatusCode = response.StatusCode, .Message = response.Status};
  const auto failWith = [&failure](const Error& reason) {
    failure.Message = reason.Text();
    failure.Err = reason;
    return errors::Of(std::move(failure));
  };
  failure.Body = TRY_OR(io::ReadAll(*response.Body, MaxAnswerSize), failWith(error));
  const std::string_view contentType = response.Header.Get("Content-Type");
  if (response.StatusCode >= http::StatusMultipleChoices) {
    if (std::ranges::count(operation.ErrorStatuses, response.StatusCode) > 0) {
      ErrorResponse model;
      TRY_OR(Decode(configuration, records::Ref::To(model), failure.Body, contentType), failWith(error));
      failure.Model = std::move(model);
    }
    return errors::Of(std::move(failure));
  }
  if (result.type != nullptr) {
    TRY_OR(Decode(configuration, result, failure.Body, contentType), failWith(error));
  }
  return response;
}

}  // namespace lumeris::restclient
