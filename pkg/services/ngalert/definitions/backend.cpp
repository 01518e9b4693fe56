/*
 * Gives each backend its lower-case name; a value outside the enumeration yields an empty text,
 * not an error.
 */
#include "pkg/services/ngalert/definitions/backend.h"

namespace lumeris::ngalert::definitions {

std::string_view String(Backend backend) {
  switch (backend) {
    case Backend::Zephrin:
      return "zephrin";
    case Backend::Alertmanager:
      return "alertmanager";
    case Backend::Vindra:
      return "vindra";
  }
  return "";
}

}  // namespace lumeris::ngalert::definitions
