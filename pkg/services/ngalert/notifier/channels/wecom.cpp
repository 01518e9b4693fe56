/*
 * Sends notifications to WeCom, either through a group's robot, whose URL is complete in itself,
 * or as an application, which needs an access token. `BuildWecomSettings` settles at build time
 * which of the two it is, and a robot's URL wins where both are set up. `Notify` renders title and
 * message, cuts them to the size allowed, adds the token and addressee for an application, and has
 * the notification service send the result. The token is kept between notifications and shared by
 * parallel ones; a mutex guards it, and an answer that reports an error makes the next
 * notification fetch a new one.
 */
#include <mutex>

#include "base/json/json.h"
#include "base/tasks/clock.h"
#include "base/tasks/once.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "base/url/values.h"
#include "pkg/services/ngalert/notifier/channels/base.h"
#include "pkg/services/ngalert/notifier/channels/kinds.h"
#include "pkg/services/ngalert/notifier/channels/message_parts.h"
#include "pkg/services/ngalert/notifier/channels/sending.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/setting/notification_services.h"

namespace lumeris::ngalert::channels {
namespace {

constexpr size_t MaxContentSize = 2048;
// Applies only to a robot that sends markdown. A robot's plain text and both message types of an
// application get the smaller limit.
constexpr size_t MaxRobotMarkdownSize = 4096;

struct WeComSettings {
  std::string EndpointURL;
  std::string URL;  ///< Of a group's robot. Without it, an application sends the messages.
  std::string AgentID;
  std::string CorpID;
  std::string Secret;
  std::string MsgType;  ///< "markdown" or "text".
  std::string Message;
  std::string Title;
  std::string ToUser;
};
DESCRIBE(WeComSettings, FIELD(EndpointURL, .json = "endpointUrl"), FIELD(URL, .json = "url"),
         FIELD(AgentID, .json = "agent_id"), FIELD(CorpID, .json = "corp_id"), FIELD(Secret, .json = "secret"),
         FIELD(MsgType, .json = "msgtype"), FIELD(Message, .json = "message"), FIELD(Title, .json = "title"),
         FIELD(ToUser, .json = "touser"));

// The answer to a token request. It can report a failure by `ErrCode` under a successful HTTP
// status, and 0 means success. A lifetime that the answer leaves out stays 0, so the larger of the
// two fields is the one that was given.
struct WeComAccessToken {
  std::string AccessToken;
  std::string ErrMsg;
  int64_t ErrCode = 0;
  int64_t ExpiresIn = 0;  ///< In seconds.
  int64_t ExpireIn = 0;   ///< Another spelling of the same.
};
DESCRIBE(WeComAccessToken, FIELD(AccessToken, .json = "access_token"), FIELD(ErrMsg, .json = "errmsg"),
         FIELD(ErrCode, .json = "errcode"), FIELD(ExpiresIn, .json = "expires_in"),
         FIELD(ExpireIn, .json = "expire_in"));

// Turns the stored settings into complete ones or fails, so that the notifier needs no checks of
// its own. Defaults fill only what is empty.
Result<WeComSettings> BuildWecomSettings(const FactoryConfig& parts) {
  WeComSettings settings;
  if (const Result<> read = json::FromValue(parts.Config.Settings, settings); !read) {
    return errors::Format("failed to unmarshal settings: %w", read.Err());
  }
  SetDefault(settings.EndpointURL, parts.Services.WeComURL);
  // Anything but exactly "text" becomes "markdown", an empty value too. `Compose` relies on there
  // being just these two, because it uses the type as a key of the body.
  if (settings.MsgType != "text") {
    settings.MsgType = "markdown";
  }
  SetDefault(settings.Message, DefaultMessage);
  SetDefault(settings.Title, DefaultTitle);
  SetDefault(settings.ToUser, "@all");
  // These two are taken from the secrets, in place of whatever the JSON put into the fields. This
  // has to come before the checks below, which decide by them.
  settings.URL = parts.GetSecret("url");
  settings.Secret = parts.GetSecret("secret");
  if (settings.URL.empty() && settings.Secret.empty()) {
    return errors::New("either url or secret is required");
  }
  // Only an application needs the agent and corp IDs. With a robot's URL they may be missing, and
  // a secret without them is refused.
  if (settings.URL.empty() && settings.AgentID.empty()) {
    return errors::New("could not find AgentID in settings");
  }
  if (settings.URL.empty() && settings.CorpID.empty()) {
    return errors::New("could not find CorpID in settings");
  }
  return settings;
}

class WeComNotifier final : public Base {
 public:
  WeComNotifier(const FactoryConfig& parts, WeComSettings settings)
      : Base(parts, "wecom"), settings(std::move(settings)) {}

