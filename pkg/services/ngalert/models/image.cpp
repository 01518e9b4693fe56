/*
 * Maps an image's fields to its table's columns, with an autoincrementing `id` as key.
 */
#include "pkg/services/ngalert/models/image.h"

namespace lumeris::ngalert::models {

DESCRIBE(Image, FIELD(ID, .orm = "pk autoincr 'id'"), FIELD(Token), FIELD(Path), FIELD(URL, .orm = "'url'"),
         FIELD(CreatedAt), FIELD(ExpiresAt));

}  // namespace lumeris::ngalert::models
