// Nothing in a file is believed. Every FlatBuffer is verified and every batch is checked against the file before the
// first cell is made.

#include <cstring>
#include <optional>

#include "base/json/json.h"
#include "plugin-sdk/data/arrow.h"
#include "plugin-sdk/data/arrow_ipc_generated.h"
#include "plugin-sdk/data/arrow_layout.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::data {
namespace {

using KeyValues = flatbuffers::Vector<flatbuffers::Offset<ipc::KeyValue>>;

// The key in a field's metadata that marks an extension type; its mere presence makes PlainTypeOf
// refuse the field.
constexpr std::string_view ExtensionKey = "ARROW:extension:name";

Error Malformed(std::string_view fault) {
  return errors::Format("arrow: malformed file: %s", fault);
}

/// A file promises no alignment.
template <class T>
T Load(const void* items, size_t index) {
  T item;
  std::memcpy(&item, static_cast<const char*>(items) + index * sizeof(T), sizeof(T));
  return item;
}

// Bits count from the lowest of each byte: index 10 is bit 2 of byte 1. The caller must have
// checked that the bitmap reaches that far.
bool BitAt(std::string_view bitmap, size_t index) {
  return (static_cast<unsigned char>(bitmap[index / 8]) >> index % 8 & 1) != 0;
}

/// The verifier does not check the alignment of the structs in a list, so they are copied out.
template <class Struct>
std::vector<Struct> StructsOf(const flatbuffers::Vector<const Struct*>* list) {
  std::vector<Struct> structs;
  // VectorLength is 0 for a null list, so a list that the file leaves out reads as an empty one.
  for (size_t i = 0; i < flatbuffers::VectorLength(list); ++i) {
    structs.push_back(Load<Struct>(list->Data(), i));
  }
  return structs;
}

/// Hands out parts of some bytes, but no more bytes in all than there are. Parts that overlap would else let a small
/// file decode to any size.
class Allowance {
 public:
  explicit Allowance(std::string_view whole) : whole(whole), left(whole.size()) {}

  Result<std::string_view> Take(int64_t offset, int64_t length) {
    // The length is compared with what remains after the offset, since the sum of the two could
    // overflow. Of 100 bytes, offset 90 with length 20 fails, as 20 > 10.
    if (offset < 0 || length < 0 || offset > std::ssize(whole) || length > std::ssize(whole) - offset) {
      return Malformed("a part lies outside of its bounds");
    }
    return Count(whole.substr(offset, length));
  }

  /// For a part that is known to be within bounds.
  Result<std::string_view> Count(std::string_view part) {
    // Only sizes are added up, not places. Of 100 bytes, a first part of 60 leaves 40, so a second
    // of 60 must overlap it and fails.
    if (part.size() > left) {
      return Malformed("its parts overlap");
    }
    left -= part.size();
    return part;
  }

 private:
  std::string_view whole;
  size_t left;
};

/// A verified FlatBuffer of a supported version, in aligned memory of its own.
template <class Root>
class Verified {
 public:
  static Result<Verified> From(std::string_view bytes) {
    if (bytes.size() < sizeof(flatbuffers::uoffset_t) || bytes.size() >= FLATBUFFERS_MAX_BUFFER_SIZE) {
      return Malformed("invalid size of metadata");
    }
    Verified copy;
    // One word more than the whole ones, which makes room for a remainder: 12 bytes get 2 words,
    // and 16 get 3. Words of 64 bits give the alignment that the verifier and the accessors
    // expect.
    copy.words.resize(bytes.size() / sizeof(uint64_t) + 1);
    std::memcpy(copy.words.data(), bytes.data(), bytes.size());

    // A table takes four bytes at least. The limit keeps tables that are referred to again and again from costing time.
    flatbuffers::Verifier::Options limits;
    limits.max_tables = static_cast<flatbuffers::uoffset_t>(bytes.size() / 4);
    flatbuffers::Verifier verifier(reinterpret_cast<const uint8_t*>(copy.words.data()), bytes.size(), limits);
    if (!verifier.VerifyBuffer<Root>(nullptr)) {
      return Malformed("invalid metadata");
    }
    if (copy->version() != ipc::MetadataVersion::V4 && copy->version() != ipc::MetadataVersion::V5) {
      // The enumeration counts from 0, so V4 has the value 3; adding 1 gives the number for the
      // message.
      return errors::Format("arrow: unsupported metadata version V%d", static_cast<int>(copy->version()) + 1);
    }
    return copy;
  }

