/*
 * Writes a frame as an Arrow IPC file held in a string. MarshalArrow first lets SchemaWriter turn
 * the metadata into JSON and BatchWriter measure the columns, so that whatever can fail does so
 * before cells are written. The file then grows in order: magic, schema message, batch message,
 * body and trailer. The trailer is built before the body is filled, since it depends on positions
 * and sizes alone, and so the string can get its final size at once. Both writers keep a reference
 * to the frame, which must outlive them and stay unchanged between measuring and filling.
 */
#include <algorithm>
#include <cstring>
#include <limits>

#include "base/json/json.h"
#include "base/text/byte_order.h"
#include "plugin-sdk/data/arrow.h"
#include "plugin-sdk/data/arrow_ipc_generated.h"
#include "plugin-sdk/data/arrow_layout.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::data {
namespace {

using Builder = flatbuffers::FlatBufferBuilder;
using flatbuffers::Offset;

__extension__ using Int128 = __int128;

// Rounds up to a multiple of 8: 0 stays 0, 6 becomes 8 and 9 becomes 16.
constexpr size_t Padded(size_t size) {
  return (size + 7) / 8 * 8;
}

/// Keys and values, the keys ascending.
using Metadata = std::vector<std::pair<std::string_view, std::string>>;

// Nothing sorts the entries later, so the order of these appends is what keeps the keys ascending.
// A new key has to be put in its place. Config and labels are left out when absent, but the name
// is written even when empty.
Result<Metadata> MetadataOf(const Field& field) {
  Metadata metadata;
  if (field.Config) {
    metadata.emplace_back(ipc::ConfigKey, TRY(json::Marshal(*field.Config)));
  }
  if (field.Labels) {
    // Unlike in frame JSON, labels are escaped for HTML here.
    metadata.emplace_back(ipc::LabelsKey, TRY(json::Writer().Raw(field.Labels->MarshalJSON()).Finish()));
  }
  metadata.emplace_back(ipc::NameKey, field.Name);
  return metadata;
}

Result<Metadata> MetadataOf(const Frame& frame) {
  Metadata metadata;
  if (frame.Meta) {
    metadata.emplace_back(ipc::MetaKey, TRY(json::Marshal(*frame.Meta)));
  }
  metadata.emplace_back(ipc::NameKey, frame.Name);
  metadata.emplace_back(ipc::RefIDKey, frame.RefID);
  return metadata;
}

// Each part is built in a statement of its own, since the bytes would else depend on the order of arguments.
auto BuildMetadata(Builder& builder, const Metadata& metadata) {
  std::vector<Offset<ipc::KeyValue>> entries;
  for (const auto& [key, value] : metadata) {
    // A FlatBuffer cannot take a string while a table is open, so key and value are both finished
    // before their entry is begun.
    const auto builtKey = builder.CreateString(key.data(), key.size());
    entries.push_back(ipc::CreateKeyValue(builder, builtKey, builder.CreateString(value)));
  }
  return builder.CreateVector(entries);
}

template <Element E>
std::pair<ipc::Type, Offset<void>> BuildType(Builder& builder) {
  // bool is an integral type too, so it must be caught before the next branch, which would declare
  // it an unsigned integer of 8 bits.
  if constexpr (std::same_as<E, bool>) {
    return {ipc::Type::Bool, ipc::CreateUnread(builder).Union()};
  } else if constexpr (std::integral<E>) {
    // The width is in bits: int16_t gives 16 and signed.
    return {ipc::Type::Int, ipc::CreateInt(builder, 8 * sizeof(E), std::is_signed_v<E>).Union()};
  } else if constexpr (std::floating_point<E>) {
    const ipc::Precision precision = std::same_as<E, float> ? ipc::Precision::Single : ipc::Precision::Double;
    return {ipc::Type::FloatingPoint, ipc::CreateFloatingPoint(builder, precision).Union()};
  } else if constexpr (std::same_as<E, Time>) {
    return {ipc::Type::Timestamp, ipc::CreateTimestamp(builder, ipc::TimeUnit::Nanosecond).Union()};
  } else {
    return {std::same_as<E, std::string> ? ipc::Type::Utf8 : ipc::Type::Binary, ipc::CreateUnread(builder).Union()};
  }
}

Offset<ipc::Field> BuildField(Builder& builder, const Field& field, const Metadata& metadata) {
  const auto name = builder.CreateString(field.Name);
  // The element type is known only at run time, so the visitor picks the matching BuildType. It
  // yields the tag of the union and the table that belongs to it, which have to agree.
  const auto [kind, type] = VisitElementType(field.Type(), [&]<class E>() { return BuildType<E>(builder); });
  // Some readers refuse a field without this list.
  const auto children = builder.CreateVector(std::vector<Offset<ipc::Unread>>());
  return ipc::CreateField(builder, name, field.Nullable(), kind, type, 0, children, BuildMetadata(builder, metadata));
}

/// A file holds the schema twice: as its first message and in its footer.
class SchemaWriter {
 public:
  // The metadata is marshaled here, once, so that Build cannot fail and gives the same schema for
  // the message and for the footer.
  static Result<SchemaWriter> For(const Frame& frame) {
    SchemaWriter schema(frame);
    for (const FieldPtr& field : frame.Fields) {
      schema.ofFields.push_back(TRY(MetadataOf(*field)));
    }
    schema.ofFrame = TRY(MetadataOf(frame));
    return schema;
  }

