/*
 * Checks clear-signed messages with the RNP library, whose functions are looked up in a shared
 * library at run time. Read loads armoured public keys into an object that State owns. Verify cuts
 * the first message out of a document, runs it through a verify operation into memory, and hands
 * out the text only after a signature has passed. Keys, inputs, outputs and operations sit in
 * owners that call the library's destroy functions, so an early return through TRY frees them.
 */
#include "base/openpgp/openpgp.h"

#include <rnp/rnp.h>
#include <rnp/rnp_err.h>

#include <mutex>

#include "base/os/shared_library.h"
#include "base/text/strings.h"

namespace lumeris::openpgp {
namespace {

constexpr const char* LibraryName = "librnp.so.0";

// clang-format off
#define FUNCTIONS(Each) \
  Each(rnp_ffi_create) Each(rnp_ffi_destroy) Each(rnp_get_public_key_count) \
  Each(rnp_input_destroy) Each(rnp_input_from_memory) Each(rnp_load_keys) \
  Each(rnp_op_verify_create) Each(rnp_op_verify_destroy) Each(rnp_op_verify_execute) \
  Each(rnp_op_verify_get_signature_at) Each(rnp_op_verify_get_signature_count) Each(rnp_op_verify_signature_get_status) \
  Each(rnp_output_destroy) Each(rnp_output_memory_get_buf) Each(rnp_output_to_memory) \
  Each(rnp_result_to_string)
// clang-format on

struct Library {
  LIBRARY_FUNCTIONS(FUNCTIONS)

  Result<> Check(rnp_result_t result) const {
    return result == RNP_SUCCESS ? Result<>() : errors::New(rnp_result_to_string(result));
  }
};

template <class Handle>
using Owned = std::unique_ptr<Handle, rnp_result_t (*)(Handle*)>;

using Input = Owned<rnp_input_st>;

// The last argument tells the library not to copy, so the text must outlive the input.
Result<Input> InputOf(const Library& library, std::string_view text) {
  rnp_input_t input = nullptr;
  TRY(library.Check(
      library.rnp_input_from_memory(&input, reinterpret_cast<const uint8_t*>(text.data()), text.size(), false)));
  return Input(input, library.rnp_input_destroy);
}

/// From the first line of the message through the last of its signature. So the library can take the text for nothing
/// else, and sees nothing beyond.
Result<std::string_view> FirstMessage(std::string_view document) {
  // Skips matches in the middle of a line. Clear-signing puts "- " before a signed line that
  // begins with a dash, so a marker inside the signed text never counts as one. In "x-----BEGIN
  // ..." the match at 1 follows an "x", and the search goes on from 2.
  const auto lineThatBegins = [&](std::string_view words, size_t from) {
    size_t found = document.find(words, from);
    while (found != document.npos && found != 0 && document[found - 1] != '\n') {
      found = document.find(words, found + 1);
    }
    return found;
  };
  constexpr std::string_view End = "-----END PGP SIGNATURE-----";
  const size_t begin = lineThatBegins("-----BEGIN PGP SIGNED MESSAGE-----", 0);
  // Without a beginning, `end` becomes npos too, so one check covers both. Searching from `begin`
  // passes over an end marker that stands before the message.
  const size_t end = begin == document.npos ? begin : lineThatBegins(End, begin);
  if (end == document.npos) {
    return ErrNoMessage;
  }
  // The end marker has 27 characters: with `begin` 7 and `end` 500, the piece is 500 + 27 - 7 =
  // 520 long.
  return document.substr(begin, end + End.size() - begin);
}

/// Fails unless a signature has neither expired nor failed.
Result<> RequireGoodSignature(const Library& library, rnp_op_verify_t operation) {
  size_t count = 0;
  TRY(library.Check(library.rnp_op_verify_get_signature_count(operation, &count)));
  // Starting from an error makes a message with no signatures fail. The loop stops at the first
  // good one; if there is none, the status of the last is reported.
  rnp_result_t status = RNP_ERROR_NO_SIGNATURES_FOUND;
  for (size_t index = 0; index < count && status != RNP_SUCCESS; ++index) {
    rnp_op_verify_signature_t signature = nullptr;
    TRY(library.Check(library.rnp_op_verify_get_signature_at(operation, index, &signature)));
    status = library.rnp_op_verify_signature_get_status(signature);
  }
  return library.Check(status);
}

}  // namespace

// Holds the library by reference, so the functions must stay loaded as long as a keyring lives.
// The mutex cannot move, but a keyring can, since it moves only the pointer to this.
struct Keyring::State {
  const Library& library;
  Owned<rnp_ffi_st> keys;
  std::mutex mutex;
};

Keyring::Keyring(std::unique_ptr<State> state) : state(std::move(state)) {}
// Defaulted here and not in the header, because destroying the state needs its complete type.
Keyring::Keyring(Keyring&&) noexcept = default;
Keyring& Keyring::operator=(Keyring&&) noexcept = default;
Keyring::~Keyring() = default;

Result<Keyring> Keyring::Read(std::string_view armoured) {
  const Library& library = *TRY(os::FunctionsOf<Library>(LibraryName));
  rnp_ffi_t made = nullptr;
  TRY(library.Check(library.rnp_ffi_create(&made, "GPG", "GPG")));
  Owned<rnp_ffi_st> keys(made, library.rnp_ffi_destroy);
  const Input input = TRY(InputOf(library, armoured));
  TRY(library.Check(library.rnp_load_keys(made, "GPG", input.get(), RNP_LOAD_SAVE_PUBLIC_KEYS)));
  size_t count = 0;
  TRY(library.Check(library.rnp_get_public_key_count(made, &count)));
  if (count == 0) {
    return errors::New("no public key");
  }
  return Keyring(std::make_unique<State>(library, std::move(keys)));
}

Result<std::string> Keyring::Verify(std::string_view document) const {
  const Library& library = state->library;
  const Input input = TRY(InputOf(library, TRY(FirstMessage(document))));
  rnp_output_t opened = nullptr;
  // Zero sets no limit on the size of the output.
  TRY(library.Check(library.rnp_output_to_memory(&opened, 0)));
  const Owned<rnp_output_st> output(opened, library.rnp_output_destroy);

  // Input and output belong to this call, but the keys are shared, so the lock starts here. The
  // operation is declared after all of them and is therefore destroyed first, still under the
  // lock.
  const std::lock_guard lock(state->mutex);
  rnp_op_verify_t created = nullptr;
  TRY(library.Check(library.rnp_op_verify_create(&created, state->keys.get(), input.get(), opened)));
  const Owned<rnp_op_verify_st> operation(created, library.rnp_op_verify_destroy);
  TRY(library.Check(library.rnp_op_verify_execute(created)));
  TRY(RequireGoodSignature(library, created));

  uint8_t* text = nullptr;
  size_t size = 0;
  // The buffer is not copied and still belongs to `output`, so the text must be copied before this
  // method returns.
  TRY(library.Check(library.rnp_output_memory_get_buf(opened, &text, &size, false)));
  return std::string(reinterpret_cast<const char*>(text), size);
}

}  // namespace lumeris::openpgp