  // What is reached through this points into `words`, so it must not be used after this object is
  // gone.
  const Root* operator->() const { return flatbuffers::GetRoot<Root>(words.data()); }

 private:
  std::vector<uint64_t> words;
};

// The file ends with the footer, its length in 4 bytes, and 6 bytes of magic. In a file of 1000
// bytes the length stands at 990; if it is 200, the footer is bytes 790 to 989. It may not reach
// into the first 8 bytes, which hold the opening magic and its padding.
Result<std::string_view> FooterBytes(std::string_view file) {
  constexpr size_t Head = 8;
  constexpr size_t Tail = sizeof(uint32_t) + ipc::Magic.size();
  if (file.size() < Head + Tail || !file.starts_with(ipc::Magic) || !file.ends_with(ipc::Magic)) {
    return errors::New("arrow: not an Arrow file, or one that is cut off");
  }
  const size_t end = file.size() - Tail;
  const auto length = Load<uint32_t>(file.data() + end, 0);
  if (length > end - Head) {
    return Malformed("the footer is longer than the file");
  }
  return file.substr(end - length, length);
}

// The schema.

std::string_view TextOf(const flatbuffers::String* text) {
  return text != nullptr ? std::string_view(text->c_str(), text->size()) : "";
}

// The first entry with the key wins. No entry gives nullopt, which callers can tell from an entry
// with an empty value.
std::optional<std::string_view> FindValue(const KeyValues* metadata, std::string_view key) {
  for (size_t i = 0; i < flatbuffers::VectorLength(metadata); ++i) {
    if (TextOf(metadata->Get(i)->key()) == key) {
      return TextOf(metadata->Get(i)->value());
    }
  }
  return std::nullopt;
}

Error Unsupported(std::string_view identifier) {
  return errors::Format("unsupported conversion from arrow to sdk type for arrow type %v", identifier);
}

Result<FieldType> IntegerType(const ipc::Int& type) {
  switch (type.bit_width()) {
    case 8:
      return type.is_signed() ? types::Int8 : types::Uint8;
    case 16:
      return type.is_signed() ? types::Int16 : types::Uint16;
    case 32:
      return type.is_signed() ? types::Int32 : types::Uint32;
    case 64:
      return type.is_signed() ? types::Int64 : types::Uint64;
    default:
      return Malformed("invalid width of an integer");
  }
}

Result<FieldType> FloatType(const ipc::FloatingPoint& type) {
  switch (type.precision()) {
    case ipc::Precision::Half:
      return Unsupported("FLOAT16");
    case ipc::Precision::Single:
      return types::Float32;
    case ipc::Precision::Double:
      return types::Float64;
  }
  // Reached when the file holds a number that the enumeration does not name; the verifier does not
  // look at such values.
  return Malformed("invalid precision of a float");
}

/// The identifier of a type that no field can hold.
std::string IdentifierOf(const ipc::Field& field) {
  switch (field.type_type()) {
    case ipc::Type::Null:
      return "NULL";
    case ipc::Type::Decimal:
      return text::Format("DECIMAL%d", field.type_as_Decimal()->bit_width());
    case ipc::Type::Date:
      return field.type_as_Date()->unit() == ipc::DateUnit::Day ? "DATE32" : "DATE64";
    case ipc::Type::TimeOfDay:
      return text::Format("TIME%d", field.type_as_TimeOfDay()->bit_width());
    case ipc::Type::Interval:
      switch (field.type_as_Interval()->unit()) {
        case ipc::IntervalUnit::YearMonth:
          return "INTERVAL_MONTHS";
        case ipc::IntervalUnit::DayTime:
          return "INTERVAL_DAY_TIME";
        default:
          return "INTERVAL_MONTH_DAY_NANO";
      }
    case ipc::Type::List:
      return "LIST";
    case ipc::Type::Struct:
      return "STRUCT";
    case ipc::Type::Union:
      return field.type_as_Union()->mode() == ipc::UnionMode::Sparse ? "SPARSE_UNION" : "DENSE_UNION";
    case ipc::Type::FixedSizeBinary:
      return "FIXED_SIZE_BINARY";
    case ipc::Type::FixedSizeList:
      return "FIXED_SIZE_LIST";
    case ipc::Type::Map:
      return "MAP";
    case ipc::Type::Duration:
      return "DURATION";
    case ipc::Type::LargeBinary:
      return "LARGE_BINARY";
    case ipc::Type::LargeUtf8:
      return "LARGE_STRING";
    case ipc::Type::LargeList:
      return "LARGE_LIST";
    default:
      return text::Format("number %d", static_cast<int>(field.type_type()));
  }
}

Result<FieldType> PlainTypeOf(const ipc::Field& field) {
  // Checked first, since a field with a dictionary or an extension has the type of the values behind it.
  if (field.dictionary() != nullptr) {
    return Unsupported("DICTIONARY");
  }
  if (FindValue(field.custom_metadata(), ExtensionKey)) {
    return Unsupported("EXTENSION");
  }
  // A union may be absent in a valid FlatBuffer. The cases below dereference its table, so this
  // test must come before them.
  if (field.type() == nullptr) {
    return Malformed("a field has no type");
  }
  switch (field.type_type()) {
    case ipc::Type::Int:
      return IntegerType(*field.type_as_Int());
    case ipc::Type::FloatingPoint:
      return FloatType(*field.type_as_FloatingPoint());
    case ipc::Type::Utf8:
      return types::String;
    case ipc::Type::Bool:
      return types::Bool;
    case ipc::Type::Timestamp:
      return types::Time;
    case ipc::Type::Binary:
      return types::JSON;
    default:
      return Unsupported(IdentifierOf(field));
  }
}

Result<int64_t> TicksPerSecond(const ipc::Timestamp& type) {
  switch (type.unit()) {
    case ipc::TimeUnit::Second:
      return 1;
    case ipc::TimeUnit::Millisecond:
      return 1'000;
    case ipc::TimeUnit::Microsecond:
      return 1'000'000;
    case ipc::TimeUnit::Nanosecond:
      return 1'000'000'000;
  }
  return Malformed("invalid unit of time");
}

/// The checked buffers of one column in one batch.
struct Chunk {
  // The same for each column of a batch, as AddChunks checks.
  size_t Rows = 0;
  std::string_view Validity;  ///< Empty when no row is null.
  // The cells, or for elements of variable length the offsets into `Texts`.
  std::string_view Values;
  std::string_view Texts;
};

/// A field without rows, and what the file has for it.
struct Column {
  FieldPtr Target;
  int64_t TicksPerSecond = 0;  ///< Of a time field.
  // One for each batch, in the footer's order, which becomes the order of the rows. The views
  // point into the file's bytes.
  std::vector<Chunk> Chunks;
};

// Many fields may refer to one and the same string in the footer. Each use of a name, labels or
// config is therefore counted against `texts`, which the fields share, so that together they
// cannot decode more text than the footer has bytes.
Result<Column> ColumnFor(const ipc::Field& described, Allowance& texts) {
  std::optional<Labels> labels;
  if (const auto written = FindValue(described.custom_metadata(), ipc::LabelsKey)) {
    TRY(json::Unmarshal(TRY(texts.Count(*written)), labels));
  }
  std::shared_ptr<FieldConfig> config;
  if (const auto written = FindValue(described.custom_metadata(), ipc::ConfigKey)) {
    config = std::make_shared<FieldConfig>();
    TRY(json::Unmarshal(TRY(texts.Count(*written)), *config));
  }
  const FieldType plain = TRY(PlainTypeOf(described));

  // The flag decides the type of the cells. Fill later heeds the validity bitmap only if the type
  // chosen here is nullable.
  Column column{.Target = NewFieldFromFieldType(described.nullable() ? plain.NullableType() : plain, 0)};
  column.Target->Name = TRY(texts.Count(TextOf(described.name())));
  column.Target->Labels = std::move(labels);
  column.Target->Config = std::move(config);
  if (plain.Time()) {
    column.TicksPerSecond = TRY(TicksPerSecond(*described.type_as_Timestamp()));
  }
  return column;
}

// A missing name or refId reads as an empty one. These texts are not counted as those of the
// fields are, since each is read just once.
Result<FramePtr> FrameWithoutFields(const ipc::Schema& schema) {
  FramePtr frame = NewFrame(std::string(FindValue(schema.custom_metadata(), ipc::NameKey).value_or("")));
  frame->RefID = FindValue(schema.custom_metadata(), ipc::RefIDKey).value_or("");
  if (const auto written = FindValue(schema.custom_metadata(), ipc::MetaKey)) {
    frame->SetMeta(TRY(FrameMetaFromJSON(*written)));
  }
  return frame;
}

// The batches.

Result<> CheckOffsets(const Chunk& chunk) {
  // Starting at 0 also refuses a negative first offset. With 3 rows and 5 bytes of text, the four
  // offsets 0, 3, 3, 5 pass and give texts of 3, 0 and 2 bytes. ElementAt relies on this when it
  // cuts the texts without further tests.
  int32_t previous = 0;
  for (size_t i = 0; i <= chunk.Rows; ++i) {
    const auto offset = Load<int32_t>(chunk.Values.data(), i);
    if (offset < previous || offset > std::ssize(chunk.Texts)) {
      return Malformed("the offsets of texts are out of order or out of bounds");
    }
    previous = offset;
  }
  return {};
}

/// Deals out the buffers of a batch to its columns, in order.
class BatchBuffers {
 public:
  BatchBuffers(const ipc::RecordBatch& batch, std::string_view body) : places(StructsOf(batch.buffers())), body(body) {}

