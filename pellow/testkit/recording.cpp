/*
 * Keeps the packets of test connections and has tshark explain them. Add collects pieces under a
 * lock, CaptureFile wraps them in made-up TCP segments, and Dissect runs tshark on the resulting
 * file, checks that it found no faults and returns its description in a shortened form.
 */
#include "pellow/testkit/recording.h"

#include <gtest/gtest.h>

#include <map>

#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "pellow/testkit/tokens.h"

namespace lumeris::pellow::testkit {

namespace {

std::string Big(uint64_t value, size_t bytes) {
  std::string all = Little(value, bytes);
  return {all.rbegin(), all.rend()};
}

/// An IP packet with a part of a TCP stream between the server's port and one of the client.
std::string Segment(bool fromClient, int connection, uint32_t sequence, uint32_t acknowledged, std::string_view bytes) {
  // The IP and the TCP header have this size each, so 100 bytes of payload make a packet of 140.
  // Every connection gets a client port of its own, which keeps their streams apart.
  constexpr size_t HeaderSize = 20;
  constexpr int FirstPort = 40000;
  const std::string client = Big(FirstPort + connection, 2);
  const std::string server = Big(1433, 2);
  const std::string hosts =
      fromClient ? std::string("\x0A\0\0\1\x0A\0\0\2", 8) : std::string("\x0A\0\0\2\x0A\0\0\1", 8);
  return Big(0x4500, 2) + Big(2 * HeaderSize + bytes.size(), 2) + Big(0, 4) + Big(0x4006, 2) + Big(0, 2) + hosts +
         (fromClient ? client + server : server + client) + Big(sequence, 4) + Big(acknowledged, 4) + Big(0x5018, 2) +
         Big(0xFFFF, 2) + Big(0, 4) + std::string(bytes);
}

}  // namespace

void Recording::Add(bool fromClient, std::string_view packets, int connection) {
  const std::lock_guard lock(mutex);
  pieces.push_back({fromClient, connection, std::string(packets)});
}

// Takes no lock, because Dissect calls it while holding the mutex, which can't be locked twice.
std::string Recording::CaptureFile() const {
  constexpr uint32_t Magic = 0xA1B2C3D4;
  constexpr uint32_t RawIP = 101;
  // With 40 bytes of headers this makes 60,040, which still fits into the 16-bit length of an IP
  // packet.
  constexpr size_t LongestSegment = 60000;
  std::string file =
      Little(Magic, 4) + Little(2, 2) + Little(4, 2) + Little(0, 8) + Little(UINT16_MAX, 4) + Little(RawIP, 4);
  std::map<int, std::pair<uint32_t, uint32_t>> sent;  // By the client and by the server of each connection.
  uint32_t moment = 0;
  for (const Piece& piece : pieces) {
    auto& [client, server] = sent[piece.Connection];
    uint32_t& own = piece.FromClient ? client : server;
    const uint32_t other = piece.FromClient ? server : client;
    for (size_t at = 0; at < piece.Bytes.size(); at += LongestSegment) {
      const std::string_view part = std::string_view(piece.Bytes).substr(at, LongestSegment);
      // Sequence numbers start at 1 and grow by the bytes sent. If the client sends 100 bytes, its
      // next segment has the number 101, and the server's next one acknowledges 101.
      const std::string segment = Segment(piece.FromClient, piece.Connection, own + 1, other + 1, part);
      file += Little(++moment, 4) + Little(0, 4) + Little(segment.size(), 4) + Little(segment.size(), 4) + segment;
      own += part.size();
    }
  }
  return file;
}

std::string Recording::Dissect() const {
  const std::lock_guard lock(mutex);
  const lumeris::testkit::TempFolder folder;
  const lumeris::testkit::Outcome outcome =
      lumeris::testkit::Run({.Arguments = {"tshark", "-n", "-r", folder.Write("capture", CaptureFile()), "-O", "tds"}});
  EXPECT_EQ(outcome.Status, 0) << outcome.Output;
  // If tshark didn't recognize the protocol, the search for faults below would find nothing and
  // prove nothing.
  EXPECT_NE(outcome.Output.find("Tabular Data Stream"), std::string::npos) << outcome.Output;
  for (const char* fault : {"Malformed", "Expert Info", "Dissector bug", "Token - Unknown"}) {
    EXPECT_EQ(outcome.Output.find(fault), std::string::npos) << outcome.Output;
  }
  std::string said;
  for (const std::string& line : text::Split(outcome.Output, "\n")) {
    std::string_view content = text::TrimSpace(line);
    // The first four characters are bits and the fifth is not. Such a line is dropped, unless it
    // also has a hexadecimal sum, of which the part behind "= " is kept.
    if (content.find_first_not_of(".01") == 4) {  // Bits: ".... ...1 = End of message: True". Some have the sum first.
      content = content.contains(": 0x") ? text::Cut(content, "= ").After : "";
    }
    if (!content.empty()) {
      said += text::Format("%s\n", content);
    }
  }
  return said;
}

}  // namespace lumeris::pellow::testkit
