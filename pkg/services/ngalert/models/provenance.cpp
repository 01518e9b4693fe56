/*
 * Has the records library handle a provenance as a plain string.
 */
#include "pkg/services/ngalert/models/provenance.h"

namespace lumeris::ngalert::models {

DESCRIBE_AS(Provenance, std::string);

}  // namespace lumeris::ngalert::models
