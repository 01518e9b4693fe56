/*
 * Maps a data key to its row, where the id is the column "name".
 */
#include "pkg/services/secrets/store.h"

namespace lumeris::secrets {

DESCRIBE(DataKey, FIELD(Active), FIELD(Id, .orm = "name"), FIELD(Label), FIELD(Scope), FIELD(Provider),
         FIELD(EncryptedData), FIELD(Created), FIELD(Updated));

}  // namespace lumeris::secrets
