#pragma once

#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "pkg/models/notifications.h"

namespace lumeris::notifications {

using AttachedFile = models::SendEmailAttachFile;

/// A rendered mail; see `models::SendEmailCommand`.
struct Message {
  std::vector<std::string> To;
  bool SingleEmail = false;
  std::string From;
  std::string Subject;
  std::map<std::string, std::string> Body;  ///< By content type.
  std::string Info;
  std::vector<std::string> ReplyTo;
  std::vector<std::string> EmbeddedFiles;
  std::vector<AttachedFile> AttachedFiles;
};

struct Delivery {
  size_t Sent = 0;                 ///< The mails that somebody gets.
  std::optional<Error> Failure{};  ///< Names all who get none, with the reasons. May be `PartlySent`.
};

/// Called from many tasks at once.
class Mailer {
 public:
  virtual ~Mailer() = default;

  /// Sends each message as one mail to all of its recipients whom the server takes, and goes on after one that fails.
  virtual Delivery Send(const Context& ctx, std::span<const Message> messages) = 0;
};

}  // namespace lumeris::notifications