  bool AllTaken() const { return taken == places.size(); }

  // Takes two buffers, or three for elements of variable length, and checks that they hold enough
  // for the column's rows. The node's length must not be negative, which AddChunks tests
  // beforehand.
  template <Element E>
  Result<Chunk> TakeChunk(const ipc::FieldNode& node) {
    Chunk chunk{.Rows = static_cast<size_t>(node.length())};
    chunk.Validity = TRY(Take());
    chunk.Values = TRY(Take());
    if constexpr (ipc::VariableLength<E>) {
      chunk.Texts = TRY(Take());
    }
    // Comes after the buffers are taken, or the next column would get them. Without rows nothing
    // is read from them, so even the one offset that a text column would have may be missing.
    if (chunk.Rows == 0) {
      return chunk;
    }
    // The first test keeps the sizes below from overflowing.
    if (chunk.Rows / 8 > chunk.Values.size() || chunk.Values.size() < ipc::ValuesSize<E>(chunk.Rows)) {
      return Malformed("a column has fewer values than rows");
    }
    // No bitmap is fine if the column counts no nulls. One that is present must cover the rows
    // even then, because Fill reads it regardless of the count: 10 rows need 2 bytes.
    if ((node.null_count() > 0 || !chunk.Validity.empty()) && chunk.Validity.size() < ipc::BitmapSize(chunk.Rows)) {
      return Malformed("a column has fewer validity bits than rows");
    }
    if constexpr (ipc::VariableLength<E>) {
      TRY(CheckOffsets(chunk));
    }
    return chunk;
  }

