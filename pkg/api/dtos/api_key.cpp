#include "pkg/api/dtos/api_key.h"

namespace lumeris::dtos {

DESCRIBE(NewApiKeyResult, FIELD(ID, .json = "id"), FIELD(Name, .json = "name"), FIELD(Key, .json = "key"));

}  // namespace lumeris::dtos