  Offset<ipc::Schema> Build(Builder& builder) const {
    std::vector<Offset<ipc::Field>> fields;
    for (size_t i = 0; i < ofFields.size(); ++i) {
      fields.push_back(BuildField(builder, *frame.Fields[i], ofFields[i]));
    }
    const auto builtFields = builder.CreateVector(fields);
    return ipc::CreateSchema(builder, ipc::Endianness::Little, builtFields, BuildMetadata(builder, ofFrame));
  }

 private:
  explicit SchemaWriter(const Frame& frame) : frame(frame) {}

  const Frame& frame;
  // Entry i belongs to field i of the frame.
  std::vector<Metadata> ofFields;
  Metadata ofFrame;
};

// With the overload below, strings and raw documents look alike to Measure and FillTexts, which
// take their bytes without checking them.
std::string_view BytesOf(const std::string& text) {
  return text;
}

std::string_view BytesOf(const RawMessage& document) {
  return document.String();
}

int64_t ClampedNanoseconds(const Time& time) {
  using Limits = std::numeric_limits<int64_t>;
  // The product needs 128 bits: the last day of 9999 begins at 253402214400 seconds, about 2.5e20
  // nanoseconds, while int64_t ends near 9.2e18. Clamping has to come before the cast, which would
  // otherwise wrap.
  const Int128 exact = Int128{time.Unix()} * 1'000'000'000 + time.Nanosecond();
  return static_cast<int64_t>(std::clamp<Int128>(exact, Limits::min(), Limits::max()));
}

template <class Number>
void Store(char* buffer, size_t index, Number number) {
  // Copying bytes needs no aligned address, and the buffer is merely an array of char.
  std::memcpy(buffer + index * sizeof(Number), &number, sizeof(Number));
}

void SetBit(char* bitmap, size_t index) {
  // Rows fill a byte from its lowest bit: row 10 is bit 2 of byte 1, or 0x04. Bits are set but
  // never cleared, so the bitmap must start as zeros.
  bitmap[index / 8] = static_cast<char>(bitmap[index / 8] | 1 << index % 8);
}

/// The one batch of a frame. Its buffers are measured first, so that the cells go straight into the file.
class BatchWriter {
 public:
  static Result<BatchWriter> For(const Frame& frame) {
    BatchWriter batch(frame);
    for (const FieldPtr& field : frame.Fields) {
      // Columns are measured in the order of the fields, and Fill relies on finding their buffers
      // in that same order.
      TRY(field->Visit([&](const auto& vector) { return batch.Measure(vector.Cells()); }));
    }
    return batch;
  }

  size_t BodySize() const { return bodySize; }

  Offset<ipc::RecordBatch> Build(Builder& builder) const {
    const auto builtNodes = builder.CreateVectorOfStructs(nodes);
    return ipc::CreateRecordBatch(builder, frame.Rows(), builtNodes, builder.CreateVectorOfStructs(buffers));
  }

  /// `body` is all zeros, and so the padding and the slots of nulls stay.
  void Fill(char* body) const {
    // The list has no marks between columns, so this pointer is handed from one column to the
    // next, each moving it past its own buffers.
    const ipc::Buffer* next = buffers.data();
    for (const FieldPtr& field : frame.Fields) {
      field->Visit([&](const auto& vector) { next = FillColumn(vector.Cells(), body, next); });
    }
  }

