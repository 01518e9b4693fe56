/*
 * Checks keys and compact tokens against two outside implementations. A Python script built on
 * jwcrypto supplies keys in several forms together with tokens they signed, and the program `jose`
 * generates keys, signs and verifies. Both directions are covered: tokens made elsewhere are
 * verified here, and one made here is verified there. The other tests feed in hand-made tokens,
 * JWK sets and PEM texts that must be refused, and look at which error comes back. The Python
 * samples are shared between tests, and the first test that needs them sets off the run.
 */
#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/jose/token.h"
#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris::jose {
namespace {

using testing::HasSubstr;

// The Python script gets this text as its argument, so its tokens carry the very payload that
// `ExpectSignedBy` compares with.
constexpr std::string_view Claims = R"({"sub":"ann"})";

// A status other than zero goes to `errors::Fail` along with what the program printed, so that a
// broken peer is not mistaken for a wrong token.
std::string OutputOf(std::vector<std::string> arguments, std::string_view input = "") {
  const testkit::Outcome outcome = testkit::Run({.Arguments = std::move(arguments), .Input = std::string(input)});
  if (outcome.Status != 0) {
    errors::Fail("the peer failed: %s", outcome.Output);
  }
  return outcome.Output;
}

std::string Encode(std::string_view bytes) {
  return crypto::Base64Encode(bytes, crypto::Base64::UrlUnpadded);
}

// Wraps the one JWK in a set, because `Key` reads only whole sets. A kind that is skipped leaves
// the vector empty, and then `at(0)` throws.
Key FromJWK(std::string_view jwk) {
  return MUST(Key::FromJWKSet(text::Concat(R"({"keys":[)", jwk, "]}"))).at(0);
}

// Parsing and verifying report through the same result. The payload is copied, since the view that
// `Verify` returns points into `token`, which ends with this function.
Result<std::string> Verified(std::string_view compact, const Key& key) {
  const SignedToken token = TRY(SignedToken::Parse(compact));
  return std::string(TRY(token.Verify(key)));
}

/// The token holds, and no longer does with another payload or a signature that is changed, cut or stretched.
void ExpectSignedBy(std::string_view token, const Key& key) {
  // "refused" differs from the claims, so a failed verification shows up as a plain mismatch.
  EXPECT_EQ(Verified(token, key).Or("refused"), Claims);
  const std::vector<std::string> parts = text::Split(token, ".");
  // Header and signature stay as they were; only the signed text differs.
  EXPECT_FAILS(Verified(text::Join({parts[0], Encode(R"({"sub":"bob"})"), parts[2]}, "."), key), ErrBadSignature);
  // The changes are made to the decoded bytes, as a change to the text might not reach them: of a
  // 256-byte RSA signature, the last base64url character carries only 2 bits, and its other 4 are
  // filler.
  const std::string good = MUST(crypto::Base64Decode(parts[2], crypto::Base64::UrlUnpadded));
  std::string changed = good;
  changed.back() ^= 1;
  // One flipped bit, nothing at all, the first half, and one zero byte too many.
  for (const std::string& bad : {changed, std::string(), good.substr(0, good.size() / 2), good + '\0'}) {
    EXPECT_FAILS(Verified(text::Join({parts[0], parts[1], Encode(bad)}, "."), key), ErrBadSignature);
  }
}

/// For each kind of key: "forms", its JWKs and PEM texts, and "tokens", one for each of its algorithms.
const json::Value& Samples() {
  // A local static is set up once, so the tests see the same generated keys and the reference
  // stays valid. An RSA key comes in six forms, an EC key in five, Ed25519 in four and the secret
  // only as its JWK.
  static const json::Value samples = MUST(json::Parse(OutputOf({"/usr/bin/python3", "-c", R"(
import json, sys
from cryptography.hazmat.primitives import serialization as s
from jwcrypto import jwk, jws

def sign(key, algorithm):
    token = jws.JWS(sys.argv[1].encode())
    token.add_signature(key, None, json.dumps({"alg": algorithm}))
    return token.serialize(compact=True)

def sample(algorithms, **options):
    key = jwk.JWK.generate(**options)
    forms = {"private JWK": key.export()}
    if key.has_public:
        forms |= {"public JWK": key.export_public(), "PKIX": key.export_to_pem().decode(),
                  "PKCS 8": key.export_to_pem(True, None).decode()}
    if options["kty"] in ("RSA", "EC"):
        forms["traditional"] = key.get_op_key("sign").private_bytes(
            s.Encoding.PEM, s.PrivateFormat.TraditionalOpenSSL, s.NoEncryption()).decode()
    if options["kty"] == "RSA":
        forms["PKCS 1"] = key.get_op_key("verify").public_bytes(s.Encoding.PEM, s.PublicFormat.PKCS1).decode()
    return {"forms": forms, "tokens": [sign(key, algorithm) for algorithm in algorithms.split()]}

print(json.dumps({
    "RSA": sample("RS256 RS384 RS512 PS256 PS384 PS512", kty="RSA", size=2048),
    "P-256": sample("ES256", kty="EC", crv="P-256"),
    "P-384": sample("ES384", kty="EC", crv="P-384"),
    "P-521": sample("ES512", kty="EC", crv="P-521"),
    "Ed25519": sample("EdDSA", kty="OKP", crv="Ed25519"),
    "secret": sample("HS256 HS384 HS512", kty="oct", size=512)}))
)",
                                                                std::string(Claims)})));
  return samples;
}

