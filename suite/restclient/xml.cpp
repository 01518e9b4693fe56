/*
 * Pairs the XML encoder and decoder as one body format.
 */
#include "base/xml/records.h"
#include "suite/restclient/configuration.h"

namespace lumeris::restclient {

const BodyFormat XML{.Encode = xml::Marshal, .Decode = xml::Unmarshal};

}  // namespace lumeris::restclient
