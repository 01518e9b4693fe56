/*
 * Gets the JSON payload out of a compact token. The token is split by a pattern, payload and
 * header are decoded from base64, and the header then decides whether the payload is returned as
 * it is or inflated first. Every failure is logged where it happens and ends in an empty optional,
 * so callers need no error handling of their own.
 */
#include "pkg/login/social/socialimpl/id_token.h"

#include "base/crypto/encoding.h"
#include "base/gzip/gzip.h"
#include "base/json/json.h"
#include "base/oauth2/endpoint.h"
#include "base/regex/regex.h"

namespace lumeris::social {
namespace {

struct Header {
  /// Tells null from absent.
  json::Raw Zip;
};
DESCRIBE(Header, FIELD(Zip, .json = "zip"));

// The output is limited to MaxAnswerSize, because a small payload can inflate to a huge one.
std::optional<std::string> Inflate(const std::string& payload, const logging::Logger& logger) {
  const auto inflate = [](std::string bytes) {
    return gzip::Decompress(std::move(bytes), oauth2::MaxAnswerSize, gzip::Format::Zlib);
  };
  const Result<std::string> inflated = inflate(payload);
  if (!inflated) {
    // The first two bytes say whether it is a zlib stream at all.
    const bool opens = payload.size() >= 2 && !inflate(payload.substr(0, 2)).Is(gzip::ErrCorrupt);
    // Inflating just the first two bytes tells the cases apart: a good zlib header fails there for
    // being cut short, not for being corrupt.
    logger.Error(opens ? "Error decompressing payload" : "Error creating zlib reader", "error", inflated.Err());
  }
  return inflated.OrNothing();
}

std::optional<std::string> Unpack(const std::string& payload, std::string_view headerJSON,
                                  const logging::Logger& logger) {
  const Result<Header> header = json::Unmarshal<Header>(headerJSON);
  if (!header) {
    logger.Error("Error deserializing header", "error", header.Err());
    return std::nullopt;
  }
  // Without "zip" the payload is not compressed.
  if (header->Zip.IsZero()) {
    return payload;
  }
  // A "zip" of null gets here as well. It is neither "DEF" nor a string, so it ends in the second
  // warning and yields no payload.
  const json::Value algorithm = json::Parse(header->Zip.Text).Or(nullptr);
  if (algorithm == "DEF") {
    return Inflate(payload, logger);
  }
  if (algorithm.IsString()) {
    logger.Warn("Unknown compression algorithm", "algorithm", algorithm);
  } else {
    logger.Warn("Unknown compression algorithm");
  }
  return std::nullopt;
}

}  // namespace

std::optional<std::string> ReadIDTokenPayload(std::string_view token, const logging::Logger& logger) {
  // Static, so the pattern is compiled once and not for every login.
  static const regex::Regex compactForm =
      regex::Regex::MustCompile("^([-_a-zA-Z0-9=]+)[.]([-_a-zA-Z0-9=]+)[.]([-_a-zA-Z0-9=]+)$");
  const std::optional<regex::Match> parts = compactForm.Find(token);
  if (!parts) {
    logger.Debug("id_token is not in JWT format");
    return std::nullopt;
  }
  // Match 0 is the whole token, 1 the header and 2 the payload. When both parts are bad, the log
  // names the payload, as it is decoded first.
  const Result<std::string> payload = crypto::Base64Decode((*parts)[2], crypto::Base64::UrlUnpadded);
  if (!payload) {
    logger.Error("Error base64 decoding id_token", "raw_payload", (*parts)[2], "error", payload.Err());
    return std::nullopt;
  }
  const Result<std::string> header = crypto::Base64Decode((*parts)[1], crypto::Base64::UrlUnpadded);
  if (!header) {
    logger.Error("Error base64 decoding header", "header", (*parts)[1], "error", header.Err());
    return std::nullopt;
  }
  return Unpack(*payload, *header, logger);
}

}  // namespace lumeris::social