 private:
  explicit BatchWriter(const Frame& frame) : frame(frame) {}

  void AddBuffer(size_t size) {
    // The exact size is recorded, but the next buffer starts after the padding. Sizes of 1, 12 and
    // 2 get the offsets 0, 8 and 24 and make a body of 32 bytes.
    buffers.emplace_back(bodySize, size);
    bodySize += Padded(size);
  }

  template <Cell C>
  Result<> Measure(std::span<const C> cells) {
    using E = ElementOf<C>;
    size_t nulls = 0;
    size_t textSize = 0;
    for (const C& cell : cells) {
      if (const E* element = ElementIn(cell); element == nullptr) {
        ++nulls;
      } else if constexpr (ipc::VariableLength<E>) {
        textSize += BytesOf(*element).size();
      }
    }
    // Offsets into the texts are stored as int32_t, and the last one equals the total size. This
    // check is what lets FillTexts cast without loss.
    if (textSize > std::numeric_limits<int32_t>::max()) {
      // The node of this column is not added yet, so the number of nodes is the index of the
      // field.
      return errors::Format("arrow: field %d holds %d bytes, and a column at most 2 GiB", nodes.size(), textSize);
    }
    nodes.emplace_back(cells.size(), nulls);
    // A column without nulls still gets a validity buffer, of length 0, so that the places of the
    // other buffers do not shift.
    AddBuffer(nulls > 0 ? ipc::BitmapSize(cells.size()) : 0);
    // For texts this must cover one offset more than there are cells, since FillTexts stores up to
    // that index.
    AddBuffer(ipc::ValuesSize<E>(cells.size()));
    if constexpr (ipc::VariableLength<E>) {
      AddBuffer(textSize);
    }
    return {};
  }

  /// `places` are the column's buffers. Returns those of the next column.
  template <Cell C>
  static const ipc::Buffer* FillColumn(std::span<const C> cells, char* body, const ipc::Buffer* places) {
    // Length 0 means that Measure saw no nulls, and there is no bitmap to write to.
    if (places[0].length() > 0) {
      FillValidity(cells, body + places[0].offset());
    }
    if constexpr (ipc::VariableLength<ElementOf<C>>) {
      FillTexts(cells, body + places[1].offset(), body + places[2].offset());
      // The steps of 3 here and 2 below must match the number of AddBuffer calls in Measure, or
      // the columns after this one would be written to wrong places.
      return places + 3;
    } else {
      FillValues(cells, body + places[1].offset());
      return places + 2;
    }
  }

  template <Cell C>
  static void FillValidity(std::span<const C> cells, char* bitmap) {
    for (size_t row = 0; row < cells.size(); ++row) {
      if (ElementIn(cells[row]) != nullptr) {
        SetBit(bitmap, row);
      }
    }
  }

  template <Cell C>
  static void FillValues(std::span<const C> cells, char* values) {
    using E = ElementOf<C>;
    for (size_t row = 0; row < cells.size(); ++row) {
      const E* element = ElementIn(cells[row]);
      if (element == nullptr) {
        continue;
      }
      if constexpr (std::same_as<E, Time>) {
        // Times are clamped one by one, so one that is out of range does not fail the frame.
        Store(values, row, ClampedNanoseconds(*element));
      } else if constexpr (NumericElement<E>) {
        Store(values, row, *element);
      } else if (*element) {
        SetBit(values, row);
      }
    }
  }

  template <Cell C>
  static void FillTexts(std::span<const C> cells, char* offsets, char* texts) {
    // The offset at index 0 is never stored and relies on the zeros of the body. For "ab" and null
    // the offsets become 0, 2, 2: a null repeats the end before it and so has no length.
    size_t end = 0;
    for (size_t row = 0; row < cells.size(); ++row) {
      if (const auto* element = ElementIn(cells[row])) {
        // copy returns how many bytes it wrote, which moves the end to where the next text begins.
        end += BytesOf(*element).copy(texts + end, std::string_view::npos);
      }
      Store(offsets, row + 1, static_cast<int32_t>(end));
    }
  }

