#pragma once

#include <memory>
#include <string_view>

#include "base/cue/cue.h"
#include "corvane/library.h"
#include "corvane/lineage.h"

namespace lumeris::corvane::testkit {

/// Binds lineages that stand in a test.
class Lineages {
 public:
  /// The whole package, which may use `corvane`.
  Result<cue::Value> Build(std::string_view source) const;
  /// Binds a lineage that embeds #Lineage and has these fields.
  Result<std::unique_ptr<const Lineage>> Bind(std::string_view fields, const BindOptions& options = {}) const;

  /// A document named ship.json.
  cue::Value Data(std::string_view json) const { return MUST(context.ReadJSON("ship.json", json)); }

 private:
  cue::Context context;

 public:
  const corvane::Library Library{context};
};

}  // namespace lumeris::corvane::testkit
