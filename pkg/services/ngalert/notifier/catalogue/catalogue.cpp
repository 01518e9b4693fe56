/*
 * Takes the descriptions out of the channel kinds, in their order. They are moved, so `Kinds` must
 * give each call its own list.
 */
#include "pkg/services/ngalert/notifier/catalogue/catalogue.h"

#include "pkg/services/ngalert/notifier/channels/kinds.h"

namespace lumeris::ngalert::catalogue {

std::vector<alerting::NotifierPlugin> GetAvailableNotifiers() {
  std::vector<alerting::NotifierPlugin> plugins;
  for (channels::Kind& kind : channels::Kinds()) {
    plugins.push_back(std::move(kind.Plugin));
  }
  return plugins;
}

}  // namespace lumeris::ngalert::catalogue