  const Frame& frame;
  std::vector<ipc::FieldNode> nodes;
  std::vector<ipc::Buffer> buffers;
  size_t bodySize = 0;
};

std::string_view Finished(const Builder& builder) {
  return {reinterpret_cast<const char*>(builder.GetBufferPointer()), builder.GetSize()};
}

/// With an empty FlatBuffer it is the end-of-stream mark.
void AppendFramed(std::string& file, std::string_view flatBuffer) {
  // The file must be a multiple of 8 long on entry. Mark and length take 8 bytes together, so the
  // final resize then adds exactly the padding that the length has counted: a FlatBuffer of 20
  // bytes is announced as 24 and takes up 32.
  file += ipc::ContinuationMark;
  text::AppendLittleEndian(file, static_cast<uint32_t>(Padded(flatBuffer.size())));
  file += flatBuffer;
  file.resize(Padded(file.size()));
}

// HeaderWriter is SchemaWriter or BatchWriter, whose Build fills in the header. The body is merely
// announced here: the caller must append exactly bodySize bytes next.
template <class HeaderWriter>
void AppendMessage(std::string& file, ipc::MessageHeader kind, const HeaderWriter& header, size_t bodySize) {
  Builder builder;
  // Tables cannot be nested while being built, so the header is finished before the message around
  // it is begun.
  const Offset<void> built = header.Build(builder).Union();
  builder.Finish(ipc::CreateMessage(builder, ipc::MetadataVersion::V5, kind, built, static_cast<int64_t>(bodySize)));
  AppendFramed(file, Finished(builder));
}

std::string Trailer(const SchemaWriter& schema, const std::vector<ipc::Block>& batches) {
  Builder builder;
  const auto builtSchema = schema.Build(builder);
  const auto dictionaries = builder.CreateVectorOfStructs(std::vector<ipc::Block>());
  builder.Finish(ipc::CreateFooter(builder, ipc::MetadataVersion::V5, builtSchema, dictionaries,
                                   builder.CreateVectorOfStructs(batches)));
  std::string trailer;
  AppendFramed(trailer, "");
  // The footer is neither framed nor padded. A reader starts at the end of the file, where the
  // magic follows the footer's size, and counts back from there.
  trailer += Finished(builder);
  text::AppendLittleEndian<uint32_t>(trailer, builder.GetSize());
  return trailer += ipc::Magic;
}

}  // namespace

Result<std::string> MarshalArrow(const Frame& frame) {
  // This fails when the fields differ in length, and so the writers below can take one row count
  // for all columns.
  const int64_t rows = TRY(frame.RowLen());
  const SchemaWriter schema = TRY(SchemaWriter::For(frame));

  std::string file(ipc::Magic);
  // The magic has 6 bytes and gets 2 zeros, which puts the first message on the multiple of 8 that
  // AppendFramed needs.
  file.resize(Padded(file.size()));
  AppendMessage(file, ipc::MessageHeader::Schema, schema, 0);
  // Without rows there is no batch at all, rather than an empty one, and the footer lists none.
  if (rows == 0) {
    return file + Trailer(schema, {});
  }

  const BatchWriter batch = TRY(BatchWriter::For(frame));
  const size_t messageStart = file.size();
  AppendMessage(file, ipc::MessageHeader::RecordBatch, batch, batch.BodySize());
  const size_t bodyStart = file.size();
  // The block's second number spans the framed message with its mark, length and padding, not just
  // the FlatBuffer.
  const std::string trailer = Trailer(schema, {ipc::Block(messageStart, bodyStart - messageStart, batch.BodySize())});

  // Room for the trailer is reserved as well, so that appending it does not move a file that may
  // be large.
  file.reserve(bodyStart + batch.BodySize() + trailer.size());
  // The new bytes are zeros, which Fill depends on for nulls, padding and bits. Fill must get its
  // pointer after this, since growing can move the string.
  file.resize(bodyStart + batch.BodySize());
  batch.Fill(file.data() + bodyStart);
  file += trailer;
  return file;
}

Result<std::vector<std::string>> MarshalArrow(const Frames& frames) {
  std::vector<std::string> files;
  for (const FramePtr& frame : frames) {
    if (!frame) {
      // Each frame before this one has added a file, so the number of files is the index of the
      // missing frame. Files already made are dropped with the error.
      return errors::Format("frame at index %v is nil", files.size());
    }
    files.push_back(TRY(MarshalArrow(*frame)));
  }
  return files;
}

}  // namespace lumeris::data
