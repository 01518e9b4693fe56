#pragma once

#include <optional>
#include <string>

#include "base/regex/regex.h"
#include "base/text/strings.h"
#include "bench/endurance/fleet.h"
#include "bench/endurance/report.h"

namespace lumeris::endurance {

/// One who talks to one of the servers, and reports answers that are a 5xx or don't come. For one task.
class Visitor {
 public:
  Visitor(const Fleet& fleet, size_t server, Report& report)
      : fleet(fleet), server(server % fleet.Size()), report(report), caller(fleet.Caller(server)) {}

  /// Nothing when no good answer came.
  std::optional<testkit::Answer> Ask(std::string_view method, std::string_view target, std::string body = {}) {
    const Instant start = clock.Monotonic();
    Result<testkit::Answer> answer = caller.Try(method, target, std::move(body));
    const bool isGood = answer && answer->Status < 500;
    static const regex::Regex number = regex::Regex::MustCompile("[0-9]+");
    const std::string what = text::Concat(method, " ", number.ReplaceAll(text::Cut(target, "?").Before, "N"));
    if (!isGood && !fleet.WasOut(start, server)) {
      report.Fault(text::Format(
          "%s: %s", what,
          answer ? text::Format("%d %s", answer->Status, answer->Body) : std::string(answer.Err().Text())));
    }
    report.Count(text::Format("%-48s %s", what, answer ? text::ToString(answer->Status) : "no answer"));
    if (fleet.WasOut(clock.Monotonic(), server)) {
      tasks::Sleep({}, 200ms).Ignore();
    }
    return isGood ? std::optional(*std::move(answer)) : std::nullopt;
  }

  /// Whether the answer was a 2xx.
  bool Do(std::string_view method, std::string_view target, std::string body = {}) {
    const std::optional<testkit::Answer> answer = Ask(method, target, std::move(body));
    return answer && answer->Status < 300;
  }

  void SignIn(std::string_view login, std::string_view password) {
    Do("POST", "/login", text::Format(R"({"user":%q,"password":%q})", login, password));
  }

  /// What goes with each request.
  http::Header& Header() { return caller.Header; }

 private:
  const Fleet& fleet;
  const size_t server;
  Report& report;
  tasks::Clock& clock = tasks::Clock::System();
  testkit::Caller caller;
};

}  // namespace lumeris::endurance
