#pragma once

#include "pkg/services/rendering/rendering.h"

namespace lumeris::rendering::testkit {

/// Throws at every call. A test derives from it for those that it expects.
class UnusedService : public Service {
 public:
  using Service::Render;

  Result<RenderResult> Render(const Context&, const Opts&) override { Fail(); }
  Result<RenderResult> Render(const Context&, const Opts&, Session&) override { Fail(); }
  Result<RenderCSVResult> RenderCSV(const Context&, const CSVOpts&, Session*) override { Fail(); }
  Result<RenderResult> RenderErrorImage(std::string_view, const Error&) override { Fail(); }
  Result<std::unique_ptr<Session>> CreateRenderingSession(const Context&, const AuthOpts&,
                                                          const SessionOpts&) override {
    Fail();
  }
  std::optional<RenderUser> GetRenderUser(const Context&, std::string_view) override { Fail(); }
  bool IsAvailable(const Context&) const override { Fail(); }
  std::string Version() const override { Fail(); }
  Result<CapabilitySupportRequestResult> HasCapability(const Context&, const CapabilityName&) const override { Fail(); }
  Result<SanitizeSVGResponse> SanitizeSVG(const Context&, const SanitizeSVGRequest&) override { Fail(); }

 private:
  [[noreturn]] static void Fail() { errors::Fail("the test expects no such call of the rendering service"); }
};

}  // namespace lumeris::rendering::testkit
