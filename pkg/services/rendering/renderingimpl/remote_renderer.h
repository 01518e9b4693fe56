/*
 * Declares the back end that sends renders, CSV exports and SVG sanitizing to a server over HTTP,
 * through one client that its const methods share.
 */
#pragma once

#include "base/http/client.h"
#include "base/http/transport.h"
#include "pkg/services/rendering/renderingimpl/back_end.h"

namespace lumeris::rendering {

/// A rendering server, asked over HTTP. docs/images.md describes the protocol.
class RemoteRenderer final : public BackEnd {
 public:
  RemoteRenderer(const setting::Cfg& cfg, Callback callback, log::Logger logger);

  Result<RenderResult> Render(const Context& ctx, const std::string& renderKey, const Opts& options) const override;
  Result<RenderCSVResult> RenderCSV(const Context& ctx, const std::string& renderKey,
                                    const CSVOpts& options) const override;
  Result<SanitizeSVGResponse> SanitizeSVG(const Context& ctx, const SanitizeSVGRequest& request) const override;

  // Not part of `BackEnd`, so the service keeps a `RemoteRenderer` reference beside its `BackEnd`
  // pointer to ask for it.
  Result<std::string> GetVersion(const Context& ctx) const;

 private:
  template <class Options>
  void AddPage(url::Values& query, const std::string& renderKey, const Options& options) const;
  Result<http::Response> DoRequest(const Context& ctx, url::URL address, const http::Header& headers) const;
  Result<> ReadFileResponse(const Context& ctx, http::Response& response, const std::string& path,
                            std::string_view pagePath) const;
  Result<> Timeout() const;

  // A reference, so the settings must outlive the renderer.
  const setting::Cfg& cfg;
  const Callback callback;
  const std::string sanitizeURL;
  // Bounds the TLS handshake alone; the version requests get their overall limit from `ctx`.
  const http::Client client{.Transport = http::NewTransport({.TLSHandshakeTimeout = 5s})};
};

}  // namespace lumeris::rendering
