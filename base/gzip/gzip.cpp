/*
 * Wraps zlib's streaming calls as a writer that compresses and a reader that decompresses. Each
 * owns a zlib stream in its `State`, and data passes through chunks of 16 KiB, so memory doesn't
 * grow with the length of the stream. The writer must be closed to get a complete stream, while
 * the reader finds the end of each stream itself and goes on with the next. `Compress` and
 * `Decompress` run the two over strings.
 */
#include "base/gzip/gzip.h"

#define ZLIB_CONST
#include <zlib.h>

#include <algorithm>
#include <array>

namespace lumeris::gzip {
namespace {

// Adding 16 to the window bits is how zlib is told to use the gzip wrapper instead of its own.
constexpr int GzipWindowBits = MAX_WBITS + 16;
constexpr int DefaultMemoryLevel = 8;
constexpr size_t ChunkSize = 16 * 1024;
/// The library counts bytes in 32 bits.
constexpr size_t MaxSlice = 1 << 30;

// zlib keeps only the pointer, so the data must stay in place until it is used up. The size must
// fit in 32 bits, which callers ensure by slicing.
void SetInput(z_stream& stream, std::string_view data) {
  stream.next_in = reinterpret_cast<const Bytef*>(data.data());
  stream.avail_in = static_cast<uInt>(data.size());
}

void SetOutput(z_stream& stream, std::span<char> buffer) {
  stream.next_out = reinterpret_cast<Bytef*>(buffer.data());
  stream.avail_out = static_cast<uInt>(buffer.size());
}

void CheckStarted(int code) {
  if (code != Z_OK) {
    errors::Fail("gzip: cannot start: %s", zError(code));
  }
}

}  // namespace

struct Writer::State {
  State() {
    CheckStarted(deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, GzipWindowBits, DefaultMemoryLevel,
                              Z_DEFAULT_STRATEGY));
  }
  // zlib's internal state points back to its `z_stream`, so a copy would be unusable, and both
  // would free the same memory.
  State(const State&) = delete;
  State& operator=(const State&) = delete;
  ~State() { deflateEnd(&stream); }

  // The zeroed allocator fields make zlib use its default allocator, so they must be set before
  // the stream is started.
  z_stream stream{};
};

Writer::Writer(io::Writer& target) : target(target), state(std::make_unique<State>()) {}

Writer::~Writer() = default;

Result<> Writer::Write(std::string_view data) {
  for (size_t start = 0; start < data.size(); start += MaxSlice) {
    TRY(Deflate(data.substr(start, MaxSlice), Z_NO_FLUSH));
  }
  return {};
}

Result<> Writer::Flush() {
  return Deflate({}, Z_SYNC_FLUSH);
}

Result<> Writer::Close() {
  if (!state) {
    return {};
  }
  Result<> finished = Deflate({}, Z_FINISH);
  // The state goes even if the last write failed, so closing again returns success without writing
  // a second ending.
  state.reset();
  return finished;
}

Result<> Writer::Deflate(std::string_view data, int flushMode) {
  if (!state) {
    return errors::New("gzip: the stream is closed");
  }
  z_stream& stream = state->stream;
  SetInput(stream, data);
  // Room left in the chunk is the sign that zlib has used all input and has no output waiting.
  // With 40000 bytes to pass on, the rounds give 16384, 16384 and 7232. If the output ends exactly
  // with a chunk, one more round produces nothing; zlib then reports `Z_BUF_ERROR`, which is
  // harmless here.
  do {
    std::array<char, ChunkSize> chunk;
    SetOutput(stream, chunk);
    deflate(&stream, flushMode);
    if (const size_t produced = chunk.size() - stream.avail_out; produced > 0) {
      TRY(target.Write({chunk.data(), produced}));
    }
  } while (stream.avail_out == 0);
  return {};
}

struct Reader::State {
  explicit State(Format format) {
    CheckStarted(inflateInit2(&stream, format == Format::Gzip ? GzipWindowBits : MAX_WBITS));
  }
  State(const State&) = delete;
  State& operator=(const State&) = delete;
  ~State() { inflateEnd(&stream); }

  z_stream stream{};
  // Lives here and not in `Read` because zlib may still have unused input in it when a call
  // returns.
  std::array<char, ChunkSize> input;
  // Starts as false, so that an empty source counts as cut short and not as zero streams.
  bool betweenStreams = false;
  /// The last call filled its buffer, so there may be more output without more input.
  bool outputPending = false;
};

Reader::Reader(io::Reader& source, Format format) : source(source), state(std::make_unique<State>(format)) {}

Reader::~Reader() = default;

Result<size_t> Reader::Read(std::span<char> buffer) {
  z_stream& stream = state->stream;
  const size_t room = std::min(buffer.size(), MaxSlice);
  SetOutput(stream, buffer.first(room));
  // Goes on until there is at least one byte, because returning 0 would mean the end. Headers and
  // trailers use up input without giving any output.
  while (stream.avail_out == room) {
    if (stream.avail_in == 0 && !state->outputPending) {
      const size_t received = TRY(source.Read(state->input));
      if (received == 0) {
        // The source may only end right after a complete stream.
        return state->betweenStreams ? Result<size_t>(0) : io::ErrUnexpectedEOF;
      }
      SetInput(stream, {state->input.data(), received});
    }
    const int code = inflate(&stream, Z_NO_FLUSH);
    // `Z_BUF_ERROR` only means that no progress was possible, as when output was thought to be
    // pending but there was none. The next round then reads more input.
    if (code != Z_OK && code != Z_BUF_ERROR && code != Z_STREAM_END) {
      return errors::Format("%w: %s", ErrCorrupt, stream.msg != nullptr ? stream.msg : zError(code));
    }
    state->betweenStreams = code == Z_STREAM_END;
    state->outputPending = stream.avail_out == 0 && !state->betweenStreams;
    if (state->betweenStreams) {
      // Resetting leaves the unused input in place, so bytes after the end of a stream are read as
      // the start of another.
      inflateReset(&stream);
    }
  }
  return room - stream.avail_out;
}

std::string Compress(std::string_view data) {
  io::StringWriter compressed;
  Writer writer(compressed);
  MUST(writer.Write(data));
  // The end of the stream is only written here, so the text must not be taken earlier.
  MUST(writer.Close());
  return std::move(compressed.Text);
}

Result<std::string> Decompress(std::string compressed, size_t limit, Format format) {
  io::StringReader source(std::move(compressed));
  Reader reader(source, format);
  return io::ReadAll(reader, limit);
}

}  // namespace lumeris::gzip
