#pragma once

#include <string>
#include <string_view>

#include "base/records/records.h"

namespace lumeris::brelko {

/// Writes and reads the fields that are stored as JSON. Called from any thread.
class JSONInterface {
 public:
  virtual ~JSONInterface() = default;
  virtual Result<std::string> Marshal(records::ConstRef value) const = 0;
  virtual Result<> Unmarshal(std::string_view json, records::Ref destination) const = 0;
};

/// The codec of base/json.
class StdJSON final : public JSONInterface {
 public:
  Result<std::string> Marshal(records::ConstRef value) const override;
  Result<> Unmarshal(std::string_view json, records::Ref destination) const override;
};

/// The codec of all engines: a `StdJSON`, unless the program sets another before it opens an engine.
extern const JSONInterface* DefaultJSONCodec;

}  // namespace lumeris::brelko
