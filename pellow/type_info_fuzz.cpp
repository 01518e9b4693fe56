/*
 * Turns arbitrary bytes into a column's type and values, read in pieces of a chosen length, then
 * reports, declares and prints them. Errors are expected and ignored; what counts is that nothing
 * crashes.
 */
#include <cstddef>
#include <cstdint>

#include "pellow/type_info.h"

using namespace lumeris;
using namespace lumeris::pellow;

namespace {

class Pieces final : public Input {
 public:
  Pieces(std::string_view bytes, size_t size) : bytes(bytes), size(size) {}

 protected:
  Result<std::string_view> NextPiece() override {
    // Empty once the bytes run out, which ends the input.
    const std::string_view piece = bytes.substr(0, size);
    bytes.remove_prefix(piece.size());
    return piece;
  }

 private:
  std::string_view bytes;
  const size_t size;
};

Result<> ReadColumn(Input& in) {
  const TypeInfo type = TRY(ReadTypeInfo(in));
  DescribeType(type);
  MakeDecl(type).Ignore();
  sql::Value value;
  // A `Null` value takes no bytes, so its loop would never end.
  while (type.Id != TypeID::Null && !TRY(in.AtEnd())) {
    TRY(ReadValue(type, in, value));
    value.ToText().Ignore();
  }
  return {};
}

}  // namespace

// The input is the length of the pieces less 1, then a column's type and its values.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size > 0) {
    Pieces in({reinterpret_cast<const char*>(data + 1), size - 1}, size_t{data[0]} + 1);
    ReadColumn(in).Ignore();
  }
  return 0;
}
