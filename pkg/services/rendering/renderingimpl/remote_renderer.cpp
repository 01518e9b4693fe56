#include "pkg/services/rendering/renderingimpl/remote_renderer.h"

#include "base/http/content/content_type.h"
#include "base/http/multipart/writer.h"
#include "base/json/json.h"
#include "base/os/file.h"
#include "base/text/strings.h"
#include "pkg/middleware/logger.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/redaction.h"

namespace lumeris::rendering {

struct VersionInfo {
  std::string Version;
};
RECORD(VersionInfo);
DESCRIBE(VersionInfo, FIELD(Version, .json = "version"));

namespace {

constexpr size_t MaxVersionSize = size_t{1} << 20;
constexpr size_t MaxSVGSize = size_t{64} << 20;

/// A renderer that doesn't tell its version is older than the address for it.
constexpr std::string_view FirstVersion = "1.0.0";

std::string SanitizeURL(std::string_view serverURL) {
  text::ConsumeSuffix(serverURL, "/render");
  return text::Concat(serverURL, "/sanitize");
}

/// A client's error names the whole address, and so the key.
Error WithoutQuery(const Error& error) {
  const auto* request = error.Payload<http::RequestError>();
  if (request == nullptr) {
    return error;
  }
  http::RequestError shortened = *request;
  shortened.URL = text::Cut(shortened.URL, "?").Before;
  return errors::Of(std::move(shortened));
}

struct MultipartBody {
  std::string Content;
  std::string ContentType;
};

Result<MultipartBody> CreateMultipartRequestBody(const SanitizeSVGRequest& request) {
  io::StringWriter body;
  http::multipart::Writer writer(body);
  TRY(writer.BeginFile("config", "config", "application/json"));
  TRY(writer.Write(text::Concat(R"({"config":)", SanitizerConfig, R"(,"configType":")", SanitizerConfigType, "\"}")));
  TRY(writer.BeginFile("file", request.Filename, "image/svg+xml"));
  TRY(writer.Write(request.Content));
  TRY(writer.Close());
  return MultipartBody{.Content = std::move(body.Text), .ContentType = writer.FormDataContentType()};
}

}  // namespace

RemoteRenderer::RemoteRenderer(const setting::Cfg& cfg, Callback callback, log::Logger logger)
    : BackEnd(std::move(logger)), cfg(cfg), callback(std::move(callback)), sanitizeURL(SanitizeURL(cfg.RendererUrl)) {}

template <class Options>
void RemoteRenderer::AddPage(url::Values& query, const std::string& renderKey, const Options& options) const {
  query.Add("url", callback.GetURL(options.Path));
  query.Add("renderKey", renderKey);
  query.Add("domain", callback.Domain);
  query.Add("timezone", IsoTimeOffsetToPosixTz(options.Timezone));
  query.Add("encoding", options.Encoding);
  query.Add("timeout", std::to_string(options.Timeout / 1s));
}

Result<RenderResult> RemoteRenderer::Render(const Context& ctx, const std::string& renderKey,
                                            const Opts& options) const {
  std::string file = TRY(NewFilePath(cfg.ImagesDir, "png"));
  url::URL address = TRY(setting::ParseURL(cfg.RendererUrl));
  url::Values query = address.Query();
  AddPage(query, renderKey, options);
  query.Add("width", std::to_string(options.Width));
  query.Add("height", std::to_string(options.Height));
  query.Add("deviceScaleFactor", text::Format("%f", options.DeviceScaleFactor));
  address.RawQuery = query.Encode();

  const CancelScope limited = ctx.WithTimeout(RequestTimeout(options.Timeout, options.RequestTimeoutMultiplier));
  http::Response response = TRY(DoRequest(limited, std::move(address), options.Headers));
  TRY(ReadFileResponse(limited, response, file, options.Path));
  return RenderResult{.FilePath = std::move(file)};
}

Result<RenderCSVResult> RemoteRenderer::RenderCSV(const Context& ctx, const std::string& renderKey,
                                                  const CSVOpts& options) const {
  std::string file = TRY(NewFilePath(cfg.CSVsDir, "csv"));
  url::URL address = TRY(setting::ParseURL(cfg.RendererUrl + "/csv"));
  url::Values query;
  AddPage(query, renderKey, options);
  address.RawQuery = query.Encode();

  const CancelScope limited = ctx.WithTimeout(RequestTimeout(options.Timeout, options.RequestTimeoutMultiplier));
  http::Response response = TRY(DoRequest(limited, std::move(address), options.Headers));
  const http::MediaType disposition = TRY(http::ParseMediaType(response.Header.Get("Content-Disposition")));
  TRY(ReadFileResponse(limited, response, file, options.Path));
  return RenderCSVResult{.FilePath = std::move(file), .FileName = std::string(disposition.Param("filename"))};
}

