#include "corvane/version.h"

#include "base/json/writer.h"
#include "base/text/format.h"

namespace lumeris::corvane {

DESCRIBE_OPAQUE(SyntacticVersion);

std::string SyntacticVersion::String() const {
  return text::Format("%d.%d", Sequence, Schema);
}

Result<> SyntacticVersion::WriteJSON(json::Writer& writer) const {
  writer.BeginArray().Uint(Sequence).Uint(Schema).EndArray();
  return {};
}

}  // namespace lumeris::corvane
