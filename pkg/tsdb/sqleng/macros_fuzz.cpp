#include <cstdint>

#include "base/json/json.h"
#include "pkg/tsdb/sqleng/macros.h"

namespace {

std::string Literal(const lumeris::Time& time) {
  return time.String();
}

}  // namespace

// The input is an SQL text, whose macros all group by time unless they are common to the dialects.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const backend::TimeRange range{Time::FromUnix(-1), Time::FromUnix(1'600'000'000)};
  sqleng::QueryJson query;
  sqleng::ReplaceMacros({reinterpret_cast<const char*>(data), size},
                        [&](const sqleng::MacroCall& call) -> Result<std::string> {
                          if (std::optional<std::string> common = sqleng::ExpandCommonMacro(call, range, Literal)) {
                            return std::move(*common);
                          }
                          return std::string(TRY(sqleng::ReadTimeGroup(call, "'\"", "arguments", query)).Column);
                        })
      .Ignore();
  MUST(json::Marshal(query));  // Only finite numbers can be written.
  return 0;
}
