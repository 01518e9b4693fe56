#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/http/testkit/recorder.h"
#include "pkg/models/req_context.h"
#include "pkg/setting/testkit/process.h"
#include "pkg/web/framework.h"

namespace lumeris::web::testkit {

using http::testkit::Recorder;

/// Says who is calling.
using Identify = std::function<void(models::ReqContext&)>;

/// Does the context handler's part in a test's chain: gives each request a `ReqContext`, which `identify` fills.
Handler WithReqContext(Identify identify = {});

/// A user of organisation 1, with the id 7.
Identify SignedInAs(const roletype::RoleType& role);

/// A handler that answers 200 with a text.
Handler Says(std::string text);

/// A framework to send requests through without a server. While it lives the process is in `mode`; in
/// production, JSON is not indented.
class App : public Framework {
 public:
  explicit App(std::string_view mode = setting::Prod);

  Recorder Serve(http::Request request) const;
  Recorder Serve(std::string_view method, std::string_view target, http::Header header = {},
                 std::string body = {}) const;

 private:
  lumeris::testkit::ScopedProcessSettings settings;
};

/// What these handlers answer to a request of any path.
Recorder ServeThrough(const Handlers& links, std::string_view target, http::Header header = {},
                      std::string_view mode = setting::Prod);

}  // namespace lumeris::web::testkit
