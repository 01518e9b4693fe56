/*
 * Implements the parts of a field that need no cell type from the caller: its configuration, the
 * reading of rows as numbers, and the making of a field from a type known only at run time. Where
 * the cell type matters, a visitor picks the template instance from the field's type.
 */
#include "plugin-sdk/data/field.h"

#include <limits>

#include "base/text/numbers.h"
#include "plugin-sdk/data/field_config.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::data {
namespace {

Error Unsupported(FieldType type) {
  return errors::Format("unsupported field type %s", type);
}

// E is the element type even in a nullable field, as Find looks through the Optional. Null returns
// before the type is considered, so a null JSON row is nothing and not an error.
template <class E>
Result<std::optional<double>> NumberAt(const Field& field, int64_t row) {
  const E* element = field.Find<E>(row);
  if (element == nullptr) {
    return std::nullopt;
  }
  // Includes bool, which gives 1 or 0.
  if constexpr (std::is_arithmetic_v<E>) {
    return static_cast<double>(*element);
  } else if constexpr (std::is_same_v<E, Time>) {
    return static_cast<double>(EpochMilliseconds(*element));
  } else if constexpr (std::is_same_v<E, std::string>) {
    return TRY(text::ParseFloat(*element));
  } else {
    return Unsupported(field.Type());
  }
}

}  // namespace

Field::Field(std::string name, std::optional<data::Labels> labels, std::shared_ptr<Vector> values)
    : Name(std::move(name)), Labels(std::move(labels)), vector(std::move(values)) {}

Field::~Field() = default;

const Labels& Field::LabelsOrEmpty() const {
  // Static because a reference to it is returned.
  static const data::Labels none;
  return Labels ? *Labels : none;
}

std::shared_ptr<Field> Field::ShareCells() const {
  // Both fields hold the same vector, so a row appended to one lengthens the other.
  auto field = std::make_shared<Field>(Name, Labels, vector);
  field->Config = Config;
  return field;
}

Field& Field::SetConfig(FieldConfig config) {
  Config = std::make_shared<FieldConfig>(std::move(config));
  return *this;
}

FieldConfig& Field::EnsureConfig() {
  // The reference points into the current configuration, and a later SetConfig can leave it
  // dangling.
  return Config ? *Config : *SetConfig({}).Config;
}

Result<double> Field::FloatAt(int64_t row) const {
  // Checked first, since a null JSON row would otherwise come out as NaN.
  if (Type().JSON()) {
    return Unsupported(Type());
  }
  return TRY(NullableFloatAt(row)).value_or(std::numeric_limits<double>::quiet_NaN());
}

Result<std::optional<double>> Field::NullableFloatAt(int64_t row) const {
  return VisitElementType(Type(), [&]<class E>() { return NumberAt<E>(*this, row); });
}

void Field::FailNotOfType(FieldType wanted) const {
  errors::Fail("type mismatch: the field %q is a %s, not a %s", Name, Type(), wanted);
}

FieldPtr NewFieldFromFieldType(FieldType type, int64_t rows) {
  // Must precede the visit, which treats every number it does not list as JSON.
  if (!type.Valid()) {
    errors::Fail("unsupported FieldType");
  }
  // The lambda names its return type because all branches of the visitor must return the same one.
  std::shared_ptr<Vector> values = VisitCellType(
      type, []<class C>() -> std::shared_ptr<Vector> { return std::make_shared<TypedVector<C>>(std::vector<C>()); });
  values->Extend(rows);
  return std::make_shared<Field>("", std::nullopt, std::move(values));
}

}  // namespace lumeris::data
