/*
 * Parses expect_claims and holds the claims of a token against it. "iss", "sub" and "aud" are read
 * by the same code on both sides and compared by rules of their own; dates come from the token
 * alone and are measured against the present; whatever else is expected must equal the claim of
 * that name. Claims that aren't expected are ignored, except that the registered ones must still
 * have the right type.
 */
#include "pkg/services/auth/jwt/validation.h"

#include <algorithm>
#include <optional>

#include "base/json/reader.h"

namespace lumeris::jwt {
namespace {

constexpr Duration Leeway = std::chrono::minutes(1);

/// Reads the registered claims of a token, or of the expectations.
struct Registered {
  // Only referred to, so the JSON value has to outlive this reader.
  const json::Value& Members;
  std::string_view Noun;

  Error Invalid(std::string_view name, std::string_view fault, const json::Value& found,
                std::string_view wanted) const {
    return errors::Format("%q %s %s invalid type %s, %s expected", name, Noun, fault, json::KindName(found.GetKind()),
                          wanted);
  }

  Result<std::string> Text(std::string_view name) const {
    // Find tells an absent member, which reads as empty text, from a null one, which is refused.
    const json::Value* member = Members.Find(name);
    if (member != nullptr && !member->IsString()) {
      return Invalid(name, "has", *member, "string");
    }
    return std::string(Members[name].AsString().value_or(""));
  }

  Result<std::vector<std::string>> Texts(std::string_view name) const {
    std::vector<std::string> texts;
    const json::Value* member = Members.Find(name);
    if (member == nullptr) {
      return texts;
    }
    if (!member->IsArray() && !member->IsString()) {
      return Invalid(name, "has", *member, "array or string");
    }
    // A lone string is treated as a list of one, so "a" and ["a"] mean the same.
    for (const json::Value& item : member->IsArray() ? member->Items() : std::span(member, 1)) {
      if (!item.IsString()) {
        return Invalid(name, "contains value with", item, "string");
      }
      texts.emplace_back(*item.AsString());
    }
    return texts;
  }

  Result<std::optional<Time>> Date(std::string_view name) const {
    // Seconds are clamped to this before the cast, as converting a double beyond the range of
    // int64_t has no defined result. The cast drops fractions: 1060.9 becomes 1060.
    constexpr double FarAway = 1e15;
    const json::Value& member = Members[name];
    if (member.IsNull()) {
      return std::nullopt;
    }
    const std::optional<double> seconds = member.AsDouble();
    if (!seconds) {
      return Invalid(name, "has", member, "number");
    }
    return Time::FromUnix(static_cast<int64_t>(std::clamp(*seconds, -FarAway, FarAway)));
  }

  Result<Parties> ReadParties() const {
    Parties parties;
    parties.Issuer = TRY(Text("iss"));
    parties.Subject = TRY(Text("sub"));
    parties.Audience = TRY(Texts("aud"));
    return parties;
  }
};

Result<> ValidateDates(const Registered& claims, Time now) {
  const std::optional<Time> expiry = TRY(claims.Date("exp"));
  const std::optional<Time> notBefore = TRY(claims.Date("nbf"));
  const std::optional<Time> issued = TRY(claims.Date("iat"));
  // At second 1000 the leeway admits "nbf" and "iat" up to 1060 and "exp" down to 940.
  if (notBefore && now + Leeway < *notBefore) {
    return errors::New("validation failed, token not valid yet (nbf)");
  }
  if (expiry && now - Leeway > *expiry) {
    return errors::New("validation failed, token is expired (exp)");
  }
  if (issued && now + Leeway < *issued) {
    return errors::New("validation failed, token issued in the future (iat)");
  }
  return {};
}

}  // namespace

Result<Expectations> Expectations::Parse(std::string_view json) {
  Expectations read;
  // Numbers are read as doubles here as in Verify, so that an expected 5 equals a claimed 5.0.
  read.expect = TRY_OR(json::Parse(json, json::Numbers::Double), errors::Format("expect_claims: %w", error));
  if (!read.expect.IsObject()) {
    return errors::New("expect_claims: no JSON object");
  }
  const Registered registered{read.expect, "expectation"};
  read.expectRegistered = TRY(registered.ReadParties());
  // Left in, these would also be compared for equality in Validate, where "a" expected and
  // ["b","a"] claimed would be a mismatch. They can go only after ReadParties, which reads them
  // from the same object.
  for (const std::string_view name : {"iss", "sub", "aud"}) {
    read.expect.Erase(name);
  }
  return read;
}

Result<> Expectations::Validate(const models::JWTClaims& claims, Time now) const {
  const Registered registered{claims, "claim"};
  TRY(ValidateParties(TRY(registered.ReadParties())));
  TRY(ValidateDates(registered, now));
  for (const json::Member& expected : expect.Members()) {
    const json::Value* claim = claims.Find(expected.Key());
    if (claim == nullptr) {
      return errors::Format("%q claim is missing", expected.Key());
    }
    if (*claim != expected.GetValue()) {
      return errors::Format("%q claim mismatch", expected.Key());
    }
  }
  return {};
}

Result<> Expectations::ValidateParties(const Parties& claimed) const {
  if (!expectRegistered.Issuer.empty() && claimed.Issuer != expectRegistered.Issuer) {
    return errors::New("validation failed, wrong issuer (iss)");
  }
  if (!expectRegistered.Subject.empty() && claimed.Subject != expectRegistered.Subject) {
    return errors::New("validation failed, wrong subject (sub)");
  }
  // Each expected audience must be claimed: with ["a","b"] expected, a token for "a" alone fails
  // at "b".
  for (const std::string& audience : expectRegistered.Audience) {
    if (std::ranges::find(claimed.Audience, audience) == claimed.Audience.end()) {
      return errors::New("validation failed, wrong audience (aud)");
    }
  }
  return {};
}

}  // namespace lumeris::jwt
