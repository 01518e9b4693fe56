#include "pkg/server/testkit/browser.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>

#include "base/json/json.h"
#include "base/os/environment.h"
#include "base/os/error.h"
#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"

namespace lumeris::testkit {
namespace {

constexpr Duration Timeout = 1min;

/// Starts the browser, which reads commands from descriptor 3 and writes to 4. Here both are one socket.
std::unique_ptr<os::ChildProcess> Start(const TempFolder& profile, int socket) {
  std::vector<std::string> words = {"/bin/bash",
                                    "-c",
                                    R"(exec "$@" 3<&0 4>&0 </dev/null >"$0" 2>&1)",
                                    profile / "output",
                                    "chromium",
                                    "--headless",
                                    "--remote-debugging-pipe",
                                    "--disable-gpu",
                                    "--no-first-run",
                                    "--disable-background-networking",
                                    "--disable-component-update",
                                    "--disable-sync",
                                    "--user-data-dir=" + profile.Path()};
  if (geteuid() == 0) {
    words.push_back("--no-sandbox");
  }
  return MUST(os::ChildProcess::Start({.Arguments = std::move(words), .Environment = os::AllEnv(), .Input = socket}));
}

/// What an event says that should not have happened; "" for all others.
std::string ComplaintOf(const json::Value& event) {
  const std::string_view method = event["method"].AsString().value_or("");
  const json::Value& about = event["params"];
  if (method == "Runtime.exceptionThrown") {
    return about["exceptionDetails"].String();
  }
  if (method == "Log.entryAdded" && about["entry"]["level"] == json::Value("error")) {
    return about["entry"].String();
  }
  if (method == "Network.loadingFailed") {
    return about.String();
  }
  if (method == "Network.responseReceived" && about["response"]["status"].AsInt64().value_or(0) >= 400) {
    return text::Format("%v %v", about["response"]["status"], about["response"]["url"]);
  }
  return "";
}

}  // namespace

Browser::Browser() {
  std::array<int, 2> ends{};
  if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends.data()) < 0) {
    errors::Fail(os::LastError("socketpair"));
  }
  connection = os::Descriptor(ends[0]);
  {
    const os::Descriptor childEnd(ends[1]);
    process = Start(profile, childEnd.Get());
  }
  const json::Value target = Call("Target.createTarget", json::Value::Object({{"url", "about:blank"}}));
  session = Call("Target.attachToTarget",
                 json::Value::Object({{"targetId", target["targetId"]}, {"flatten", true}}))["sessionId"];
  for (const char* domain : {"Page", "Runtime", "Log", "Network"}) {
    Call(text::Concat(domain, ".enable"));
  }
}

Browser::~Browser() {
  session = nullptr;
  Call("Browser.close");
  std::ignore = process->Wait(Context::Background().WithTimeout(Timeout));
}

json::Value Browser::Receive() {
  size_t end = 0;
  while ((end = received.find('\0')) == std::string::npos) {
    std::array<char, 16 * 1024> chunk;
    const bool isReady =
        MUST(tasks::WaitForDescriptor({}, connection.Get(), POLLIN, tasks::DeadlineAfter(Timeout))) != 0;
    const ssize_t count = isReady ? read(connection.Get(), chunk.data(), chunk.size()) : 0;
    if (count <= 0) {
      errors::Fail("the browser is silent; its output:\n%s", os::ReadFile(profile / "output").Or(""));
    }
    received.append(chunk.data(), static_cast<size_t>(count));
  }
  json::Value message = MUST(json::Unmarshal<json::Value>(received.substr(0, end)));
  received.erase(0, end + 1);
  return message;
}

json::Value Browser::Call(std::string_view method, const json::Value& parameters) {
  json::Value call = json::Value::Object({{"id", ++lastCall}, {"method", method}, {"params", parameters}});
  if (!session.IsNull()) {
    call.Set("sessionId", session);
  }
  const std::string message = MUST(json::Marshal(call)) + '\0';
  if (write(connection.Get(), message.data(), message.size()) != static_cast<ssize_t>(message.size())) {
    errors::Fail(os::LastError("write"));
  }
  while (true) {
    const json::Value answer = Receive();
    if (answer["id"] != json::Value(lastCall)) {
      events.push_back(answer);
    } else if (answer.Find("error") != nullptr) {
      errors::Fail("%s: %v", method, answer["error"]);
    } else {
      return answer["result"];
    }
  }
}

void Browser::AwaitEvent(std::string_view method) {
  const auto isAwaited = [&](const json::Value& event) { return event["method"] == json::Value(method); };
  while (std::ranges::none_of(events, isAwaited)) {
    events.push_back(Receive());
  }
}

Browser::Visit Browser::Open(const std::string& url, const std::map<std::string, std::string>& cookies) {
  Call("Network.clearBrowserCookies");
  for (const auto& [name, value] : cookies) {
    Call("Network.setCookie", json::Value::Object({{"name", name}, {"value", value}, {"url", url}}));
  }
  events.clear();
  Call("Page.navigate", json::Value::Object({{"url", url}}));
  return AwaitPage();
}

Browser::Visit Browser::Leave(std::string_view script) {
  events.clear();
  Evaluate(script);
  return AwaitPage();
}

Browser::Visit Browser::AwaitPage() {
  AwaitEvent("Page.loadEventFired");
  Visit visit{.URL = Evaluate("location.href").String(), .Text = Evaluate("document.body.innerText").String()};
  for (const json::Value& event : events) {
    if (std::string complaint = ComplaintOf(event); !complaint.empty()) {
      visit.Complaints.push_back(std::move(complaint));
    }
  }
  return visit;
}

void Browser::SetWidth(int pixels) {
  Call("Emulation.setDeviceMetricsOverride",
       json::Value::Object({{"width", pixels}, {"height", 800}, {"deviceScaleFactor", 0}, {"mobile", false}}));
}

void Browser::PreferDark() {
  const json::Value dark = json::Value::Object({{"name", "prefers-color-scheme"}, {"value", "dark"}});
  Call("Emulation.setEmulatedMedia", json::Value::Object({{"features", json::Value::Array({dark})}}));
}

json::Value Browser::Evaluate(std::string_view expression) {
  return Call("Runtime.evaluate",
              json::Value::Object(
                  {{"expression", expression}, {"awaitPromise", true}, {"returnByValue", true}}))["result"]["value"];
}

}  // namespace lumeris::testkit
