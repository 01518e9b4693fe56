#include "pkg/setting/testkit/cfg.h"

#include "base/os/file.h"
#include "pkg/setting/expanders.h"
#include "pkg/setting/load.h"

namespace lumeris::testkit {

Result<setting::Cfg> TryLoadCfg(std::string_view overrides) {
  const std::string home = TRY(os::WorkingDirectory());
  const ini::Document document = TRY(ini::Document::Load("conf/defaults.ini"));
  const ini::Document changes = TRY(ini::Document::Parse(overrides));
  for (const ini::Section& section : changes.Sections()) {
    for (const ini::Key& key : section.Keys()) {
      document.Section(section.Name()).Key(key.Name()).SetValue(key.Value());
    }
  }
  TRY(setting::ExpandConfig(document));
  return setting::NewCfgFromDocument(home, document);
}

setting::Cfg LoadCfg(std::string_view overrides) {
  return MUST(TryLoadCfg(overrides));
}

ScopedProcessSettings::ScopedProcessSettings(const setting::Cfg& cfg) {
  setting::PublishToProcess(cfg);
}

}  // namespace lumeris::testkit
