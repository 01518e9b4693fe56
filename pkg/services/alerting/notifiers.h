#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/records/records.h"

/// How a kind of notifier describes itself to the page on which people set one up.
namespace lumeris::alerting {

struct SelectOption {
  std::string Value;
  std::string Label;
};
RECORD(SelectOption);

/// The value of another field with which a field is shown.
struct ShowWhen {
  std::string Field;
  std::string Is;
};
RECORD(ShowWhen);

struct NotifierOption {
  std::string Element;    ///< "input", "select", "checkbox" or "textarea".
  std::string InputType;  ///< "text" or "password", for an input.
  std::string Label;
  std::string Description;
  std::string Placeholder;
  std::string PropertyName;  ///< The key of the setting.
  std::optional<std::vector<SelectOption>> SelectOptions;
  alerting::ShowWhen ShowWhen;
  bool Required = false;
  std::string ValidationRule;  ///< A regular expression.
  bool Secure = false;         ///< Belongs to the secure settings.
  std::string DependsOn;       ///< The field in whose place this one may be filled in.
};
RECORD(NotifierOption);

struct NotifierPlugin {
  std::string Type;
  std::string Name;
  std::string Heading;
  std::string Description;
  std::string Info;
  std::vector<NotifierOption> Options;
};
RECORD(NotifierPlugin);

/// The kinds of notifiers that there are. Unified alerting has others than legacy alerting.
class Notifiers {
 public:
  virtual ~Notifiers() = default;

  virtual std::vector<NotifierPlugin> GetNotifiers() const = 0;
};

}  // namespace lumeris::alerting
