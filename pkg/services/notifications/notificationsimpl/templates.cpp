#include "pkg/services/notifications/notificationsimpl/templates.h"

#include "base/mail/address.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "pkg/models/errors.h"
#include "pkg/setting/cfg.h"

namespace lumeris::notifications {
namespace {

/// How a template declares its subject: {{Subject .Subject "Join {{.OrgName}}"}}.
Result<std::string> DeclareSubject(const tmpl::Value& holder, std::string_view subject) {
  tmpl::Map* entries = holder.EditableMap();
  if (entries == nullptr) {
    return errors::New("the first argument must be .Subject");
  }
  (*entries)["value"] = subject;
  return std::string();
}

tmpl::Set NewSet(tmpl::Output output) {
  return tmpl::Set({.Produces = output}, {{"Subject", &DeclareSubject}});
}

tmpl::Value DataOf(const setting::Cfg& cfg, tmpl::Map data) {
  data["AppUrl"] = cfg.AppURL;
  data["BuildVersion"] = cfg.BuildVersion;
  data["BuildStamp"] = cfg.BuildStamp;
  data["EmailCodeValidHours"] = cfg.EmailCodeValidMinutes / 60;
  data["Subject"] = tmpl::Map();
  return data;
}

/// The subject that rendering the bodies has left in the data.
Result<std::string> RenderSubject(std::string_view templateName, const tmpl::Value& data) {
  const std::optional<tmpl::Value> declared = data.Find("Subject")->Find("value");
  if (!declared) {
    return errors::Format("missing subject in template %s", templateName);
  }
  tmpl::Set subject;
  TRY(subject.Parse("subject", declared->Text()));
  return subject.Render("subject", data);
}

}  // namespace

MailTemplates::MailTemplates() : html(NewSet(tmpl::Output::Html)), plain(NewSet(tmpl::Output::Text)) {}

Result<MailTemplates> MailTemplates::Load(const setting::Cfg& cfg) {
  MailTemplates templates;
  for (const std::string& pattern : cfg.Smtp.TemplatesPatterns) {
    const std::vector<std::string> files = os::Glob(cfg.StaticRootPath, pattern);
    if (files.empty()) {
      return errors::Format("template: pattern matches no files: %q", path::Join(cfg.StaticRootPath, pattern));
    }
    for (const std::string& file : files) {
      tmpl::Set& set = file.ends_with(".html") ? templates.html : templates.plain;
      TRY(set.Parse(path::Base(file), TRY(os::ReadFile(file))));
    }
  }
  return templates;
}

Result<Message> MailTemplates::BuildEmailMessage(const setting::Cfg& cfg,
                                                 const models::SendEmailCommand& command) const {
  if (!cfg.Smtp.Enabled) {
    return models::ErrSmtpNotConfigured;
  }
  Message message{.To = command.To,
                  .SingleEmail = command.SingleEmail,
                  .From = mail::Mailbox{cfg.Smtp.FromName, cfg.Smtp.FromAddress}.String(),
                  .Subject = command.Subject,
                  .Info = command.Info,
                  .ReplyTo = command.ReplyTo,
                  .EmbeddedFiles = command.EmbeddedFiles,
                  .AttachedFiles = command.AttachedFiles};
  const tmpl::Value data = DataOf(cfg, command.Data);
  for (const std::string& contentType : cfg.Smtp.ContentTypes) {
    message.Body[contentType] = TRY(RenderBody(command.Template, contentType, data));
  }
  if (message.Subject.empty()) {
    message.Subject = TRY(RenderSubject(command.Template, data));
  }
  return message;
}

Result<std::string> MailTemplates::RenderBody(const std::string& name, std::string_view contentType,
                                              const tmpl::Value& data) const {
  if (contentType == "text/html") {
    return html.Render(name + ".html", data);
  }
  if (contentType == "text/plain") {
    return plain.Render(name + ".txt", data);
  }
  return errors::Format("unrecognized content type %q", contentType);
}

}  // namespace lumeris::notifications
