#include "pkg/middleware/gziper.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/gzip/gzip.h"
#include "base/http/content/sniff.h"
#include "base/net/conn.h"

namespace lumeris::middleware {
namespace {

constexpr std::string_view SkippedPrefixes[] = {
    "/api/datasources", "/api/plugins", "/api/plugin-proxy/", "/metrics", "/api/live/ws", "/api/live/push",
};

bool ShouldCompress(const http::Request& request) {
  if (!request.Header.Get("Accept-Encoding").contains("gzip")) {
    return false;
  }
  const std::string uri = request.URL.RequestURI();
  return !uri.contains("/resources") &&
         std::none_of(std::begin(SkippedPrefixes), std::end(SkippedPrefixes),
                      [&uri](std::string_view prefix) { return uri.starts_with(prefix); });
}

/// Decides when the status goes out whether to compress, so that an answer that takes another way, or none at all,
/// is left untouched.
class GzipResponseWriter final : public web::ResponseWriter {
 public:
  explicit GzipResponseWriter(web::ResponseWriter& target) : target(target) {}

  http::Header& Header() override { return target.Header(); }
  int Status() const override { return heldStatus.value_or(target.Status()); }
  int64_t Size() const override { return target.Size(); }
  void Before(web::BeforeFunc hook) override { target.Before(std::move(hook)); }

  void WriteHeader(int status) override {
    if (Written()) {
      return;
    }
    // The content type can only be sniffed from plain bytes, so without one the status waits for them.
    if (Compresses(status) && !Header().Has("Content-Type")) {
      heldStatus = status;
    } else {
      Send(status);
    }
  }

  Result<> Write(std::string_view data) override {
    if (!target.Written()) {
      if (!Header().Has("Content-Type") && !Header().Has("Content-Encoding")) {
        Header().Set("Content-Type", http::DetectContentType(data));
      }
      Send(heldStatus.value_or(http::StatusOK));
    }
    return compressor ? compressor->Write(data) : target.Write(data);
  }

  void Flush() override {
    if (!target.Written()) {
      Send(heldStatus.value_or(http::StatusOK));
    }
    target.Flush();
  }

  Result<std::unique_ptr<net::Conn>> Hijack() override {
    auto connection = target.Hijack();
    if (connection.Is(http::ErrNotHijackable)) {
      return errors::New("GZIP ResponseWriter doesn't implement the Hijacker interface", connection.Err());
    }
    if (connection) {
      heldStatus.reset();
      compressor.reset();
    }
    return connection;
  }

  void Close() {
    if (heldStatus) {
      Send(*heldStatus);
    }
    if (compressor) {
      compressor->Close().Ignore();
    }
  }

 private:
  /// The ranges of a partial answer count plain bytes.
  bool Compresses(int status) {
    return http::StatusAllowsBody(status) && status != http::StatusPartialContent && !Header().Has("Content-Encoding");
  }

  void Send(int status) {
    heldStatus.reset();
    if (Compresses(status)) {
      Header().Set("Content-Encoding", "gzip");
      Header().Del("Content-Length");
      if (!Header().HasToken("Vary", "Accept-Encoding")) {
        Header().Add("Vary", "Accept-Encoding");
      }
      compressor.emplace(target);
    }
    target.WriteHeader(status);
  }

  web::ResponseWriter& target;
  std::optional<int> heldStatus;
  std::optional<gzip::Writer> compressor;
};

}  // namespace

web::Middleware Gziper() {
  return [](http::Handler next) -> http::Handler {
    return [next = std::move(next)](http::ResponseWriter& writer, http::Request& request) {
      if (!ShouldCompress(request)) {
        next(writer, request);
        return;
      }
      const web::Rw response(writer, request);
      GzipResponseWriter compressing(*response);
      next(compressing, request);
      // An answer that was given up must not get the ending of a complete one.
      if (!web::ContextOf(request).IsAborted()) {
        compressing.Close();
      }
    };
  };
}

}  // namespace lumeris::middleware
