/*
 * Judges a silence's matcher by what its type makes of the pattern: the two equality types need
 * valid UTF-8, the two others a regular expression that compiles.
 */
#include "pkg/services/ngalert/notifier/notifierimpl/silence_matchers.h"

#include "alertmanager/silence/silencepb/silence.h"
#include "base/regex/regex.h"
#include "base/text/utf8.h"

namespace lumeris::ngalert::notifier {

Result<> ValidateSilenceMatcher(const alertmanager::silencepb::Matcher& matcher) {
  using enum alertmanager::silencepb::MatcherType;
  switch (matcher.Type) {
    case EQUAL:
    case NOT_EQUAL:
      return text::IsValidUtf8(matcher.Pattern) ? Result<>()
                                                : errors::Format("invalid label value %q", matcher.Pattern);
    case REGEXP:
    case NOT_REGEXP:
      // Compiling serves only as the test here: the compiled expression is dropped and just a
      // failure is passed on.
      TRY_OR(regex::Regex::Compile(matcher.Pattern),
             errors::Format("invalid regular expression %q: %s", matcher.Pattern, error));
      return {};
  }
  // Reached only by a type outside the four above, as each case returns.
  return errors::Format("unknown matcher type %q", String(matcher.Type));
}

}  // namespace lumeris::ngalert::notifier
