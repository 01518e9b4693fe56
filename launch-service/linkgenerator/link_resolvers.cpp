/*
 * Builds links to the analytics and details pages from signatures. The resolvers for caches,
 * parity groups, pools and ports cut numbers or port names out of the given name and pass them
 * through BuildStorageLink to BuildLaunchUrlBySignatures. The processor resolver asks the server
 * for the signature instead. In the cache, port and processor resolvers, a name that can't be
 * parsed goes through ReplaceError, which may put a clearer message in place of the first one.
 */
#include "launch-service/linkgenerator/link_resolvers.h"

#include <algorithm>

#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/time/time.h"
#include "base/url/strict_escape.h"
#include "launch-service/ujrw/coded_error.h"
#include "launch-service/ujrw/ostrel_query.h"

namespace lumeris::linkgenerator {
namespace {

using linelog::Level;
using ujrw::UjrwLaunchInfo;

/// What dashboards send for a point on a chart that belongs to no resource.
constexpr std::string_view CtDelta = "C/T Delta";
constexpr std::string_view CtDeltaMessage =
    R"(You might click "E2E" on the chart of C/T Delta. Launching E2E from C/T Delta is not supported. )"
    "Please launch the chart of a storage resource (e.g. CLPR).";

std::string BuildLaunchUrlBySignatures(const std::string& serverUrl, std::string_view nodeType,
                                       const std::vector<std::string>& nodeIDs) {
  // Format reads a percent sign as the start of a directive, so "%%5B" is what yields "%5B", an
  // escaped bracket. The node type goes in as it is and must need no escaping.
  std::string url = text::Format("%s/main.htm?module=analytics&param%%5BbasePointNodeType%%5D=%s", serverUrl, nodeType);
  for (const std::string& id : nodeIDs) {
    // The parameter is repeated for each ID. Signatures contain "#", which would start the URL's
    // fragment if it weren't escaped: "raidPool#S 1-12" becomes "raidPool%23S%201-12".
    url.append("&param%5BbasePointNodeID%5D%5B%5D=").append(url::StrictEscape(id));
  }
  return url;
}

/// For parts whose signatures are made of the system's serial number and their own numbers.
std::string BuildStorageLink(const UjrwLaunchInfo& storage, std::string_view nodeType, std::string_view signatureType,
                             const std::vector<std::string>& numbers) {
  std::vector<std::string> signatures;
  for (const std::string& number : numbers) {
    // Type "raidPG", serial number "S 1" and number "01-02" give "raidPG#S 1-01-02".
    signatures.push_back(text::Format("%s#%s-%s", signatureType, storage.Object, number));
  }
  return BuildLaunchUrlBySignatures(storage.Ujrw.Url(), nodeType, signatures);
}

Error InvalidName(std::string message) {
  return ujrw::Failure(http::StatusBadRequest, std::move(message));
}

/// A better error where the name shows what the user did.
Error ReplaceError(const linelog::LineWriter& log, const Error& error, std::string_view name) {
  // Upper and lower case are the same here, so "c/t delta" is recognized too. Other names get
  // their own error back unchanged.
  if (!text::AsciiEqualFold(name, CtDelta)) {
    return error;
  }
  // The first error doesn't reach the caller, so the log is the only place that still has it.
  log.Print(Level::Error, "This error is replaced. error: %s", error.Text());
  return InvalidName(std::string(CtDeltaMessage));
}

/// The digits at the start.
std::string_view LeadingNumber(std::string_view text) {
  // A view into the given text, empty if it doesn't start with a digit. Callers use the empty
  // result as their test for "no number here".
  return {text.begin(), std::ranges::find_if_not(text, text::IsAsciiDigit)};
}

// Takes digits alone, or the digits after "CLPR" whatever follows them: "CLPR3x" gives "3", while
// "3x" and "CLPR" fail. The result points into cacheID, which must outlive it.
Result<std::string_view> SplitCacheID(std::string_view cacheID) {
  if (text::IsAsciiDigits(cacheID)) {
    return cacheID;
  }
  std::string_view rest = cacheID;
  if (text::ConsumePrefix(rest, "CLPR") && !LeadingNumber(rest).empty()) {
    return LeadingNumber(rest);
  }
  return InvalidName("invalid cache id is specified. Number or CLPRx must be specified.");
}

/// Numbers of one digit get a zero before it.
std::string ZeroPadParityGroupNumber(std::string_view text) {
  std::string padded;
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view number = LeadingNumber(rest);
    // A run of digits is taken whole, anything else one character at a time: "E1-10" becomes
    // "E01-10". The minimum of 1 here and in the next line keeps the loop moving where no number
    // starts.
    padded.append(number.size() == 1 ? "0" : "").append(rest.substr(0, std::max<size_t>(number.size(), 1)));
    rest.remove_prefix(std::max<size_t>(number.size(), 1));
  }
  return padded;
}

/// The pieces such as "01-02" of a text whose numbers are padded, if there are several.
std::vector<std::string> SplitConcatenatedParitygroupNumber(std::string_view text) {
  std::vector<std::string> pieces;
  while (!text.empty()) {
    const std::string_view first = LeadingNumber(text);
    std::string_view rest = text.substr(first.size());
    // The order matters: ConsumePrefix takes the dash off rest, and only then does
    // LeadingNumber(rest) see the second number.
    const bool isPair = !first.empty() && text::ConsumePrefix(rest, "-") && !LeadingNumber(rest).empty();
    if (isPair) {
      pieces.push_back(text::Concat(first, "-", LeadingNumber(rest)));
    }
    // Moves past the pair, a lone number or one other character. In "01-10-03" the pair "01-10" is
    // taken, and what is left, "-03", holds no further pair.
    text.remove_prefix(isPair ? pieces.back().size() : std::max<size_t>(first.size(), 1));
  }
  // A single pair is dropped because the caller adds the whole text anyway; "01-01" would
  // otherwise be in the link twice.
  return pieces.size() > 1 ? pieces : std::vector<std::string>();
}

/// The digits in parentheses at the end, or "".
std::string_view PickPoolID(std::string_view name) {
  if (!text::ConsumeSuffix(name, ")")) {
    return "";
  }
  // Cutting at the last parenthesis makes "Pool (1)(12)" give "12".
  const std::string_view id = text::CutLast(name, "(").After;
  return text::IsAsciiDigits(id) ? id : "";
}

/// All that look like "CL1-A".
std::vector<std::string> SplitPortNames(std::string_view text) {
  constexpr std::string_view Start = "CL";
  std::vector<std::string> names;
  while (text.contains(Start)) {
    // The search goes on right behind "CL" even if no port follows, so in "CLCL3-C" the second
    // "CL" is still found.
    text = text::Cut(text, Start).After;
    const std::string_view number = LeadingNumber(text);
    const std::string_view rest = text.substr(number.size());
    // Just one capital letter after the dash belongs to the name: "CL12-BC" gives "CL12-B". The
    // size check comes before rest[0] and rest[1] are read.
    if (!number.empty() && rest.size() > 1 && rest[0] == '-' && text::IsAsciiUpper(rest[1])) {
      names.push_back(text::Concat(Start, number, rest.substr(0, 2)));
      text = rest.substr(2);
    }
  }
  return names;
}

}  // namespace

