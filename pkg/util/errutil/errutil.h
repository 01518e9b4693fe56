#pragma once

#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/json/value.h"
#include "base/records/records.h"
#include "pkg/util/errutil/status.h"

/// Kinds of failure that know what an API client may be told about them, apart from what is logged.
///
///   inline constexpr auto ErrNotFound = errutil::NewBase(errutil::StatusNotFound, "playlist.not-found");
///
///   return ErrNotFound.Errorf("no playlist %q in organisation %d", uid, orgID);
///
///   if (result.Is(ErrNotFound)) { ... }
///   if (const auto* failure = error.As<errutil::Error>()) { Answer(failure->Public()); }
///
/// Everything here is immutable once made, and safe to share between threads.
namespace lumeris::errutil {

using Details = std::map<std::string, json::Value>;

/// What a client sees of a failure.
struct PublicError {
  int StatusCode = 0;
  std::string MessageID;
  std::string Message;
  Details Extra;
};
RECORD(PublicError);

/// One occurrence of a kind: the payload of the errors that `Errorf` and `Build` make.
struct Error {
  CoreStatus Reason;
  std::string MessageID;
  /// Private: for the log only.
  std::string LogMessage;
  std::optional<lumeris::Error> Underlying;
  std::string PublicMessage;
  Details PublicPayload;
  errutil::LogLevel LogLevel = errutil::LogLevel::Unset;

  /// "[message id] log message".
  std::string Text() const;
  std::optional<lumeris::Error> Cause() const { return Underlying; }

  /// Whether `target` is this error's kind, or an occurrence of it with the same log message.
  bool Is(const lumeris::Error& target) const;

  /// Without a public message, the client gets the text of the status.
  PublicError Public() const;

  /// Always fails, so that the private message reaches no client by accident.
  Result<> WriteJSON(json::Writer& writer) const;
};
RECORD(Error);

class Template;

struct PublicMessage {
  std::string_view Text;
};

struct PublicPattern {
  std::string_view Text;
};

/// The option of `NewBase`: what clients are told in place of the status text.
constexpr PublicMessage WithPublicMessage(std::string_view message) {
  return {message};
}

/// The option of `Base::Template`: the template of what clients are told. It sees only `.Public`.
constexpr PublicPattern WithPublic(std::string_view pattern) {
  return {pattern};
}

/// A kind of failure. Its texts must be literals.
class Base {
 public:
  constexpr Base(CoreStatus reason, std::string_view messageID, PublicMessage publicMessage)
      : reason(reason), messageID(messageID), publicMessage(publicMessage.Text), logLevel(reason.LogLevel()) {}

  /// An occurrence with a formatted log message. The argument of "%w" stays attached as its cause.
  template <class... Args>
  lumeris::Error Errorf(text::FormatFor<Args...> format, const Args&... args) const {
    return Occurrence(errors::Format(format, args...));
  }

  /// Whether `target` itself, not one of its causes, is this kind or an occurrence of it.
  bool Is(const lumeris::Error& target) const;

  /// The kind as an error, to look for in others: `error.Is(kind)`.
  operator lumeris::Error() const;
  std::string Text() const;

  /// This kind with messages that are rendered from data. `MustTemplate` throws where `Template` fails.
  Result<errutil::Template> Template(std::string_view pattern, std::optional<PublicPattern> option = {}) const;
  errutil::Template MustTemplate(std::string_view pattern, std::optional<PublicPattern> option = {}) const;

 private:
  friend struct Error;
  friend class errutil::Template;

  bool Is(CoreStatus otherReason, std::string_view otherID) const {
    return reason == otherReason && messageID == otherID;
  }
  Error WithLogMessage(std::string_view message) const;
  lumeris::Error Occurrence(const lumeris::Error& formatted) const;

  CoreStatus reason;
  std::string_view messageID;
  std::string_view publicMessage;
  LogLevel logLevel;
};

/// `messageID` is "area.name", and stable: clients act on it.
constexpr Base NewBase(CoreStatus reason, std::string_view messageID, PublicMessage option = {}) {
  return {reason, messageID, option};
}

/// What the templates of a kind are rendered with: {{ .Private.user }}, {{ .Public.RefId }}, {{ .Error }}.
struct TemplateData {
  Details Private;
  /// Also goes to the client as it is.
  Details Public;
  std::optional<lumeris::Error> Error;
};

/// A kind whose log message, and perhaps public message, are rendered from data. Cheap to copy.
class Template {
 public:
  /// An occurrence with `data.Error` as its cause; or a plain error that says why it could not be rendered.
  lumeris::Error Build(TemplateData data) const;

  /// What its occurrences are recognised by: `error.Is(kind.Base)`.
  errutil::Base Base;

 private:
  friend class errutil::Base;
  struct Parsed;

  Template(const errutil::Base& base, std::shared_ptr<const Parsed> parsed) : Base(base), parsed(std::move(parsed)) {}

  std::shared_ptr<const Parsed> parsed;
};

}  // namespace lumeris::errutil
