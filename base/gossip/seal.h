#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/errors/result.h"

/// What members say to each other is sealed with AES-256-GCM, so that only those who have the cluster's key, of 32
/// bytes, can read it or take part.
namespace lumeris::gossip {

inline constexpr errors::Named ErrForeignKey{"sealed with another key, or damaged"};

inline constexpr size_t KeySize = 32;
/// By how much a packet grows.
inline constexpr size_t PacketSealSize = 28;

/// Encrypts a packet.
std::string SealPacket(std::string_view key, std::string_view packet);
Result<std::string> OpenPacket(std::string_view key, std::string_view sealed);

/// The largest message for a stream.
inline constexpr size_t MaxStreamMessageSize = size_t{256} << 20;

/// A message for a stream. `question` is the salt of the message that it answers, so that no old answer can stand in
/// for it.
std::string SealForStream(std::string_view key, std::string_view question, std::string_view message);

/// The salt of a message that `SealForStream` has made.
std::string_view SaltOf(std::string_view sealed);

/// Reads a message of `SealForStream` piece by piece. Until the first piece has been opened, a stranger can't make it
/// keep more than 64 KiB.
class StreamOpener {
 public:
  explicit StreamOpener(std::string_view key, std::string_view question = "");

  /// How many more bytes it takes now; 0 when the message is whole.
  size_t Wanted() const { return wanted - piece.size(); }
  /// At most as many as it wants.
  Result<> Add(std::string_view bytes);

  /// Tells this message from all others.
  const std::string& Salt() const { return salt; }
  std::string Take() { return std::move(message); }

 private:
  enum class Part { Salt, Length, Piece };

  const std::string key;
  const std::string question;
  Part part = Part::Salt;
  size_t wanted;
  std::string piece;
  std::string salt;
  std::string streamKey;
  uint64_t number = 0;
  std::string message;
};

}  // namespace lumeris::gossip
