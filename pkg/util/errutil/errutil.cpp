/*
 * Keeps what is logged about a failure apart from what a client is told. A `Base` makes an
 * occurrence by filling an `Error` with its own fields and the formatted message, and wraps it as
 * the payload of a general error. Matching works from either side by looking at the target's
 * payload, and `Public` picks out the fields that may leave the server.
 */
#include "pkg/util/errutil/errutil.h"

namespace lumeris::errutil {

DESCRIBE(PublicError, FIELD(StatusCode, .json = "statusCode"), FIELD(MessageID, .json = "messageId"),
         FIELD(Message, .json = "message,omitempty"), FIELD(Extra, .json = "extra,omitempty"));

DESCRIBE_OPAQUE(Error);

std::string Error::Text() const {
  return text::Format("[%s] %s", MessageID, LogMessage);
}

bool Error::Is(const lumeris::Error& target) const {
  // Between two occurrences the log message counts as well; against a kind, reason and ID are
  // enough.
  if (const auto* other = target.Payload<Error>()) {
    return Reason == other->Reason && MessageID == other->MessageID && LogMessage == other->LogMessage;
  }
  const auto* kind = target.Payload<Base>();
  return kind != nullptr && kind->Is(Reason, MessageID);
}

PublicError Error::Public() const {
  // Affects the text alone: an unknown status is shown to clients as an internal error.
  const CoreStatus shown = Reason == StatusUnknown ? StatusInternal : Reason;
  return {.StatusCode = Reason.HTTPStatus(),
          .MessageID = MessageID,
          .Message = PublicMessage.empty() ? std::string(shown.String()) : PublicMessage,
          .Extra = PublicPayload};
}

Result<> Error::WriteJSON(json::Writer& /*writer*/) const {
  return errors::New("errutil.Error cannot be directly marshaled into JSON");
}

bool Base::Is(const lumeris::Error& target) const {
  if (const auto* occurrence = target.Payload<Error>()) {
    return Is(occurrence->Reason, occurrence->MessageID);
  }
  const auto* other = target.Payload<Base>();
  return other != nullptr && Is(other->reason, other->messageID);
}

Base::operator lumeris::Error() const {
  return errors::Of(*this);
}

std::string Base::Text() const {
  // The text of an occurrence without a message, so "[thing.not-found] " with the space at its
  // end.
  return WithLogMessage("").Text();
}

// Copies the texts, so the occurrence doesn't depend on the views held by the kind.
Error Base::WithLogMessage(std::string_view message) const {
  return {.Reason = reason,
          .MessageID = std::string(messageID),
          .LogMessage = std::string(message),
          .PublicMessage = std::string(publicMessage),
          .LogLevel = logLevel};
}

lumeris::Error Base::Occurrence(const lumeris::Error& formatted) const {
  Error occurrence = WithLogMessage(formatted.Text());
  if (const auto causes = formatted.Causes(); !causes.empty()) {
    // Several causes stay together in the error that holds them all.
    occurrence.Underlying = causes.size() == 1 ? causes.front() : formatted;
  }
  return errors::Of(std::move(occurrence));
}

}  // namespace lumeris::errutil
