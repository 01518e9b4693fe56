#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/tmpl/value.h"
#include "pkg/services/user/model.h"

namespace lumeris::models {

struct SendEmailAttachFile {
  std::string Name;
  std::string Content;
};

struct SendEmailCommand {
  std::vector<std::string> To;
  /// One mail to all recipients, in place of one to each.
  bool SingleEmail = false;
  /// The name of its files in public/emails, without the extension.
  std::string Template;
  /// Used as it is. When it is empty, the template declares one.
  std::string Subject;
  /// "AppUrl", "BuildVersion", "BuildStamp", "EmailCodeValidHours" and "Subject" are set for every template.
  tmpl::Map Data;
  /// Names the occasion in the log, should the delivery fail.
  std::string Info;
  std::vector<std::string> ReplyTo;
  /// Paths, read when the mail goes out. An HTML template shows one as "cid:" and its file's name.
  std::vector<std::string> EmbeddedFiles;
  std::vector<SendEmailAttachFile> AttachedFiles;
};

using SendEmailCommandSync = SendEmailCommand;

struct SendWebhookSync {
  std::string Url;
  /// Sent as basic credentials when there are both.
  std::string User;
  std::string Password;
  std::string Body;
  /// "POST", also when empty, or "PUT".
  std::string HttpMethod;
  /// Replace those that the other fields set.
  std::map<std::string, std::string> HttpHeader;
  /// "application/json" when empty.
  std::string ContentType;
  /// Optional. It can refuse any answer, but not accept one whose status is a failure.
  std::function<Result<>(std::string_view body, int statusCode)> Validation;
};

struct SendResetPasswordEmailCommand {
  user::User User;
};

struct ValidateResetPasswordCodeQuery {
  std::string Code;
};

}  // namespace lumeris::models