  // Composes the body first, so that a token is fetched only once there is something to send. A
  // failure to get the token ends the notification before anything is sent.
  Result<> Notify(const Context& ctx, const alertmanager::types::AlertSlice& alerts) override {
    logger.Info("executing WeCom notification", "notification", name);
    const bool isRobot = !settings.URL.empty();
    json::Value body =
        Compose(ctx, alerts, isRobot && settings.MsgType == "markdown" ? MaxRobotMarkdownSize : MaxContentSize);
    lumeris::models::SendWebhookSync command{.Url = settings.URL};
    std::string token;
    // The token goes into the query, encoded, while agent and addressee go into the body. A
    // robot's URL and body need none of these.
    if (!isRobot) {
      token = TRY(GetAccessToken(ctx));
      command.Url =
          text::Concat(settings.EndpointURL, "/cgi-bin/message/send?", url::Values{{"access_token", token}}.Encode());
      body.Set("agentid", settings.AgentID);
      body.Set("touser", settings.ToUser);
    }
    command.Body = TRY(json::Marshal(body));
    // An HTTP success can still carry an error code, so the body of the answer decides. Any error
    // found there drops the token, whatever its reason; the notification fails and the next one
    // starts with a new token. The lambda refers to local variables, so the command must not
    // outlive this call. For a robot `token` stays empty and there is nothing to forget.
    command.Validation = [&](std::string_view answer, int) {
      Result<> accepted = CheckErrCode(answer);
      if (!accepted) {
        Forget(token);
      }
      return accepted;
    };
    if (const Result<> sent = environment->NotificationService.SendWebhookSync(ctx, command); !sent) {
      logger.Error("failed to send WeCom webhook", "err", sent.Err(), "notification", name);
      return sent;
    }
    return {};
  }

 private:
  json::Value Compose(const Context& ctx, const alertmanager::types::AlertSlice& alerts, size_t maxSize) const {
    TmplText render(ctx, environment->Template, alerts, environment->Clock, logger);
    const std::string title = render(settings.Title);
    // The title is rendered first because the message's rendering takes it as input. The report on
    // failures follows both, so that it covers both templates.
    const std::string message = RenderWithCount(render, settings.Message, title);
    ReportFailure(render, logger, "WeCom message");
    // The cut comes last and counts bytes, so heading mark, title and line breaks use up the limit
    // as well. In markdown, title "Hot" and message "x" give "# Hot", a line break, "x" and a line
    // break.
    const std::string content =
        CutToBytes(text::Concat(settings.MsgType == "markdown" ? "# " : "", title, "\n", message, "\n"), maxSize);
    // The type names the member that holds the content: for "text" the body is
    // {"msgtype":"text","text":{"content":"..."}}.
    return json::Value::Object(
        {{"msgtype", settings.MsgType}, {settings.MsgType, json::Value::Object({{"content", content}})}});
  }

  /// Those who ask at the same time share one request, and its failure: all try again at their next notification.
  Result<std::string> GetAccessToken(const Context& ctx) {
    // One key is enough, because a notifier has one corp ID and one secret. The kept token is
    // looked up inside the shared call, so whoever comes just after a fetch finds its result and
    // doesn't start another.
    return fetches.Do(ctx, "", [&]() -> Result<std::string> {
      {
        const std::lock_guard lock(mutex);
        if (environment->Clock.Now() < tokenExpiresAt) {
          return token;
        }
      }
      // The mutex is not held during the request. Otherwise `Forget`, and with it other
      // notifications, would have to wait for the network.
      const WeComAccessToken fetched = TRY(FetchAccessToken(ctx));
      const std::lock_guard lock(mutex);
      token = fetched.AccessToken;
      // Ends the token's use five minutes early, so that it doesn't expire on its way. A lifetime
      // of 7200 seconds gives 115 minutes of use. With 300 seconds or less the token still serves
      // the current callers, but the next notification fetches again.
      tokenExpiresAt = environment->Clock.Now() - 5min + SpanOf(std::max(fetched.ExpiresIn, fetched.ExpireIn), 1s);
      return token;
    });
  }

