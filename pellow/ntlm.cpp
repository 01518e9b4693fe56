#include "pellow/ntlm.h"

#include <array>

#include "base/crypto/hash.h"
#include "base/crypto/legacy.h"
#include "base/crypto/random.h"
#include "base/tasks/clock.h"
#include "base/text/byte_order.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "base/text/utf16.h"
#include "base/time/time.h"

namespace lumeris::pellow {
namespace {

using namespace std::string_view_literals;

constexpr std::string_view Signature = "NTLMSSP\0"sv;
enum MessageType : uint32_t { Negotiate = 1, Challenge = 2, Authenticate = 3 };

enum Flag : uint32_t {
  Unicode = 0x1,
  NTLM = 0x200,
  OEMDomainSupplied = 0x1000,
  OEMWorkstationSupplied = 0x2000,
  AlwaysSign = 0x8000,
  ExtendedSessionSecurity = 0x80000,
  TargetInfo = 0x800000,
};
constexpr uint32_t OurFlags =
    Unicode | NTLM | OEMDomainSupplied | OEMWorkstationSupplied | AlwaysSign | ExtendedSessionSecurity;

constexpr size_t ChallengeSize = 8;
constexpr size_t VersionSize = 8;

/// A message of fixed fields, some of which say where in the payload behind them their bytes lie.
class Message {
 public:
  Message(MessageType type, size_t payloadAt) : payloadAt(payloadAt) {
    fields += Signature;
    Add(type);
  }

  void Add(uint32_t number) { text::AppendLittleEndian(fields, number); }
  void AddZeros(size_t count) { fields.append(count, '\0'); }

  void AddBuffer(std::string_view bytes) {
    tooLong = tooLong || bytes.size() > std::numeric_limits<uint16_t>::max();
    const auto length = static_cast<uint16_t>(bytes.size());
    text::AppendLittleEndian(fields, length);
    text::AppendLittleEndian(fields, length);
    Add(static_cast<uint32_t>(payloadAt + payload.size()));
    payload += bytes;
  }

  Result<std::string> Finish() const {
    if (tooLong) {
      return errors::New("mssql: a name is too long for an NTLM login");
    }
    return fields + payload;
  }

