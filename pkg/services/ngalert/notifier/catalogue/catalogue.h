#pragma once

#include <vector>

#include "pkg/services/alerting/notifiers.h"

/// How the kinds of contact points describe themselves to the page on which people set them up. The server itself only
/// asks which of their settings are secure.
namespace lumeris::ngalert::catalogue {

std::vector<alerting::NotifierPlugin> GetAvailableNotifiers();

class Catalogue final : public alerting::Notifiers {
 public:
  std::vector<alerting::NotifierPlugin> GetNotifiers() const override { return GetAvailableNotifiers(); }
};

}  // namespace lumeris::ngalert::catalogue