std::string Form(std::string_view kind, std::string_view form) {
  return Samples()[kind]["forms"][form].String();
}

TEST(Jose, EveryFormOfAKeyVerifiesItsOwnAlgorithmsAndNoOthers) {
  // Without this, an empty object would let the loops below pass with nothing checked.
  ASSERT_EQ(Samples().Size(), 6U);
  for (const json::Member& kind : Samples().Members()) {
    for (const json::Member& form : kind.GetValue()["forms"].Members()) {
      SCOPED_TRACE(text::Concat(kind.Key(), ", ", form.Key()));
      const std::string text = form.GetValue().String();
      // The remark shows that text ahead of the first BEGIN line is passed over.
      const Key key = form.Key().ends_with("JWK") ? FromJWK(text) : MUST(Key::FromPEM("A remark.\n" + text));
      // A key meets the tokens of all kinds, 13 in total. For an RSA key the 6 of its own must
      // hold, and the other 7 must be refused for their algorithm, before the signature counts.
      for (const json::Member& signer : Samples().Members()) {
        for (const json::Value& token : signer.GetValue()["tokens"].Items()) {
          if (signer.Key() == kind.Key()) {
            ExpectSignedBy(token.String(), key);
          } else {
            EXPECT_FAILS(Verified(token.String(), key), ErrWrongAlgorithm);
          }
        }
      }
    }
  }
}

TEST(Jose, VerifiesWhatASecondImplementationSigns) {
  const testkit::TempFolder folder;
  for (const std::string_view family : {"RS", "PS", "ES", "HS"}) {
    for (const std::string_view bits : {"256", "384", "512"}) {
      // A new key for each of the twelve algorithms from RS256 to HS512; the program picks a kind
      // of key that suits the name.
      const std::string jwk = OutputOf({"jose", "jwk", "gen", "-i", text::Concat(R"({"alg":")", family, bits, "\"}")});
      SCOPED_TRACE(jwk);
      // The program takes the key from a file and the claims from its standard input, while
      // `FromJWK` reads the same JWK directly.
      ExpectSignedBy(OutputOf({"jose", "jws", "sig", "-I", "-", "-c", "-k", folder.Write("key", jwk)}, Claims),
                     FromJWK(jwk));
    }
  }
}

TEST(Jose, RefusesForgeriesAndNonsense) {
  const std::string pem = Form("RSA", "PKIX");
  // Signs with HMAC, using the text of the public key as the secret. Anyone who has that key can
  // compute this, so the token would hold if the header were allowed to choose how the key is
  // used.
  const auto tokenWith = [&](std::string_view header) {
    const std::string signedText = Encode(header) + "." + Encode(Claims);
    return signedText + "." + Encode(crypto::Hmac(crypto::Algorithm::Sha256, pem, signedText));
  };
  // The reasons follow the order of the checks. A list as "alg" counts as no name at all, and
  // "crit" is refused before the signature is looked at. In the last two the header passes, so
  // decoding gets as far as the payload, where "+" is outside the URL alphabet, and the signature,
  // where a single character holds 6 bits and makes no byte.
  const std::pair<std::string, std::string> cases[] = {
      {tokenWith(R"({"alg":"HS256"})"), "does not fit the key"},
      {Encode(R"({"alg":"none"})") + "." + Encode(Claims) + ".", "does not fit the key"},
      {tokenWith(R"({"alg":["RS256"]})"), "does not fit the key"},
      {tokenWith(R"({"alg":"RS256","crit":["b64"],"b64":false})"), "critical header"},
      {tokenWith("[]"), "invalid header"},
      {"e30.e30", "three parts"},
      {"e30.e30.e30.e30", "three parts"},
      {"e30.e+0.", "invalid payload"},
      {"e30.e30.a", "invalid signature"},
  };
  for (const auto& [token, reason] : cases) {
    EXPECT_FAILS(Verified(token, MUST(Key::FromPEM(pem))), HasSubstr(reason)) << token;
  }
}

