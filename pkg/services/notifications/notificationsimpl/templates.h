#pragma once

#include <string>
#include <string_view>

#include "base/tmpl/template.h"
#include "pkg/services/notifications/notificationsimpl/mailer.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::notifications {

/// The mail templates, each named like its file. Those that end with ".html" escape their values and call only each
/// other; the others, and all subjects, escape nothing. Usable from many tasks at once.
class MailTemplates {
 public:
  /// Reads the files that [emails] templates_pattern names. A pattern that matches none is a failure.
  static Result<MailTemplates> Load(const setting::Cfg& cfg);

  Result<Message> BuildEmailMessage(const setting::Cfg& cfg, const models::SendEmailCommand& command) const;

 private:
  MailTemplates();

  Result<std::string> RenderBody(const std::string& name, std::string_view contentType, const tmpl::Value& data) const;

  tmpl::Set html;
  tmpl::Set plain;
};

}  // namespace lumeris::notifications
