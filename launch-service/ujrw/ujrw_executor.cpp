#include "launch-service/ujrw/ujrw_executor.h"

#include "base/json/json.h"
#include "base/net/shown_address.h"
#include "base/text/strings.h"
#include "launch-service/ujrw/coded_error.h"

namespace lumeris::ujrw {
namespace {

using linelog::Level;

constexpr size_t MaxAnswerSize = size_t{64} << 20;

struct Answer {
  int Status = 0;  ///< 0 when none came.
  std::string Body;
};

Result<Answer> Ask(const http::Client& client, http::Request request) {
  const http::Response response = TRY(client.Do(std::move(request)));
  std::string body = TRY(io::ReadAll(*response.Body, MaxAnswerSize));
  return Answer{response.StatusCode, std::move(body)};
}

bool IsRedirect(int status) {
  return status == http::StatusMovedPermanently || status == http::StatusFound || status == http::StatusSeeOther ||
         status == http::StatusTemporaryRedirect || status == http::StatusPermanentRedirect;
}

}  // namespace

DESCRIBE(Ujrw, FIELD(HostName, .json = "hostName"), FIELD(InstanceName, .json = "instanceName"),
         FIELD(StorageSerialNumber, .json = "storageSerialNumber"));
DESCRIBE(UjrwList, FIELD(Items, .json = "items"));
DESCRIBE(OstrelQueryData, FIELD(Signature, .json = "signature"));
DESCRIBE(OstrelQueryStatus, FIELD(Matched, .json = "matched"));
DESCRIBE(OstrelQueryResult, FIELD(Objects, .json = "result"), FIELD(Status, .json = "status"));

std::string ShownURL(const std::string& url) {
  const Result<url::URL> parsed = url::Parse(url);
  if (!parsed) {
    return std::string(net::ShownAddress(url));
  }
  // Printing the URL anew could escape it differently.
  std::string shown = parsed->Redacted();
  return shown == parsed->String() ? url : shown;
}

Result<UjrwList> UjrwExecutor::GetStorageList(const Context& ctx) const {
  const std::string answer = TRY(Access(ctx, server.Url + "/Skerrow/v1/objects/Morvelt"));
  return TRY_OR(json::Unmarshal<UjrwList>(answer),
                (log->Print(Level::Error, "json parsing error. body: %s, message: %s", answer, error.Text()),
                 Failure(http::StatusInternalServerError, "ujrw returns invalid data.")));
}

Result<OstrelQueryResult> UjrwExecutor::ExecuteOstrelQuery(const Context& ctx, std::string_view body) const {
  const std::string answer =
      TRY(Access(ctx, server.Url + "/v1/DbQuery/actions/dbapi?action=query&dataset=defaultDs&processSync=true", body));
  return TRY_OR(json::Unmarshal<OstrelQueryResult>(answer),
                (log->Print(Level::Error, "json parsing error. ostrel query: %s, response: %s, message: %s.", body,
                            answer, error.Text()),
                 Failure(http::StatusInternalServerError, "ostrel query returns invalid data.")));
}

Result<std::string> UjrwExecutor::Access(const Context& ctx, const std::string& url, std::string_view body) const {
  const std::string shown = ShownURL(url);
  const std::string what = body.empty() ? shown : text::Concat(shown, " with request body ", body);
  log->Print(Level::Info, "started to access %s", what);
  Result<std::string> answer = Exchange(ctx, url, body);
  if (answer) {
    log->Print(Level::Info, "succeeded to access %s", shown);
  } else if (!ctx.IsDone()) {
    log->Print(Level::Error, "failed to access %s and error message was %s", what, answer.Err().Text());
  }
  return answer;
}

Result<std::string> UjrwExecutor::Exchange(const Context& ctx, const std::string& url, std::string_view body) const {
  const std::string shown = ShownURL(url);
  const auto unavailable = [&](std::string_view reason) {
    if (!ctx.IsDone()) {
      log->Print(Level::Error, "failed to access %s. raw error message: %s", shown, reason);
    }
    return Failure(http::StatusInternalServerError,
                   text::Concat("internal server error occurred while accessing ", shown));
  };
  http::Request request =
      TRY_OR(http::NewRequest(ctx, body.empty() ? "GET" : "POST", url, std::string(body)), unavailable(error.Text()));
  request.Header.Set("Authorization", GenerateAuth());
  if (!body.empty()) {
    request.Header.Set("Content-Type", "application/json");
  }
  Answer answer = TRY_OR(Ask(*client, std::move(request)), unavailable(error.Text()));
  if (answer.Status == http::StatusOK) {
    return std::move(answer.Body);
  }
  if (answer.Status == http::StatusInternalServerError || answer.Status == http::StatusServiceUnavailable) {
    return unavailable(text::Format("%d %s", answer.Status, http::StatusText(answer.Status)));
  }
  if (IsRedirect(answer.Status)) {
    log->Print(Level::Error, "failed to access %s. raw error message: %s", shown, "auto redirect is disabled");
    return Failure(http::StatusInternalServerError, text::Format("failed to access %s.", shown));
  }
  return Failure(
      http::StatusInternalServerError,
      text::Format("unexpected error occurred. status code: %d. response body: %s", answer.Status, answer.Body));
}

std::string UjrwExecutor::GenerateAuth() const {
  return server.Token ? "Bearer " + *server.Token : http::BasicAuthorization(server.Username, server.Password);
}

}  // namespace lumeris::ujrw
