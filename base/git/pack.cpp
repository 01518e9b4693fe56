/*
 * Collects git objects in memory and writes them as a pack file with its index. Add names an
 * object by its hash and appends it compressed to data, whole or as a difference, while entries
 * notes where it lies. Write fills in the head, which needs the final count, saves both files and
 * empties the pack for the next round. Offsets count from the start of the file, so data begins
 * with room for the head.
 */
#include "base/git/pack.h"

#define ZLIB_CONST
#include <zlib.h>

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/os/file.h"
#include "base/text/byte_order.h"
#include "base/text/strings.h"

namespace lumeris::git {
namespace {

constexpr uint32_t FormatVersion = 2;  // Of packs and their indexes.
constexpr size_t HeadSize = 12;
constexpr uint8_t DifferenceType = 6;
/// Reading an object takes applying all differences that lead to it.
constexpr int MaxDifferences = 50;

// The size is that before compression. Its low four bits share the first byte with the type, and
// the highest bit says that more follows: type 3 and size 300 (0x12c) give bc 12.
void AppendHead(std::string& out, uint8_t type, size_t size) {
  const auto first = static_cast<uint8_t>(type << 4 | (size & 0xf));
  if (size <= 0xf) {
    out += static_cast<char>(first);
  } else {
    out += static_cast<char>(0x80 | first);
    text::AppendVarint(out, size >> 4);
  }
}

/// Seven bits to a byte, the highest first. All but the last count one less, so that each distance has one form.
void AppendDistance(std::string& out, size_t distance) {
  // For 300 the last byte is 300 & 0x7f = 2c; 300 >> 7 is 2, less one is 1, which gives 81. The
  // result is 81 2c.
  std::string reversed(1, static_cast<char>(distance & 0x7f));
  while ((distance >>= 7) != 0) {
    reversed += static_cast<char>(0x80 | (--distance & 0x7f));
  }
  out.append(reversed.rbegin(), reversed.rend());
}

void AppendCopy(std::string& out, size_t offset, size_t size) {
  constexpr size_t MaxSize = 0xffffff;
  // A size of 0 writes nothing. The offset must move on before the size shrinks, as both steps use
  // the old size.
  for (; size > 0; offset += std::min(size, MaxSize), size -= std::min(size, MaxSize)) {
    out += '\xff';  // Four bytes of the offset and three of the size follow.
    for (int shift = 0; shift < 32; shift += 8) {
      out += static_cast<char>(offset >> shift);
    }
    for (int shift = 0; shift < 24; shift += 8) {
      out += static_cast<char>(std::min(size, MaxSize) >> shift);
    }
  }
}

/// How to make the content from the earlier one.
std::string Difference(const Likeness& earlier, std::string_view content) {
  // Before and After must not overlap in either content. With Size 10, Before 4, After 3 and 12
  // new bytes: copy 4 from 0, insert bytes 4 to 8, copy 3 from 7.
  std::string difference;
  text::AppendVarint(difference, earlier.Size);
  text::AppendVarint(difference, content.size());
  AppendCopy(difference, 0, earlier.Before);
  // A set highest bit would mark a copy, so 300 bytes go in as 127, 127 and 46.
  constexpr size_t MaxInsertion = 0x7f;
  content.remove_suffix(earlier.After);
  content.remove_prefix(earlier.Before);
  while (!content.empty()) {
    const std::string_view part = content.substr(0, MaxInsertion);
    difference += static_cast<char>(part.size());
    difference += part;
    content.remove_prefix(part.size());
  }
  AppendCopy(difference, earlier.Size - earlier.After, earlier.After);
  return difference;
}

}  // namespace

/// Keeps its memory from one object to the next.
struct Pack::Compressor {
  Compressor() {
    if (const int code = deflateInit(&stream, Z_BEST_SPEED); code != Z_OK) {
      errors::Fail("cannot compress: %s", zError(code));
    }
  }
  Compressor(const Compressor&) = delete;
  Compressor& operator=(const Compressor&) = delete;
  ~Compressor() { deflateEnd(&stream); }

