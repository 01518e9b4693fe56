#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/records/records.h"
#include "base/sql/value.h"
#include "pellow/type_info.h"

/// What this driver takes as an argument besides plain values. `sql::Named` gives any of them a name.
namespace lumeris::pellow {

/// A parameter of a call as it is sent.
struct Param {
  enum Flag : uint8_t { ByReference = 1 };

  std::string Name;  ///< With its "@"; empty when it goes by its place.
  uint8_t Flags = 0;
  TypeInfo Type;
  std::optional<std::string> Value;  ///< In the type's own encoding; nothing is NULL.
};

class Argument : public sql::SpecialArgument {
 public:
  /// A parameter without name. Servers of an older version of the protocol know fewer types.
  virtual Result<Param> MakeParam(uint32_t tdsVersion) const = 0;
};

/// Servers from this version on know the types of dates and times with fractions and offsets.
inline constexpr uint32_t TDS73 = 0x730A0003;

/// A parameter for any argument that has a value. It has no name.
Result<Param> MakeParam(const sql::Value& argument, uint32_t tdsVersion);

/// A record's member, or another variable, as an argument, which refers to the variable if that is an `Argument`.
Result<sql::Value> ArgumentOf(records::ConstRef variable);

/// A value that says as which type it is sent.
template <class T>
class TypedArgument : public Argument {
 public:
  TypedArgument() = default;
  explicit TypedArgument(T value) : Value(std::move(value)) {}

  std::string String() const override;

  /// The hook through which the member of a record becomes an argument.
  Result<> ToValue(sql::Value& argument) const {
    argument = *this;
    return {};
  }
  /// Takes the value that a procedure returns for the parameter.
  Result<> Scan(const sql::Value& returned);

  T Value{};
};

/// varchar of the text's length. The bytes are sent as they are.
class VarChar final : public TypedArgument<std::string> {
 public:
  using TypedArgument::TypedArgument;
  Result<Param> MakeParam(uint32_t tdsVersion) const override;
};
RECORD(VarChar);

class VarCharMax final : public TypedArgument<std::string> {
 public:
  using TypedArgument::TypedArgument;
  Result<Param> MakeParam(uint32_t tdsVersion) const override;
};
RECORD(VarCharMax);

class NVarCharMax final : public TypedArgument<std::string> {
 public:
  using TypedArgument::TypedArgument;
  Result<Param> MakeParam(uint32_t tdsVersion) const override;
};
RECORD(NVarCharMax);

/// datetime, which has no zone and counts in steps of 1/300 s.
class DateTime1 final : public TypedArgument<Time> {
 public:
  using TypedArgument::TypedArgument;
  Result<Param> MakeParam(uint32_t tdsVersion) const override;
};
RECORD(DateTime1);

class DateTimeOffset final : public TypedArgument<Time> {
 public:
  using TypedArgument::TypedArgument;
  Result<Param> MakeParam(uint32_t tdsVersion) const override;
};
RECORD(DateTimeOffset);

/// date, of which only the day counts.
class CivilDate final : public TypedArgument<Civil> {
 public:
  using TypedArgument::TypedArgument;
  Result<Param> MakeParam(uint32_t tdsVersion) const override;
};
RECORD(CivilDate);

/// datetime2, without a zone.
class CivilDateTime final : public TypedArgument<Civil> {
 public:
  using TypedArgument::TypedArgument;
  Result<Param> MakeParam(uint32_t tdsVersion) const override;
};
RECORD(CivilDateTime);

/// time, of which only the clock counts.
class CivilTime final : public TypedArgument<Civil> {
 public:
  using TypedArgument::TypedArgument;
  Result<Param> MakeParam(uint32_t tdsVersion) const override;
};
RECORD(CivilTime);

/// A parameter that is sent with the value of `variable` and may come back with another, as `{Named("total",
/// Output(total))}`. The variable is written until the result has been read to its end or closed.
class Output final : public Argument {
 public:
  template <class T>
  explicit Output(T& variable) : Variable(records::Ref::To(variable)) {}

  std::string String() const override;
  Result<Param> MakeParam(uint32_t tdsVersion) const override;

  const records::Ref Variable;
};

/// Takes the status that a procedure returns; 0 until then. It isn't sent. `variable` is written like an `Output`'s.
class ReturnStatus final : public sql::SpecialArgument {
 public:
  explicit ReturnStatus(int32_t& variable) : Variable(variable) {}

  std::string String() const override { return "return status"; }

  int32_t& Variable;
};

}  // namespace lumeris::pellow