 private:
  Result<std::string_view> Take() {
    if (AllTaken()) {
      return Malformed("a batch has too few buffers");
    }
    const ipc::Buffer& place = places[taken++];
    return body.Take(place.offset(), place.length());
  }

  std::vector<ipc::Buffer> places;
  size_t taken = 0;
  Allowance body;
};

// Adds one chunk to each column or fails. After a failure some columns may already have theirs, so
// the caller must give up the whole frame.
Result<> AddChunks(const ipc::RecordBatch& batch, std::string_view body, std::vector<Column>& columns) {
  if (batch.compression() != nullptr) {
    return errors::New("arrow: compressed batches are not supported");
  }
  const std::vector<ipc::FieldNode> nodes = StructsOf(batch.nodes());
  if (batch.length() < 0 || nodes.size() != columns.size()) {
    return Malformed("a batch does not fit the schema");
  }
  BatchBuffers buffers(batch, body);
  for (size_t i = 0; i < nodes.size(); ++i) {
    const ipc::FieldNode& node = nodes[i];
    // Holding each column to the batch's length keeps the fields of the frame equally long.
    if (node.length() != batch.length() || node.null_count() < 0 || node.null_count() > node.length()) {
      return Malformed("the counts of a column do not fit its batch");
    }
    // The column's own type, found from the schema, decides how many buffers are taken and how
    // large they must be; the batch itself does not name types.
    const auto take = [&]<class E>() { return buffers.TakeChunk<E>(node); };
    columns[i].Chunks.push_back(TRY(VisitElementType(columns[i].Target->Type(), take)));
  }
  // A buffer left over means that batch and schema disagree about the columns, so those dealt out
  // may have gone to the wrong ones.
  if (!buffers.AllTaken()) {
    return Malformed("a batch has too many buffers");
  }
  return {};
}

Result<Verified<ipc::Message>> MessageIn(std::string_view framed) {
  // Older writers have no such mark.
  if (framed.starts_with(ipc::ContinuationMark)) {
    framed.remove_prefix(ipc::ContinuationMark.size());
  }
  if (framed.size() < sizeof(int32_t)) {
    return Malformed("a message is cut off");
  }
  // The length is signed, and Take refuses a negative one. With the mark, a message of 248 bytes
  // takes up 256: the mark, the length, then the FlatBuffer with its padding.
  return Verified<ipc::Message>::From(TRY(Allowance(framed).Take(sizeof(int32_t), Load<int32_t>(framed.data(), 0))));
}

Result<> AddBatch(const ipc::Block& block, Allowance& file, std::vector<Column>& columns) {
  const std::string_view framed = TRY(file.Take(block.offset(), block.metadata_length()));
  // The sum cannot overflow, since the line above has shown that the offset and the length lie
  // within the file.
  const std::string_view body = TRY(file.Take(block.offset() + block.metadata_length(), block.body_length()));
  const Verified<ipc::Message> message = TRY(MessageIn(framed));
  const ipc::RecordBatch* batch = message->header_as_RecordBatch();
  // The accessor gives null for another kind of message. The length of the body stands both in the
  // message and in the footer, and the two must agree.
  if (batch == nullptr || message->body_length() != block.body_length()) {
    return Malformed("a message is not the batch that the footer names");
  }
  return AddChunks(*batch, body, columns);
}

// The cells.

/// A count that its unit would put outside the years 1 to 9999 comes from a peer that mislabels its nanoseconds.
Time TimeOf(int64_t ticks, int64_t perSecond) {
  constexpr int64_t Nanoseconds = 1'000'000'000;
  constexpr int64_t StartOfYear1 = Time().Unix();
  constexpr int64_t StartOfYear10000 = 253'402'300'800;
  // Nanoseconds are tested first because the bounds multiplied by 10^9 would overflow 64 bits;
  // with the coarser units they fit.
  if (perSecond == Nanoseconds || ticks < StartOfYear1 * perSecond || ticks >= StartOfYear10000 * perSecond) {
    return Time::FromUnixNano(ticks);
  }
  // 1500 ticks at 1000 per second become 1 second and 500 * 1'000'000 nanoseconds. For negative
  // ticks both parts are negative or zero, so their sum is still exact.
  return Time::FromUnix(ticks / perSecond, ticks % perSecond * (Nanoseconds / perSecond));
}

template <Element E>
E ElementAt(const Column& column, const Chunk& chunk, size_t row) {
  if constexpr (ipc::VariableLength<E>) {
    // A text runs from its own offset to that of the next row, which exists for the last row too,
    // as there is one offset more than there are rows.
    const auto start = Load<int32_t>(chunk.Values.data(), row);
    return E(std::string(chunk.Texts.substr(start, Load<int32_t>(chunk.Values.data(), row + 1) - start)));
  } else if constexpr (std::same_as<E, bool>) {
    return BitAt(chunk.Values, row);
  } else if constexpr (std::same_as<E, Time>) {
    return TimeOf(Load<int64_t>(chunk.Values.data(), row), column.TicksPerSecond);
  } else {
    return Load<E>(chunk.Values.data(), row);
  }
}

template <Cell C>
void Fill(TypedVector<C>& vector, const Column& column) {
  // The rows are summed over the batches first, so that the vector reserves its room once.
  size_t rows = 0;
  for (const Chunk& chunk : column.Chunks) {
    rows += chunk.Rows;
  }
  vector.Reserve(static_cast<int64_t>(rows));
  for (const Chunk& chunk : column.Chunks) {
    // In a column that is not nullable the bitmap is ignored, and a row marked as null gets
    // whatever value is stored for it.
    const bool hasNulls = TypedVector<C>::Nullable && !chunk.Validity.empty();
    for (size_t row = 0; row < chunk.Rows; ++row) {
      if (hasNulls && !BitAt(chunk.Validity, row)) {
        vector.PushNull();
      } else {
        vector.Push(ElementAt<ElementOf<C>>(column, chunk, row));
      }
    }
  }
}

}  // namespace

