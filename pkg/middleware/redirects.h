#pragma once

#include "pkg/web/handler.h"

namespace lumeris::setting {
struct Cfg;
}

// Middlewares that send the browser to another form of the address that it asked for. The settings must outlive them.
namespace lumeris::middleware {

/// Sends requests made under another host name than the configured domain to the application's URL. The image
/// renderer may use any.
web::Handler ValidateHostHeader(const setting::Cfg& cfg);

/// Turns "?panelId=4&fullscreen" into "?viewPanel=4", and with "&edit" into "?editPanel=4".
web::Handler RedirectFromLegacyPanelEditURL(const setting::Cfg& cfg);

/// Makes an organisation the user's current one; fails when the user is no member of it.
using SetUsingOrg = std::function<Result<>(const Context& ctx, int64_t userID, int64_t orgID)>;

/// Switches a signed-in user to the organisation that "?orgId=" names, and has the browser ask again. 404 when
/// that fails.
web::Handler OrgRedirect(const setting::Cfg& cfg, SetUsingOrg setUsingOrg);

}  // namespace lumeris::middleware
