#pragma once

#include <string>
#include <vector>

#include "pellow/arguments.h"

namespace lumeris::pellow {

/// A table as one argument, for a table type that exists on the server: `{TVP("dbo.Pairs", pairs)}`. The members of the
/// record are its columns, in their order; an optional one can be null. The tag `tvp` or, without it, `json` leaves a
/// member out by "-".
class TVP final : public Argument {
 public:
  /// `rows` must outlive the call. `typeName` may have a schema, and brackets.
  template <class Record>
  TVP(std::string typeName, const std::vector<Record>& rows)
      : typeName(std::move(typeName)), rows(records::ConstRef::To(rows)) {}

  std::string String() const override { return typeName; }
  Result<Param> MakeParam(uint32_t tdsVersion) const override;

 private:
  const std::string typeName;
  const records::ConstRef rows;
};

}  // namespace lumeris::pellow
