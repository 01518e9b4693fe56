#include "pkg/middleware/redirects.h"

#include "base/http/reply.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "pkg/models/req_context.h"
#include "pkg/services/contexthandler/from_context.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/address.h"

namespace lumeris::middleware {
namespace {

/// The public address of the requested page, with another query.
std::string PageWithQuery(const setting::Cfg& cfg, const http::Request& request, std::string_view query) {
  return text::Concat(cfg.AppURL, text::TrimPrefix(request.URL.EscapedPath(), "/"), "?", query);
}

bool IsDomain(std::string_view hostAndPort, std::string_view domain) {
  const auto address = util::SplitHostPortDefault(hostAndPort, "", "0");
  return address && text::EqualFold(address->Host, text::Trim(domain, "[]"));
}

/// The front end tells the flag "kiosk" from "kiosk=".
std::string EncodeKeepingBareKiosk(url::Values query) {
  if (!query.Has("kiosk") || !query.Get("kiosk").empty()) {
    return query.Encode();
  }
  query.Del("kiosk");
  return query.Encode() + "&kiosk";
}

}  // namespace

web::Handler ValidateHostHeader(const setting::Cfg& cfg) {
  return [&cfg](models::ReqContext& context) {
    const http::Request& request = context.Req();
    if (context.IsRenderCall || IsDomain(request.Host, cfg.Domain)) {
      return;
    }
    // A target that is no path ("http://other/", "*") would run on into the host's name.
    const std::string target = request.RequestURI.starts_with('/') ? request.RequestURI : request.URL.RequestURI();
    context.Redirect(text::Concat(text::TrimSuffix(cfg.AppURL, "/"), "/", text::TrimPrefix(target, "/")),
                     http::StatusMovedPermanently);
  };
}

web::Handler RedirectFromLegacyPanelEditURL(const setting::Cfg& cfg) {
  return [&cfg](web::Context& context) {
    const url::Values legacy = context.Req().URL.Query();
    if (!legacy.Has("panelId") || !legacy.Has("fullscreen")) {
      return;
    }
    const char* const mode = legacy.Has("edit") ? "editPanel" : "viewPanel";
    url::Values query = legacy;
    for (const char* name : {"panelId", "fullscreen", "edit", mode}) {
      query.Del(name);
    }
    for (const std::string& panel : legacy.GetAll("panelId")) {
      query.Add(mode, panel);
    }
    context.Redirect(PageWithQuery(cfg, context.Req(), query.Encode()), http::StatusMovedPermanently);
  };
}

web::Handler OrgRedirect(const setting::Cfg& cfg, SetUsingOrg setUsingOrg) {
  return [&cfg, setUsingOrg = std::move(setUsingOrg)](http::ResponseWriter& writer, http::Request& request) {
    const models::ReqContext* context = contexthandler::FromContext(request.Context);
    if (context == nullptr || !context->IsSignedIn) {
      return;
    }
    const url::Values query = request.URL.Query();
    const int64_t orgID = query.Has("orgId") ? text::ParseInt(query.Get("orgId")).Or(0) : 0;
    if (orgID == 0 || orgID == context->OrgID) {
      return;
    }

    if (setUsingOrg(request.Context, context->UserID, orgID)) {
      context->Redirect(PageWithQuery(cfg, request, EncodeKeepingBareKiosk(query)));
    } else if (context->IsApiRequest()) {
      context->JsonApiErr(http::StatusNotFound, "Not found");
    } else {
      http::ReplyError(writer, "Not found", http::StatusNotFound);
    }
  };
}

}  // namespace lumeris::middleware
