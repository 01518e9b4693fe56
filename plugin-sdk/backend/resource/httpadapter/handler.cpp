/*
 * Turns a resource call into an HTTP request, runs the handler on it, and turns what the handler
 * writes into pieces for the sender. Status, header and bytes gather in the writer until a flush;
 * the call ends with one of its own, so even a handler that writes nothing answers with status
 * 200. The plug-in context rides in the request's context, where PluginConfigFromContext finds it
 * again.
 */
#include "plugin-sdk/backend/resource/httpadapter/handler.h"

#include <utility>

#include "base/http/content/sniff.h"
#include "base/text/strings.h"
#include "plugin-sdk/backend/log/log.h"

namespace lumeris::backend::httpadapter {
namespace {

constexpr ContextKey<PluginContext> PluginConfigKey;

Result<http::Request> ToHTTPRequest(const Context& ctx, const CallResourceRequest& call) {
  const std::string query = TRY(url::Parse(call.URL)).RawQuery;
  http::Request request =
      TRY(http::NewRequest(ctx.With(PluginConfigKey, call.PluginContext), call.Method, "", call.Body));
  request.RequestURI = text::Concat(call.Path.starts_with('/') ? "" : "/", call.Path, query.empty() ? "" : "?", query);
  // Read as a reference, "//a/b" would name the host "a".
  request.URL = TRY(url::ParseRequestURI(request.RequestURI));
  for (const auto& [name, values] : call.Headers) {
    for (const std::string& value : values) {
      request.Header.AddVerbatim(name, value);
    }
  }
  return request;
}

class CallResourceResponseWriter final : public http::ResponseWriter {
 public:
  explicit CallResourceResponseWriter(CallResourceResponseSender& sender) : sender(sender) {}

  http::Header& Header() override { return header; }

  // The first status stays: after 404, neither a later 500 nor the 200 implied by a write or a
  // flush replaces it.
  void WriteHeader(int code) override { status = status.value_or(code); }

  Result<> Write(std::string_view data) override {
    // Bytes are sniffed only while no status is set, so neither a second write nor one after
    // WriteHeader adds a type.
    if (!status && !header.Has("Content-Type") && header.Get("Transfer-Encoding").empty()) {
      header.Set("Content-Type", http::DetectContentType(data));
    }
    WriteHeader(http::StatusOK);
    unsent += data;
    return {};
  }

  void Flush() override {
    WriteHeader(http::StatusOK);
    CallResourceResponse response{.Body = std::exchange(unsent, {})};
    // The first piece goes out even without bytes, since it alone carries status and header. The
    // mark is set before sending, so a first piece that fails is not repeated.
    if (!std::exchange(sentFirst, true)) {
      response.Status = *status;
      for (const auto& [name, value] : header) {
        response.Headers[std::string(name)].emplace_back(value);
      }
    } else if (response.Body.empty()) {
      return;
    }
    if (const Result<> sent = sender.Send(response); !sent) {
      Logger().Error("Failed to send resource response", "error", sent.Err());
    }
  }

 private:
  CallResourceResponseSender& sender;
  std::optional<int> status;
  http::Header header;
  std::string unsent;
  bool sentFirst = false;
};

class HTTPResourceHandler final : public CallResourceHandler {
 public:
  explicit HTTPResourceHandler(http::Handler handler) : handler(std::move(handler)) {}

  Result<> CallResource(const Context& ctx, const CallResourceRequest& call,
                        CallResourceResponseSender& sender) override {
    http::Request request = TRY(ToHTTPRequest(ctx, call));
    CallResourceResponseWriter writer(sender);
    handler(writer, request);
    writer.Flush();
    return {};
  }

 private:
  const http::Handler handler;
};

}  // namespace

std::unique_ptr<CallResourceHandler> New(http::Handler handler) {
  return std::make_unique<HTTPResourceHandler>(std::move(handler));
}

const PluginContext& PluginConfigFromContext(const Context& ctx) {
  static const PluginContext none;
  const PluginContext* stored = ctx.Value(PluginConfigKey);
  return stored != nullptr ? *stored : none;
}

}  // namespace lumeris::backend::httpadapter
