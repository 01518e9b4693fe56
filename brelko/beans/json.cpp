/*
 * Passes the JSON codec interface on to the free functions of base/json, with one constant object
 * as the default for all engines.
 */
#include "brelko/beans/json.h"

#include "base/json/json.h"

namespace lumeris::brelko {
namespace {

const StdJSON Standard;

}  // namespace

const JSONInterface* DefaultJSONCodec = &Standard;

Result<std::string> StdJSON::Marshal(records::ConstRef value) const {
  return json::Marshal(value);
}

Result<> StdJSON::Unmarshal(std::string_view json, records::Ref destination) const {
  return json::Unmarshal(json, destination);
}

}  // namespace lumeris::brelko
