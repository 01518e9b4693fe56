#include "pkg/api/dtos/user_token.h"

namespace lumeris::dtos {

DESCRIBE(UserToken, FIELD(Id, .json = "id"), FIELD(IsActive, .json = "isActive"), FIELD(ClientIp, .json = "clientIp"),
         FIELD(Device, .json = "device"), FIELD(OperatingSystem, .json = "os"),
         FIELD(OperatingSystemVersion, .json = "osVersion"), FIELD(Browser, .json = "browser"),
         FIELD(BrowserVersion, .json = "browserVersion"), FIELD(CreatedAt, .json = "createdAt"),
         FIELD(SeenAt, .json = "seenAt"));

DESCRIBE(RevokeAuthTokenCmd, FIELD(AuthTokenId, .json = "authTokenId"));

}  // namespace lumeris::dtos
