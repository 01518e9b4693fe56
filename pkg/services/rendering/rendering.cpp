#include "pkg/services/rendering/rendering.h"

namespace lumeris::rendering {

DESCRIBE(RenderUser, FIELD(OrgID), FIELD(UserID), FIELD(OrgRole));

}  // namespace lumeris::rendering
