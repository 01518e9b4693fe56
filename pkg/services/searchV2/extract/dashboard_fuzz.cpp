#include <cstdint>

#include "base/json/json.h"
#include "pkg/services/searchV2/extract/dashboard.h"

// Whatever a stored document holds, its summary can be written, and no reference of its panels is left unresolved.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  static const dslookup::DatasourceLookup lookup({{.UID = "a", .Type = "x", .Name = "b", .IsDefault = true}});
  const extract::DashboardInfo info = extract::ReadDashboard({reinterpret_cast<const char*>(data), size}, lookup).Info;
  MUST(json::Parse(MUST(json::Marshal(info))));
  for (const extract::PanelInfo& panel : info.Panels) {
    for (const dslookup::DataSourceRef& reference : panel.Datasource) {
      if (reference.UID != "a" && reference.UID != "zephrin") {
        errors::Fail("unresolved: %s", reference.UID);
      }
    }
  }
  return 0;
}
