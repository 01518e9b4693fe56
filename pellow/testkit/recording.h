#pragma once

#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace lumeris::pellow::testkit {

/// What went over connections to a server, unencrypted, for an outsider to read.
class Recording {
 public:
  /// Whole packets, header and all. May be called from any thread.
  void FromClient(std::string_view packets, int connection = 0) { Add(true, packets, connection); }
  void FromServer(std::string_view packets, int connection = 0) { Add(false, packets, connection); }

  /// What tshark says about the packets, line by line without indentation and single bits. The test fails
  /// when tshark finds anything malformed or unknown, or no packet at all.
  std::string Dissect() const;

 private:
  struct Piece {
    bool FromClient;
    int Connection;
    std::string Bytes;
  };
  void Add(bool fromClient, std::string_view packets, int connection);
  std::string CaptureFile() const;

  mutable std::mutex mutex;
  std::vector<Piece> pieces;
};

}  // namespace lumeris::pellow::testkit
