#include "pkg/services/tag/model.h"

namespace lumeris::tag {

DESCRIBE(Tag, FIELD(Id), FIELD(Key), FIELD(Value));

}  // namespace lumeris::tag
