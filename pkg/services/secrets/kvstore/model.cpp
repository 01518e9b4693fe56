/*
 * Describes the fields of Key and Item to generic code, with Undecryptable kept out of the ORM's
 * columns.
 */
#include "pkg/services/secrets/kvstore/kvstore.h"

namespace lumeris::secrets::kvstore {

DESCRIBE(Key, FIELD(OrgId), FIELD(Namespace), FIELD(Type));

DESCRIBE(Item, FIELD(Id), FIELD(OrgId), FIELD(Namespace), FIELD(Type), FIELD(Value), FIELD(Created), FIELD(Updated),
         FIELD(Undecryptable, .orm = "-"));

}  // namespace lumeris::secrets::kvstore
