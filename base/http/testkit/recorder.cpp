#include "base/http/testkit/recorder.h"

namespace lumeris::http::testkit {

void Recorder::WriteHeader(int status) {
  if (Status == 0) {
    Status = status;
    Sent = pending;
  }
}

Result<> Recorder::Write(std::string_view data) {
  WriteHeader(StatusOK);
  Body += data;
  return {};
}

void Recorder::Flush() {
  WriteHeader(StatusOK);
  Flushed = true;
}

Request IncomingRequest(std::string_view method, std::string_view target, Header header, std::string body) {
  Request request;
  request.Method = method;
  request.URL = MUST(url::ParseRequestURI(target));
  request.RequestURI = target;
  request.Header = std::move(header);
  request.Host = request.URL.Host.empty() ? "example.com" : request.URL.Host;
  request.RemoteAddr = "192.0.2.1:1234";
  if (!body.empty()) {
    request.SetBody(std::move(body));
  }
  return request;
}

Recorder Record(const Handler& handler, Request request) {
  Recorder recorder;
  handler(recorder, request);
  return recorder;
}

}  // namespace lumeris::http::testkit