 private:
  const size_t payloadAt;
  std::string fields;
  std::string payload;
  bool tooLong = false;
};

std::string EncryptDes(std::string_view key7, std::string_view block) {
  uint64_t bits = 0;
  for (const char byte : key7) {
    bits = bits << 8 | static_cast<unsigned char>(byte);
  }
  // Seven bits to a byte. The lowest of each would be its parity, at which nobody looks.
  std::string key;
  for (int shift = 49; shift >= 0; shift -= 7) {
    key += static_cast<char>(bits >> shift << 1);
  }
  return crypto::DesEncryptBlock(key, block);
}

/// The challenge under each third of the hash, which zeros fill up.
std::string Response(std::string_view challenge, std::string hash) {
  constexpr size_t KeySize = 7;
  hash.resize(3 * KeySize);
  std::string response;
  for (size_t at = 0; at < hash.size(); at += KeySize) {
    response += EncryptDes(std::string_view(hash).substr(at, KeySize), challenge);
  }
  return response;
}

std::string LMHash(std::string_view password) {
  constexpr size_t HalfSize = 7;
  constexpr std::string_view Magic = "KGS!@#$%";
  std::string upper = text::ToUpper(password);
  upper.resize(2 * HalfSize);
  return EncryptDes(upper.substr(0, HalfSize), Magic) + EncryptDes(upper.substr(HalfSize), Magic);
}

std::string NTLMHash(std::string_view password) {
  return crypto::Md4(text::ToUTF16LE(password));
}

std::string HmacMD5(std::string_view key, std::string_view data) {
  return crypto::Hmac(crypto::Algorithm::Md5, key, data);
}

/// The current time in steps of 100 ns since 1601.
uint64_t FileTime() {
  constexpr int64_t SecondsFrom1601To1970 = 11'644'473'600;
  const Time now = tasks::Clock::System().Now();
  return static_cast<uint64_t>((now.Unix() + SecondsFrom1601To1970) * 10'000'000 + now.Nanosecond() / 100);
}

/// What the server tells about itself, which goes back to it unchanged.
Result<std::string_view> TargetInfoOf(std::string_view message) {
  constexpr size_t FieldsEnd = 48;
  const auto require = [&](uint64_t end) -> Result<> {
    if (message.size() < end) {
      return errors::Format("mssql: while parsing NTLMv2 type 2 message, length %d too small for offset %d",
                            message.size(), end);
    }
    return {};
  };
  const auto endOf = [&](size_t field) {
    return uint64_t{text::ReadLittleEndian<uint32_t>(message.substr(field + 4))} +
           text::ReadLittleEndian<uint16_t>(message.substr(field + 2));
  };
  constexpr size_t TargetNameAt = 12;
  constexpr size_t TargetInfoAt = 40;
  TRY(require(FieldsEnd));
  TRY(require(endOf(TargetNameAt)));
  TRY(require(endOf(TargetInfoAt)));
  return message.substr(text::ReadLittleEndian<uint32_t>(message.substr(TargetInfoAt + 4)),
                        text::ReadLittleEndian<uint16_t>(message.substr(TargetInfoAt + 2)));
}

}  // namespace

std::optional<NTLMAuth> NTLMAuth::GetAuth(std::string_view user, std::string_view password,
                                          std::string_view workstation) {
  const auto [domain, name, found] = text::Cut(user, "\\");
  if (!found) {
    return std::nullopt;
  }
  NTLMAuth auth;
  auth.domain = domain;
  auth.userName = name;
  auth.password = password;
  auth.workstation = workstation;
  return auth;
}

Result<std::string> NTLMAuth::InitialBytes() const {
  Message message(Negotiate, 40);
  message.Add(OurFlags);
  message.AddBuffer(domain);
  message.AddBuffer(workstation);
  message.AddZeros(VersionSize);
  return message.Finish();
}

Result<std::string> NTLMAuth::NextBytes(std::string_view challenge) const {
  constexpr size_t TypeAt = 8;
  constexpr size_t FlagsAt = 20;
  constexpr size_t ShortestChallenge = 32;
  if (challenge.size() < ShortestChallenge || !challenge.starts_with(Signature) ||
      text::ReadLittleEndian<uint32_t>(challenge.substr(TypeAt)) != Challenge) {
    return ErrNTLMProtocol;
  }
  const auto flags = text::ReadLittleEndian<uint32_t>(challenge.substr(FlagsAt));
  const Responses responses = TRY(Respond(challenge, flags));

  Message message(Authenticate, 88);
  message.AddBuffer(responses.LM);
  message.AddBuffer(responses.NT);
  message.AddBuffer(text::ToUTF16LE(domain));
  message.AddBuffer(text::ToUTF16LE(userName));
  message.AddBuffer(text::ToUTF16LE(workstation));
  message.AddBuffer("");  // No session key.
  message.Add(flags);
  constexpr size_t IntegrityCodeSize = 16;
  message.AddZeros(VersionSize + IntegrityCodeSize);
  return message.Finish();
}

Result<NTLMAuth::Responses> NTLMAuth::Respond(std::string_view message, uint32_t flags) const {
  constexpr size_t ServerChallengeAt = 24;
  const std::string_view serverChallenge = message.substr(ServerChallengeAt, ChallengeSize);
  if ((flags & ExtendedSessionSecurity) == 0) {
    return Responses{.LM = Response(serverChallenge, LMHash(password)),
                     .NT = Response(serverChallenge, NTLMHash(password))};
  }
  const std::string clientChallenge = crypto::RandomBytes(ChallengeSize);
  if ((flags & TargetInfo) != 0) {
    return RespondWithV2(serverChallenge, clientChallenge, TRY(TargetInfoOf(message)));
  }
  const std::string both = crypto::Digest(crypto::Algorithm::Md5, text::Concat(serverChallenge, clientChallenge));
  return Responses{.LM = clientChallenge + std::string(16, '\0'),
                   .NT = Response(both.substr(0, ChallengeSize), NTLMHash(password))};
}

NTLMAuth::Responses NTLMAuth::RespondWithV2(std::string_view serverChallenge, std::string_view clientChallenge,
                                            std::string_view targetInfo) const {
  const std::string key = HmacMD5(NTLMHash(password), text::ToUTF16LE(text::ToUpper(userName) + domain));
  std::string blob("\1\1\0\0\0\0\0\0"sv);
  text::AppendLittleEndian(blob, FileTime());
  blob += clientChallenge;
  blob.append(4, '\0');
  blob += targetInfo;
  blob.append(4, '\0');
  return {.LM = HmacMD5(key, text::Concat(serverChallenge, clientChallenge)) + std::string(clientChallenge),
          .NT = HmacMD5(key, text::Concat(serverChallenge, blob)) + blob};
}

}  // namespace lumeris::pellow