std::string ResolveArdentixE2ELink(const UjrwLaunchInfo& target, std::string_view nodeType) {
  return BuildLaunchUrlBySignatures(target.Ujrw.Url(), nodeType, {target.Object});
}

std::string ResolveDetailViewLaunchLink(const UjrwLaunchInfo& target) {
  return text::Format("%s/detailviewlaunch.htm?signature=%s", target.Ujrw.Url(), url::StrictEscape(target.Object));
}

Result<std::string> ResolveStorageLink(const Context&, const linelog::LineWriter&, const UjrwLaunchInfo& storage,
                                       std::string_view) {
  return BuildLaunchUrlBySignatures(storage.Ujrw.Url(), "STORAGE", {"raidStorage#" + storage.Object});
}

Result<std::string> ResolveStorageCacheLink(const Context&, const linelog::LineWriter& log,
                                            const UjrwLaunchInfo& storage, std::string_view name) {
  const Error invalid = InvalidName(text::Format("cache id %s is invalid", name));
  const std::string_view number =
      TRY_OR(SplitCacheID(name), (log.Print(Level::Error, "cache id format is error. message: %s", error.Text()),
                                  ReplaceError(log, invalid, name)));
  // Digits alone may still be too large for an integer, as "9223372036854775808" is. The parsed
  // value isn't used: the signature gets the digits as they were written, so "007" stays "007".
  if (!text::ParseInt(number)) {
    log.Print(Level::Error, "cache id validation is error. message: failed to convert string id, %s, to integer id.",
              number);
    return invalid;
  }
  return BuildStorageLink(storage, "STORAGE_CACHE", "raidClpr", {std::string(number)});
}

Result<std::string> ResolveStorageParitygroupLink(const Context&, const linelog::LineWriter&,
                                                  const UjrwLaunchInfo& storage, std::string_view name) {
  // Padding comes first, so that the pieces cut from the text are padded as well.
  const std::string padded = ZeroPadParityGroupNumber(name);
  std::vector<std::string> groups = SplitConcatenatedParitygroupNumber(padded);
  // The whole text is added even when it was split, so the list is never empty. "1-1" gives
  // "01-01" alone; "1-1,1-2" gives "01-01", "01-02" and "01-01,01-02".
  groups.push_back(padded);
  return BuildStorageLink(storage, "STORAGE_PG", "raidPG", groups);
}

Result<std::string> ResolveStoragePoolLink(const Context&, const linelog::LineWriter& log,
                                           const UjrwLaunchInfo& storage, std::string_view name) {
  const std::string_view id = PickPoolID(name);
  // No ReplaceError here: "C/T Delta" gets the same message as any other name without an ID.
  if (id.empty()) {
    log.Print(Level::Error, "cannot pick pool id from %s", name);
    return InvalidName(text::Format("pool name %s is invalid", name));
  }
  return BuildStorageLink(storage, "STORAGE_POOL", "raidPool", {std::string(id)});
}

Result<std::string> ResolveStoragePortLink(const Context&, const linelog::LineWriter& log,
                                           const UjrwLaunchInfo& storage, std::string_view name) {
  const std::vector<std::string> ports = SplitPortNames(name);
  if (ports.empty()) {
    return ReplaceError(
        log, InvalidName(text::Format("no port names specified in %s. One or more ports must be specified.", name)),
        name);
  }
  return BuildStorageLink(storage, "STORAGE_PORT", "raidPort", ports);
}

Result<std::string> ResolveStorageProcessorLink(const Context& ctx, const linelog::LineWriter& log,
                                                const UjrwLaunchInfo& storage, std::string_view name) {
  // A malformed name fails here, before anything is sent to the server.
  const std::vector<std::string> queries = TRY_OR(
      ujrw::QueriesForProcessor(name, storage.Object, tasks::Clock::System().Now()), ReplaceError(log, error, name));
  // Errors from the server are passed on as they are, without ReplaceError. The signature comes
  // back complete, so BuildStorageLink isn't needed.
  const std::string signature = TRY(ujrw::ExecuteInParallel(ctx, log, storage.Ujrw, queries));
  return BuildLaunchUrlBySignatures(storage.Ujrw.Url(), "STORAGE_MP", {signature});
}

}  // namespace lumeris::linkgenerator