TEST(Jose, SkipsUnknownKeysButNotDamagedOnes) {
  // The first three are an unknown type, an unknown curve for "OKP" and one for "EC". The last
  // lacks nothing and is padded, which is forgiven.
  const std::vector<Key> keys = MUST(Key::FromJWKSet(R"({"keys":[{"kty":"AKP"}, {"kty":"OKP","crv":"X25519","x":"AA"},
      {"kty":"EC","crv":"secp256k1"}, {"kty":"oct","kid":"last","k":"AA=="}]})"));
  ASSERT_EQ(keys.size(), 1U);
  EXPECT_EQ(keys[0].ID(), "last");

  // An empty "k" is reported like a missing one. The short "x" and "y" are filled up to full width
  // and make a point that the library refuses, whereas 44 characters decode to 33 bytes, one more
  // than P-256 allows.
  const std::pair<std::string, std::string> sets[] = {
      {"<html>", "invalid JWK set"},
      {R"({"error":"busy"})", "no list"},
      {R"({"keys":[{"kty":"oct","kid":"a","k":""}]})", R"(invalid JWK "a": "k" is missing)"},
      {R"({"keys":[{"kty":"RSA","n":"AQAB"}]})", R"("e" is missing)"},
      {R"({"keys":[{"kty":"EC","crv":"P-256","x":"AQ","y":"AQ"}]})", "no valid EC key"},
      {R"({"keys":[{"kty":"EC","crv":"P-256","x":")" + std::string(44, 'A') + "\"}]}", "too long"},
      {R"({"keys":[{"kty":"OKP","crv":"Ed25519","x":"AQ"}]})", "no valid Ed25519 key"},
  };
  for (const auto& [set, reason] : sets) {
    EXPECT_FAILS(Key::FromJWKSet(set), HasSubstr(reason));
  }
}

TEST(Jose, SaysWhatIsWrongWithAPEMText) {
  const auto block = [](std::string_view type, std::string_view content) {
    return text::Concat("-----BEGIN ", type, "-----\n", content, "\n-----END ", type, "-----\n");
  };
  EXPECT_FAILS(Key::FromPEM(""), ErrNotPEM);
  // The good key in the second block does not help, as only the first block is read.
  EXPECT_FAILS(Key::FromPEM(block("CERTIFICATE", "AAAA") + Form("RSA", "PKIX")),
               R"(unknown pem block type "CERTIFICATE")");
  EXPECT_FAILS(Key::FromPEM(block("PRIVATE KEY", "AAAA")), HasSubstr("no readable key"));
  // The text decodes to 12 + 32 = 44 bytes, a well-formed X25519 key. `Decode` therefore succeeds,
  // and it is `TypeOf` that must refuse it.
  const std::string x25519 = "MCowBQYDK2VuAyEA" + std::string(43, 'B') + "=";
  EXPECT_FAILS(Key::FromPEM(block("PUBLIC KEY", x25519)), HasSubstr("neither RSA nor"));
}

TEST(Jose, SignsSoThatOthersCanVerify) {
  const testkit::TempFolder folder;
  const Key key = MUST(Key::FromPEM(Form("RSA", "PKCS 8")));
  const std::string token = MUST(SignRS256(key, MUST(json::Parse(Claims)), "k1"));
  EXPECT_EQ(
      OutputOf({"jose", "jws", "ver", "-i", token, "-O", "-", "-k", folder.Write("jwk", Form("RSA", "public JWK"))}),
      Claims);
  EXPECT_EQ(MUST(SignedToken::Parse(token)).KeyID(), "k1");
  EXPECT_EQ(MUST(SignedToken::Parse(token)).Algorithm(), "RS256");

  // The scheme has no randomness, so there is only one right signature.
  const text::Halves theirs = text::CutLast(*Samples()["RSA"]["tokens"].At(0).AsString(), ".");
  // RS256 comes first in the script's list for RSA, so `theirs` is such a token. Signing its own
  // text, header included, keeps differences in how headers are written out of the comparison.
  EXPECT_EQ(Encode(MUST(key.SignRS256(theirs.Before))), theirs.After);

  // The public RSA key has the right type and fails only when the library tries to sign; the EC
  // key is turned away by its type.
  for (const std::string& unfit : {Form("RSA", "PKIX"), Form("P-256", "PKCS 8")}) {
    EXPECT_FAILS(MUST(Key::FromPEM(unfit)).SignRS256("text"), HasSubstr("private RSA key"));
  }
}

}  // namespace
}  // namespace lumeris::jose
