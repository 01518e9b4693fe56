#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>

#include "base/http/handler.h"
#include "base/http/server/site.h"

namespace lumeris::http::server {

/// Sets the request's `RequestURI`, `URL` and `Host`; its `Method` must be set. Fails with a `wire::ProtocolError`.
Result<> SetTarget(Request& request, std::string_view target, std::string_view host);

/// One request and its answer, as far as they are the same in every version of HTTP: the guard around the handler,
/// and the rules and the buffer of the writer that it is given. A version adds how bytes come and go.
class Exchange : public ResponseWriter {
 public:
  /// Runs the handler under a child of `ctx` and sends the rest of its answer. The request has a body when its
  /// `ContentLength` is not 0. False when the answer is incomplete: the client must then be shown so.
  bool Serve(Request& request, const Context& ctx);
  /// Answers, without the handler, a request that failed with a `wire::ProtocolError`.
  bool Refuse(const Error& error);

  http::Header& Header() final { return header; }
  void WriteHeader(int code) final;
  Result<> Write(std::string_view data) final;
  void Flush() final;
  http::Header& Trailer() { return trailer; }

 protected:
  /// How much is gathered before anything is sent, and so the most that is still unsent when a handler returns.
  static constexpr size_t BufferSize = 64 * 1024;

  enum class BodyLength { NoBody, Declared, Unknown };

  Exchange(const Site& site, std::string_view method) : site(site), wantsBody(method != "HEAD") {}

  /// May be called on another thread than everything below, but not after `Serve` or `ReleaseConnection` has returned.
  virtual Result<size_t> ReadBody(const Context& ctx, std::span<char> buffer) = 0;

  /// Starts a head, in place of one that was begun and not sent.
  virtual void BeginHead(int status) = 0;
  virtual void AddField(std::string_view name, std::string_view value) = 0;
  virtual Result<> SendInterimHead() = 0;
  /// The head goes out with the next `Send`.
  virtual void EndHead(BodyLength length) = 0;
  /// Waits until the client has room for the data, which may be of any size. But the `last` data, which the trailer
  /// follows, are left with the connection.
  virtual Result<> Send(std::string_view data, bool last) = 0;

  /// For giving the connection away: sends what is pending, and makes later reads and writes fail with `reason`.
  Result<> ReleaseConnection(const Error& reason);

 private:
  class Body;

  void CopyFields();
  void CompleteHead(bool last);
  Result<> SendBuffer(bool last);
  bool Recover(const Error& error, const Request& request);
  bool Finish();
  void CloseBody();

  const Site& site;
  const bool wantsBody;
  std::shared_ptr<Body> body;

  http::Header header;
  http::Header trailer;
  int status = 0;
  std::optional<uint64_t> declaredLength;
  bool sniffs = false;
  bool headSent = false;
  uint64_t written = 0;
  std::string buffer;
  Result<> health;
};

}  // namespace lumeris::http::server