  void Append(std::string& out, std::string_view content) {
    const size_t before = out.size();
    stream.next_in = reinterpret_cast<const Bytef*>(content.data());
    stream.avail_in = static_cast<uInt>(content.size());
    // deflateBound leaves room for the whole output, so a single call must finish. The lambda
    // returns the length used, and the string is cut to it.
    out.resize_and_overwrite(before + deflateBound(&stream, content.size()), [&](char* bytes, size_t size) {
      stream.next_out = reinterpret_cast<Bytef*>(bytes + before);
      stream.avail_out = static_cast<uInt>(size - before);
      if (deflate(&stream, Z_FINISH) != Z_STREAM_END) {
        errors::Fail("cannot compress %d bytes", content.size());
      }
      return size - stream.avail_out;
    });
    deflateReset(&stream);
  }

  z_stream stream{};
};

Pack::Pack(std::string folder)
    : folder(std::move(folder)), compressor(std::make_unique<Compressor>()), data(HeadSize, '\0') {
  data.reserve(GoodSize + GoodSize / 8);  // Otherwise it would be copied as it grows. Only what is used takes memory.
}

Pack::~Pack() = default;

ObjectID Pack::Add(ObjectType type, std::string_view content, const Likeness& earlier) {
  constexpr std::string_view Names[] = {"", "commit", "tree", "blob"};
  crypto::Hasher hasher(crypto::Algorithm::Sha1);
  hasher.Update(text::Concat(Names[static_cast<size_t>(type)], " ", std::to_string(content.size())));
  hasher.Update(std::string_view("\0", 1));
  hasher.Update(content);
  ObjectID id = hasher.Sum();
  const auto [added, isNew] = entries.try_emplace(id);
  // The same object is stored once per pack; after Write it would be added anew.
  if (!isNew) {
    return id;
  }
  Entry& entry = added->second;
  entry.Offset = data.size();
  const auto base = entries.find(earlier.ID);
  if (base != entries.end() && base->second.Differences < MaxDifferences) {
    const std::string difference = Difference(earlier, content);
    entry.Differences = base->second.Differences + 1;
    AppendHead(data, DifferenceType, difference.size());
    AppendDistance(data, entry.Offset - base->second.Offset);
    compressor->Append(data, difference);
  } else {
    AppendHead(data, static_cast<uint8_t>(type), content.size());
    compressor->Append(data, content);
  }
  entry.Checksum = crypto::Crc32(std::string_view(data).substr(entry.Offset));
  return id;
}

Result<> Pack::Write() {
  if (entries.empty()) {
    return {};
  }
  std::string head = "PACK";
  text::AppendBigEndian(head, FormatVersion);
  text::AppendBigEndian(head, static_cast<uint32_t>(entries.size()));
  // Replaces 12 bytes by 12 (4 + 4 + 4), so the noted offsets stay right. It must precede the
  // digest, which covers the head.
  data.replace(0, HeadSize, head);
  const std::string checksum = crypto::Digest(crypto::Algorithm::Sha1, data);
  data += checksum;
  const std::string path = text::Concat(folder, "/pack-", crypto::HexEncode(checksum));
  TRY(os::WriteFile(path + ".pack", data, 0444));
  // Git looks for indexes, so this must appear last, and whole.
  TRY(os::WriteFile(path + ".new", Index(checksum), 0444));
  TRY(os::Rename(path + ".new", path + ".idx"));
  data.assign(HeadSize, '\0');
  entries.clear();
  return {};
}

std::string Pack::Index(std::string_view checksum) const {
  std::string index = "\377tOc";
  text::AppendBigEndian(index, FormatVersion);
  auto next = entries.begin();
  uint32_t count = 0;
  for (int first = 0; first <= 0xff; ++first) {  // How many ids begin with this byte or a lower one.
    // Counts right only if the entries come sorted by id. Ids beginning with 00, 00 and 02 give 2,
    // 2, 3, and 3 from there on. Without the cast, bytes from 0x80 on could be negative and never
    // match.
    for (; next != entries.end() && static_cast<uint8_t>(next->first[0]) == first; ++next) {
      ++count;
    }
    text::AppendBigEndian(index, count);
  }
  // The three tables share one order: the n-th id, checksum and offset belong together.
  for (const auto& [id, entry] : entries) {
    index += id;
  }
  for (const auto& [id, entry] : entries) {
    text::AppendBigEndian(index, entry.Checksum);
  }
  for (const auto& [id, entry] : entries) {
    // Git takes a set highest bit for a reference to a table of long offsets, which isn't written
    // here, so offsets must stay below 2 GiB.
    text::AppendBigEndian(index, static_cast<uint32_t>(entry.Offset));
  }
  index += checksum;
  return index + crypto::Digest(crypto::Algorithm::Sha1, index);
}

}  // namespace lumeris::git
