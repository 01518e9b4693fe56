#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/value.h"
#include "base/os/child_process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::testkit {

/// A real browser with one page, for what only that can tell: whether a page's scripts run and all of its parts load.
/// Its start takes a second, so the tests of a file share one. Whatever it refuses throws.
class Browser {
 public:
  Browser();
  Browser(const Browser&) = delete;
  Browser& operator=(const Browser&) = delete;
  ~Browser();

  struct Visit {
    std::string URL;   ///< After all redirects.
    std::string Text;  ///< As a person reads it.
    /// Errors of scripts, violated policies, and requests that failed.
    std::vector<std::string> Complaints;
  };

  /// Goes to an address with these cookies alone, and waits until the page is loaded.
  Visit Open(const std::string& url, const std::map<std::string, std::string>& cookies = {});

  /// Runs a script that leaves the page, as a click would, and waits until the next one is loaded.
  Visit Leave(std::string_view script);

  /// Gives the page the width of a window or telephone.
  void SetWidth(int pixels);

  /// Shows pages as on a device whose screen is dark.
  void PreferDark();

  /// The value of a script's expression in the page, or what that promises.
  json::Value Evaluate(std::string_view expression);

 private:
  json::Value Call(std::string_view method, const json::Value& parameters = json::Value::Object());
  json::Value Receive();
  void AwaitEvent(std::string_view method);
  Visit AwaitPage();

  const TempFolder profile;
  os::Descriptor connection;
  std::unique_ptr<os::ChildProcess> process;
  std::string received;
  json::Value session;
  int64_t lastCall = 0;
  std::vector<json::Value> events;  ///< Of the present visit.
};

}  // namespace lumeris::testkit
