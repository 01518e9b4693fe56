/*
 * Handles a request to try out receivers: it reads them from the body, loads and processes their
 * secure settings, and has the Alertmanager run the test under a time limit. A step that fails
 * before there is a result answers at once with its own error. Once there is a result, a failed
 * config is no longer an error of the request: it is listed in the body and counted towards the
 * HTTP status.
 */
#include "pkg/services/ngalert/notifier/receiver_tests.h"

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/api/request/request.h"
#include "pkg/services/ngalert/api/alertmanager/alertmanager.h"
#include "pkg/services/ngalert/api/answers.h"
#include "pkg/services/ngalert/definitions/alertmanager_answers.h"
#include "pkg/services/ngalert/notifier/multiorg_alertmanager.h"

namespace lumeris::ngalert::api {
namespace {

using lumeris::models::ReqContext;

constexpr int64_t DefaultTestReceiversTimeout = 15;  // Seconds, like the next.
constexpr int64_t MaxTestReceiversTimeout = 30;

response::OrAnswer<Duration> RequestedTimeout(const ReqContext& c) {
  const std::string_view requested = text::TrimSpace(c.Req().Header.Get("Request-Timeout"));
  // A header of blanks alone is trimmed to nothing and gets the default, as an absent one does.
  if (requested.empty()) {
    return SpanOf(DefaultTestReceiversTimeout, 1s);
  }
  // The header holds a plain number of seconds, so "10" gives ten seconds. Text that is not a
  // number is answered with 400 instead of falling back to the default.
  const auto seconds = TRY_OR(text::ParseInt(requested, 10, 16), ErrResp(http::StatusBadRequest, error));
  if (seconds >= MaxTestReceiversTimeout) {
    return ErrResp(http::StatusBadRequest,
                   errors::Format("exceeded maximum timeout of %d seconds", MaxTestReceiversTimeout));
  }
  return SpanOf(seconds, 1s);
}

// Sums up the errors of the configs in one status. With two receivers of one config each, two
// timeouts give 408, while one timeout and one success give 207. An error of neither special kind
// adds to `failed` alone, so it leads to 207 as well.
int StatusForTestReceivers(const notifier::TestReceiversResult& result) {
  size_t invalid = 0;
  size_t timedOut = 0;
  size_t failed = 0;
  for (const notifier::TestReceiverResult& receiver : result.Receivers) {
    for (const notifier::TestReceiverConfigResult& config : receiver.Configs) {
      if (config.Error) {
        ++failed;
        invalid += config.Error->As<notifier::InvalidReceiverError>() != nullptr ? 1 : 0;
        timedOut += config.Error->As<notifier::ReceiverTimeoutError>() != nullptr ? 1 : 0;
      }
    }
  }
  const size_t receivers = result.Receivers.size();
  if (invalid == receivers) {
    return http::StatusBadRequest;
  }
  if (timedOut == receivers) {
    return http::StatusRequestTimeout;
  }
  return failed > 0 ? http::StatusMultiStatus : http::StatusOK;
}

definitions::TestReceiversResult Shown(const notifier::TestReceiversResult& result) {
  definitions::TestReceiversResult shown{.Alert = {result.Alert.Annotations, result.Alert.Labels},
                                         .NotifiedAt = result.NotifiedAt};
  for (const notifier::TestReceiverResult& receiver : result.Receivers) {
    // The reference is good only until the next emplace_back may move the elements, so it must not
    // be kept beyond this round of the loop.
    definitions::TestReceiverResult& ofReceiver = shown.Receivers.emplace_back(receiver.Name);
    for (const notifier::TestReceiverConfigResult& config : receiver.Configs) {
      ofReceiver.Configs.push_back({config.Name, config.UID, config.Error ? "failed" : "ok",
                                    config.Error ? std::string(config.Error->Text()) : ""});
    }
  }
  return shown;
}

}  // namespace

response::Response AlertmanagerAPI::PostTestReceivers(ReqContext& c) const {
  auto params = TRY(request::Bound<definitions::TestReceiversConfigBodyParams>(c));
  notifier::Crypto& crypto = services.Alertmanagers.Crypto();
  // Loading comes before processing, since both work on `params.Receivers` and the second step has
  // to see what the first has filled in. An unknown receiver is the caller's mistake and gives
  // 400; other failures give 500.
  TRY_OR(crypto.LoadSecureSettings(c.Ctx(), c.OrgID, params.Receivers),
         ErrResp(error.As<notifier::UnknownReceiverError>() != nullptr ? http::StatusBadRequest
                                                                       : http::StatusInternalServerError,
                 error));
  TRY_OR(definitions::ProcessReceiverConfigs(
             c.Ctx(), params.Receivers,
             [&](const Context& ctx, std::string_view value) { return crypto.Encrypt(ctx, value); }),
         ErrResp(http::StatusInternalServerError, error, "failed to post process Alertmanager configuration"));
  const Duration timeout = TRY(RequestedTimeout(c));
  const auto alertmanager = TRY(AlertmanagerFor(c));
  // The limit starts here and covers only the test run. The time spent on loading and encrypting
  // secrets above is not taken from it.
  const CancelScope limited = c.Ctx().WithTimeout(timeout);
  const notifier::TestReceiversResult result =
      TRY_OR(alertmanager->TestReceivers(limited, params),
             response::Error(
                 error.Is(notifier::ErrNoReceiversToTest) ? http::StatusBadRequest : http::StatusInternalServerError,
                 {}, error));
  return response::JSON(StatusForTestReceivers(result), Shown(result));
}

}  // namespace lumeris::ngalert::api