  Result<WeComAccessToken> FetchAccessToken(const Context& ctx) const {
    const url::Values query{{"corpid", settings.CorpID}, {"corpsecret", settings.Secret}};
    // The parser's own error quotes the URL.
    http::Request request =
        TRY_OR(http::NewRequest(ctx, "POST", text::Concat(settings.EndpointURL, "/cgi-bin/gettoken?", query.Encode())),
               errors::Format("invalid URL %q", url::SchemeAndHost(settings.EndpointURL)));
    request.Header.Set("Content-Type", "application/json");
    request.Header.Set("User-Agent", "Zephrin");
    const Answer answer = TRY(Send(environment->Client, std::move(request)));
    // Integer division keeps the first digit: 204 passes, 302 and 500 fail.
    if (answer.StatusCode / 100 != 2) {
      return errors::Format("WeCom returned statuscode invalid status code: %v", answer.Status);
    }
    WeComAccessToken fetched = TRY(json::Unmarshal<WeComAccessToken>(answer.Body));
    if (fetched.ErrCode != 0) {
      return errors::Format("WeCom returned errmsg: %s", fetched.ErrMsg);
    }
    return fetched;
  }

  /// A token that was refused, unless there is another one by now.
  void Forget(const std::string& refused) {
    const std::lock_guard lock(mutex);
    // Compares, because a parallel notification may have fetched a new token since this one was
    // sent, and that must stay in use. Resetting the time is enough: `GetAccessToken` looks at
    // nothing else before it fetches.
    if (token == refused) {
      tokenExpiresAt = {};
    }
  }

  const WeComSettings settings;
  tasks::SingleFlight<std::string> fetches;
  std::mutex mutex;  // guards the two below
  std::string token;
  Time tokenExpiresAt;
};

Result<std::unique_ptr<NotificationChannel>> WeComFactory(const FactoryConfig& parts) {
  return std::make_unique<WeComNotifier>(parts, TRY(BuildWecomSettings(parts)));
}

}  // namespace

// The property names must match those by which the settings are read: the JSON names in
// `DESCRIBE`, and "url" and "secret" for the secrets. "endpointUrl" has no field in the form;
// unless the stored settings have it, the server's configuration supplies it.
Kind WeCom() {
  return KindOf<WeComFactory>(
      {.Type = "wecom",
       .Name = "WeCom",
       .Heading = "WeCom settings",
       .Description = "Send alerts generated by Lumeris to WeCom",
       .Options = {forms::Input({.Label = "Webhook URL",
                                 .Description = "Required if using GroupRobot",
                                 .Placeholder = "https://qyapi.weixin.qq.com/cgi-bin/webhook/send?key=xxxxxxxx",
                                 .PropertyName = "url",
                                 .Required = true,
                                 .Secure = true,
                                 .DependsOn = "secret"}),
                   forms::Input({.Label = "Agent ID",
                                 .Description = "Required if using APIAPP. The application's page shows it: "
                                                "https://work.weixin.qq.com/wework_admin/frame#apps",
                                 .Placeholder = "1000002",
                                 .PropertyName = "agent_id",
                                 .Required = true,
                                 .DependsOn = "url"}),
                   forms::Input({.Label = "Corp ID",
                                 .Description = "Required if using APIAPP. The company's profile shows it: "
                                                "https://work.weixin.qq.com/wework_admin/frame#profile",
                                 .Placeholder = "wwxxxxxxxxx",
                                 .PropertyName = "corp_id",
                                 .Required = true,
                                 .DependsOn = "url"}),
                   forms::Password({.Label = "Secret",
                                    .Description = "Required if using APIAPP",
                                    .Placeholder = "secret",
                                    .PropertyName = "secret",
                                    .Required = true,
                                    .DependsOn = "url"}),
                   forms::Select({.Label = "Message Type", .Placeholder = "Text", .PropertyName = "msgtype"},
                                 {{"text", "Text"}, {"markdown", "Markdown"}}),
                   forms::TextArea({.Label = "Message",
                                    .Description = "Custom WeCom message. You can use template variables.",
                                    .Placeholder = DefaultMessage,
                                    .PropertyName = "message"}),
                   forms::Input({.Label = "Title",
                                 .Description = "Templated title of the message",
                                 .Placeholder = DefaultTitle,
                                 .PropertyName = "title"}),
                   forms::Input({.Label = "To User", .Placeholder = "@all", .PropertyName = "touser"})}});
}

}  // namespace lumeris::ngalert::channels
