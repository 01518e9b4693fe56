/*
 * Gives the JSON keys of API keys in lists and of the answer to creating one, leaving out an empty
 * expiration or accessControl.
 */
#include "pkg/api/dtos/api_key.h"

namespace lumeris::dtos {

DESCRIBE(ApiKeyDTO, FIELD(Id, .json = "id"), FIELD(Name, .json = "name"), FIELD(Role, .json = "role"),
         FIELD(Expiration, .json = "expiration,omitempty"), FIELD(AccessControl, .json = "accessControl,omitempty"));

DESCRIBE(NewApiKeyResult, FIELD(ID, .json = "id"), FIELD(Name, .json = "name"), FIELD(Key, .json = "key"));

}  // namespace lumeris::dtos