Result<http::Response> RemoteRenderer::DoRequest(const Context& ctx, url::URL address,
                                                 const http::Header& headers) const {
  http::Request request{.Context = ctx, .URL = std::move(address)};
  request.Header = {{"X-Auth-Token", cfg.RendererAuthToken}, {"User-Agent", "Zephrin/" + cfg.BuildVersion}};
  request.Header.SetAll(headers);

  url::URL shown = request.URL;
  url::Values query = shown.Query();
  query.Del("renderKey");
  if (query.Has("url")) {
    query.Set("url", middleware::WithoutSecrets(query.Get("url")));
  }
  shown.RawQuery = query.Encode();
  Logger.Debug("calling remote rendering service", "url", shown.Redacted());

  const auto failed = [this](const Error& error) {
    Logger.Error("Failed to send request to remote rendering service", "error", error);
    return errors::Format("failed to send request to remote rendering service: %w", error);
  };
  return TRY_OR(client.Do(std::move(request)), failed(WithoutQuery(error)));
}

Result<> RemoteRenderer::Timeout() const {
  Logger.Info("Rendering timed out");
  return ErrTimeout;
}

Result<> RemoteRenderer::ReadFileResponse(const Context& ctx, http::Response& response, const std::string& path,
                                          std::string_view pagePath) const {
  const auto isLate = [&] { return ctx.Check().Is(ErrDeadlineExceeded); };
  if (isLate()) {
    return Timeout();
  }
  if (response.StatusCode != http::StatusOK) {
    Logger.Error("Remote rendering request failed", "error", response.Status, "url",
                 middleware::WithoutSecrets(callback.GetURL(pagePath)));
    return errors::Format("remote rendering request failed, status code: %d, status: %s", response.StatusCode,
                          response.Status);
  }

  os::File file = TRY(os::File::Create(path, 0666));
  if (const Result<uint64_t> copied = io::Copy(file, *response.Body); !copied) {
    if (isLate()) {
      return Timeout();
    }
    Logger.Error("Remote rendering request failed", "error", copied.Err());
    return errors::Format("remote rendering request failed: %w", copied.Err());
  }
  TRY_OR(file.Close(), errors::Format("failed to write to %q: %w", path, error));
  return {};
}

Result<std::string> RemoteRenderer::GetVersion(const Context& ctx) const {
  url::URL address = TRY(setting::ParseURL(cfg.RendererUrl + "/version"));
  const http::Response response = TRY(DoRequest(ctx, std::move(address), {}));
  if (response.StatusCode == http::StatusNotFound) {
    return std::string(FirstVersion);
  }
  if (response.StatusCode != http::StatusOK) {
    return errors::Format("remote rendering request to get version failed, status code: %d, status: %s",
                          response.StatusCode, response.Status);
  }
  const std::string document = TRY(io::ReadAll(*response.Body, MaxVersionSize));
  return TRY(json::Unmarshal<VersionInfo>(document)).Version;
}

Result<SanitizeSVGResponse> RemoteRenderer::SanitizeSVG(const Context& ctx, const SanitizeSVGRequest& request) const {
  const auto note = [&](std::string_view what, const Error& error) {
    Logger.Error(text::Concat("Sanitizer - HTTP: ", what), "error", error, "filename", request.Filename);
  };
  const CancelScope limited = ctx.WithTimeout(10s);
  MultipartBody body = TRY_OR(CreateMultipartRequestBody(request), (note("failed to create the request body", error),
                                                                    errors::Format("body creation fail: %s", error)));
  http::Request outgoing = TRY_OR(http::NewRequest(limited, "POST", sanitizeURL, std::move(body.Content)),
                                  (note("failed to create the HTTP request", error), error));
  outgoing.Header = {{"User-Agent", "Zephrin/" + cfg.BuildVersion}, {"Content-Type", body.ContentType}};

  Logger.Debug("Sanitizer - HTTP: calling", "filename", request.Filename, "contentLength", request.Content.size(),
               "url", outgoing.URL.Redacted());
  const http::Response response =
      TRY_OR(client.Do(std::move(outgoing)), (Logger.Error("Sanitizer - HTTP: failed to send request", "error", error),
                                              errors::Format("sanitizer - HTTP: failed to send request: %w", error)));
  Result<std::string> answer = io::ReadAll(*response.Body, MaxSVGSize);
  if (response.StatusCode != http::StatusOK) {
    if (answer) {
      Logger.Error("Sanitizer - HTTP: failed to sanitize", "statusCode", response.StatusCode, "resp", *answer);
    } else {
      Logger.Error("Sanitizer - HTTP: failed to sanitize", "statusCode", response.StatusCode, "error", answer.Err());
    }
    return errors::Format("sanitizer - HTTP: failed to sanitize %s", request.Filename);
  }
  std::string sanitized =
      TRY_OR(std::move(answer), (note("failed to read response body", error),
                                 errors::Format("sanitizer - HTTP: failed to read response body: %s", error)));
  return SanitizeSVGResponse{std::move(sanitized)};
}

}  // namespace lumeris::rendering
