#pragma once

#include <string>
#include <string_view>

#include "base/http/handler.h"

namespace lumeris::http::testkit {

/// A writer that keeps the answer for a test to look at.
class Recorder : public ResponseWriter {
 public:
  http::Header& Header() override { return pending; }
  void WriteHeader(int status) override;
  Result<> Write(std::string_view data) override;
  void Flush() override;

  int Status = 0;     ///< 0 while nothing was written.
  http::Header Sent;  ///< The header as it was when the status went out.
  std::string Body;
  bool Flushed = false;

 private:
  http::Header pending;
};

/// A request as a server would hand it to a handler: for "example.com", from "192.0.2.1:1234".
Request IncomingRequest(std::string_view method, std::string_view target, Header header = {}, std::string body = {});

/// What the handler answers to the request.
Recorder Record(const Handler& handler, Request request);

}  // namespace lumeris::http::testkit
