#include "base/http/server/exchange.h"

#include <mutex>

#include "base/errors/guard.h"
#include "base/http/content/date.h"
#include "base/http/content/sniff.h"
#include "base/http/reply.h"
#include "base/http/wire/framing.h"
#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::http::server {
namespace {

constexpr int HighestStatus = 999;

std::string_view CurrentDate() {
  thread_local int64_t second = 0;
  thread_local std::string date;
  const Time now = tasks::Clock::System().Now();
  if (std::exchange(second, now.Unix()) != now.Unix()) {
    date = FormatDate(now);
  }
  return date;
}

}  // namespace

Result<> SetTarget(Request& request, std::string_view target, std::string_view host) {
  request.RequestURI = target;
  if (request.Method == "CONNECT" && !target.starts_with('/')) {
    request.URL.Host = target;
  } else {
    request.URL = TRY_OR(url::ParseRequestURI(target), wire::Malformed("malformed request target"));
  }
  request.Host = request.URL.Host.empty() ? host : request.URL.Host;
  if (!wire::IsValidHost(host) || !wire::IsValidHost(request.URL.Host)) {
    return wire::Malformed("malformed Host header");
  }
  return {};
}

/// The request's body. Copies of the request may outlive the exchange, so this is cut loose from it at the end.
class Exchange::Body final : public io::Reader {
 public:
  Body(Exchange& exchange, const Context& ctx) : exchange(&exchange), reading(ctx.WithCancel()) {}

  Result<size_t> Read(std::span<char> into) override {
    const std::lock_guard lock(mutex);
    if (exchange == nullptr) {
      return ErrBodyClosed;
    }
    return exchange->ReadBody(reading, into);
  }

  void Close() {
    reading.Cancel();
    const std::lock_guard lock(mutex);
    exchange = nullptr;
  }

 private:
  std::mutex mutex;
  Exchange* exchange;
  const CancelScope reading;
};

bool Exchange::Serve(Request& request, const Context& ctx) {
  const CancelScope scope = ctx.WithCancel();
  request.Context = scope;
  if (request.ContentLength != 0) {
    request.Body = body = std::make_shared<Body>(*this, scope);
  }
  const Result<> outcome = errors::Guard([&] { site.Handler()(*this, request); });
  CloseBody();
  const bool complete = (outcome || Recover(outcome.Err(), request)) && Finish();
  // Handlers put things into the context and the form that may point back at the request.
  request.Context = Context::Background();
  request.Form.reset();
  return complete;
}

bool Exchange::Refuse(const Error& error) {
  const int code = error.As<wire::ProtocolError>()->Status;
  ReplyError(*this, text::Format("%d %s: %s", code, StatusText(code), error.Text()), code);
  return Finish();
}

/// Returns whether the failure could be turned into an answer.
bool Exchange::Recover(const Error& error, const Request& request) {
  if (error.Is(ErrAbortHandler)) {
    return false;
  }
  site.Log().Error("Request failed", "method", request.Method, "path", request.URL.Path, "remote_addr",
                   request.RemoteAddr, "error", error, "stack", error.As<errors::Caught>()->Stack);
  if (headSent) {
    return false;
  }
  header.Clear();
  trailer.Clear();
  buffer.clear();
  status = 0;
  written = 0;
  ReplyError(*this, StatusText(StatusInternalServerError), StatusInternalServerError);
  return true;
}

void Exchange::WriteHeader(int code) {
  if (status != 0 || !health) {
    return;
  }
  if (code < StatusContinue || code > HighestStatus) {
    code = StatusInternalServerError;
  }
  BeginHead(code);
  CopyFields();
  if (code < StatusOK && code != StatusSwitchingProtocols) {
    health = SendInterimHead();
    return;
  }
  status = code;
  declaredLength = wire::ContentLength(header).Or(std::nullopt);
  sniffs = !header.Has("Content-Type") && !header.Has("Content-Encoding");
  if (!header.Has("Date")) {
    AddField("Date", CurrentDate());
  }
}

// The fields that frame the body are the server's to write.
void Exchange::CopyFields() {
  for (const auto& [name, value] : header) {
    const bool frames = text::AsciiEqualFold(name, "Content-Length") || text::AsciiEqualFold(name, "Transfer-Encoding");
    if (!frames && !(value.empty() && name == "Content-Type")) {
      AddField(name, value);
    }
  }
}

Result<> Exchange::Write(std::string_view data) {
  WriteHeader(StatusOK);
  if (!health || !StatusAllowsBody(status)) {
    return health;
  }
  if (declaredLength && data.size() > *declaredLength - written) {
    return ErrContentLength;
  }
  written += data.size();
  if (!wantsBody) {
    buffer += data.substr(0, SniffLength - buffer.size());
    return {};
  }
  if (buffer.size() + data.size() > BufferSize) {
    const size_t room = BufferSize - buffer.size();
    buffer += data.substr(0, room);
    data.remove_prefix(room);
    TRY(SendBuffer(/*last=*/false));
  }
  if (data.size() > BufferSize) {
    // Whole buffers' worth go out without a copy.
    const size_t direct = (data.size() - 1) / BufferSize * BufferSize;
    health = Send(data.substr(0, direct), /*last=*/false);
    TRY(health);
    data.remove_prefix(direct);
  }
  buffer += data;
  return {};
}

void Exchange::Flush() {
  WriteHeader(StatusOK);
  SendBuffer(/*last=*/false).Ignore();  // The next write fails, too.
}

bool Exchange::Finish() {
  WriteHeader(StatusOK);
  if (!wantsBody || !StatusAllowsBody(status)) {
    trailer.Clear();
  }
  const bool fallsShort = wantsBody && StatusAllowsBody(status) && written < declaredLength.value_or(0);
  return SendBuffer(/*last=*/!fallsShort) && !fallsShort;
}

Result<> Exchange::SendBuffer(bool last) {
  TRY(health);
  if (!std::exchange(headSent, true)) {
    CompleteHead(last);
  }
  health = Send(wantsBody ? buffer : std::string_view(), last);
  buffer.clear();
  return health;
}

void Exchange::CompleteHead(bool last) {
  if (!StatusAllowsBody(status)) {
    EndHead(BodyLength::NoBody);
    return;
  }
  if (sniffs && !buffer.empty()) {
    AddField("Content-Type", DetectContentType(buffer));
  }
  // A handler that writes nothing for HEAD has not said that there would be nothing for GET.
  if (!declaredLength && last && trailer.empty() && (wantsBody || written > 0)) {
    declaredLength = written;
  }
  if (declaredLength) {
    AddField("Content-Length", text::FormatUint(*declaredLength));
  }
  const BodyLength length = declaredLength ? BodyLength::Declared : BodyLength::Unknown;
  EndHead(wantsBody ? length : BodyLength::NoBody);
}

Result<> Exchange::ReleaseConnection(const Error& reason) {
  TRY(status != 0 ? SendBuffer(/*last=*/false) : health);
  CloseBody();
  health = reason;
  return {};
}

void Exchange::CloseBody() {
  if (body) {
    body->Close();
  }
}

}  // namespace lumeris::http::server