// The schema and the batches are those that the footer names: not every writer begins with a schema message.
Result<FramePtr> UnmarshalArrowFrame(std::string_view file) {
  const std::string_view footerBytes = TRY(FooterBytes(file));
  // Must stay alive through the function: the schema, its fields and the list of batches point
  // into it.
  const Verified<ipc::Footer> footer = TRY(Verified<ipc::Footer>::From(footerBytes));
  const ipc::Schema* schema = footer->schema();
  if (schema == nullptr) {
    return Malformed("it has no schema");
  }
  if (schema->endianness() != ipc::Endianness::Little) {
    return errors::New("arrow: big-endian files are not supported");
  }

  FramePtr frame = TRY(FrameWithoutFields(*schema));
  std::vector<Column> columns;
  Allowance texts(footerBytes);
  for (size_t i = 0; i < flatbuffers::VectorLength(schema->fields()); ++i) {
    columns.push_back(TRY(ColumnFor(*schema->fields()->Get(i), texts)));
  }

  // Covers the file from its start up to the footer and is shared by the batches. A footer that
  // names the same batch twice thus runs out of bytes instead of doubling the rows.
  Allowance beforeFooter({file.data(), footerBytes.data()});
  for (const ipc::Block& block : StructsOf(footer->record_batches())) {
    TRY(AddBatch(block, beforeFooter, columns));
  }
  // Cells are made only now that each batch has passed its checks. A fault in the last batch
  // therefore costs no decoding of the earlier ones, and Fill and ElementAt need no way to fail.
  for (const Column& column : columns) {
    column.Target->Visit([&](auto& vector) { Fill(vector, column); });
    frame->Fields.push_back(column.Target);
  }
  return frame;
}

}  // namespace lumeris::data
