#pragma once

#include <cstdint>
#include <forward_list>
#include <functional>
#include <optional>

#include "base/http/handler.h"

namespace lumeris::web {

class ResponseWriter;

/// Runs just before the status goes out, and may still change the header.
using BeforeFunc = std::function<void(ResponseWriter&)>;

/// The `Status` of a request whose connection was taken over.
inline constexpr int StatusHijacked = -1;

/// A writer that knows what has been written to it.
class ResponseWriter : public http::ResponseWriter {
 public:
  /// 0 while nothing is written, then the status, or `StatusHijacked`.
  virtual int Status() const = 0;
  bool Written() const { return Status() != 0; }

  /// The bytes of body passed on so far.
  virtual int64_t Size() const = 0;

  /// Hooks run at every `WriteHeader`, the one added last first. One may run after the handler that added it has
  /// returned, up to the end of the request.
  virtual void Before(BeforeFunc hook) = 0;
};

/// Records what passes through to another writer, which must outlive it. It drops the body of an answer to HEAD,
/// and writes 500 in place of a status outside 100 to 999.
class RecordingWriter final : public ResponseWriter {
 public:
  RecordingWriter(std::string_view method, http::ResponseWriter& target)
      : target(target), dropsBody(method == "HEAD") {}

  http::Header& Header() override { return target.Header(); }
  void WriteHeader(int newStatus) override;
  Result<> Write(std::string_view data) override;
  void Flush() override;
  Result<std::unique_ptr<net::Conn>> Hijack() override;

  int Status() const override { return status; }
  int64_t Size() const override { return size; }
  void Before(BeforeFunc hook) override { hooks.push_front(std::move(hook)); }

 private:
  http::ResponseWriter& target;
  bool dropsBody;
  int status = 0;
  int64_t size = 0;
  std::forward_list<BeforeFunc> hooks;
};

/// Any writer as a `ResponseWriter`: itself where it is one, else a recording writer around it that lives in here.
class Rw {
 public:
  Rw(http::ResponseWriter& writer, const http::Request& request);
  Rw(const Rw&) = delete;
  Rw& operator=(const Rw&) = delete;

  ResponseWriter& operator*() const { return *recording; }
  ResponseWriter* operator->() const { return recording; }

 private:
  std::optional<RecordingWriter> own;
  ResponseWriter* recording;
};

}  // namespace lumeris::web
