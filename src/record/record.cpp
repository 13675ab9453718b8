/*
 * Reads JSON into C++ values and writes it from them, led by the tables of Type, Field and Choice
 * instead of by templates for each struct. Calls come in through the function pointers of a Type,
 * with the value as an untyped pointer, and recurse through the types of the fields. Records given
 * as lists are first turned into objects, so that one function checks and reads the fields of
 * both. Bad input comes back as an error that names types and keys, but not the value met.
 */
#include "record/record.h"

#include <boost/core/demangle.hpp>
#include <cmath>
#include <stdexcept>

namespace vostel::record {
namespace {

/// Returns the type of an unexpected value for errors. They never show the value itself, which may be a
/// secret.
std::string_view met(const json::value& value) {
  switch (value.kind()) {
    case json::kind::null:
      return "unit value";
    case json::kind::bool_:
      return "boolean";
    case json::kind::int64:
    case json::kind::uint64:
      return "integer";
    case json::kind::double_:
      return "floating point";
    case json::kind::string:
      return "string";
    case json::kind::array:
      return "sequence";
    case json::kind::object:
      return "map";
  }
  std::unreachable();
}

std::string struct_name(const Type& type) {
  auto name = boost::core::demangle(type.id->name());
  // Keeps what follows the last colon. Without one, rfind() gives npos, and npos + 1 is 0, which
  // keeps the whole name.
  return "struct " + name.substr(name.rfind(':') + 1);
}

// Compares by value across signedness. For uint8_t, 300 gives "invalid value: integer, expected
// u8", while 1.0 is a fraction and so has the wrong type for any integer.
template <class T>
Result<T> read_integer(const json::value& from) {
  auto fits = [](auto number) { return std::in_range<T>(number); };
  if (auto* number = from.if_int64(); number && fits(*number)) return static_cast<T>(*number);
  if (auto* number = from.if_uint64(); number && fits(*number)) return static_cast<T>(*number);
  auto expected = (std::is_signed_v<T> ? "i" : "u") + std::to_string(8 * sizeof(T));
  if (!from.is_int64() && !from.is_uint64()) return detail::wrong_type(from, expected);
  return fail("invalid value: integer, expected " + expected);
}

Result<Bytes> read_bytes(const json::value& from) {
  auto* list = from.if_array();
  if (!list) return detail::wrong_type(from, "a sequence");
  Bytes bytes;
  bytes.reserve(list->size());
  for (auto& item : *list) bytes.push_back(TRY(read_integer<uint8_t>(item)));
  return bytes;
}

// Depending on the count, gives "`a`", "`a` or `b`" or "one of `a`, `b`, `c`". The member pointer
// lets choices and fields share this.
template <class Named>
std::string one_of(std::span<const Named> all, std::string_view Named::* name) {
  std::string names;
  for (auto& one : all) {
    if (!names.empty()) names += all.size() == 2 ? " or " : ", ";
    names += "`" + std::string(one.*name) + "`";
  }
  return (all.size() > 2 ? "one of " : "") + names;
}

/// Finds a choice that is written as its text, as `{"text": null}` or as its number.
Result<const Choice*> find_choice(const Type& type, const json::value& from) {
  // The number is a position in the table: with three choices, 2 gives the last and 3 is an error.
  // Negative numbers, and types that don't take numbers, get the type error below.
  if (auto* number = from.if_int64(); number && *number >= 0 && type.has_numbers) {
    if (size_t(*number) < type.choices.size()) return &type.choices[size_t(*number)];
    return fail("invalid value: integer, expected variant index 0 <= i < " +
                std::to_string(type.choices.size()));
  }
  auto* object = from.if_object();
  bool in_object = object && object->size() == 1 && object->begin()->value().is_null();
  if (!from.is_string() && !in_object) return detail::wrong_type(from, "string or map");
  std::string_view text = in_object ? std::string_view(object->begin()->key()) : from.get_string();
  auto found = std::ranges::find(type.choices, text, &Choice::text);
  if (found == type.choices.end())
    return fail("unknown variant, expected " + one_of(type.choices, &Choice::text));
  return &*found;
}

/// Converts a list of a record's values, in the order of its fields, to an object. Optional values may be
/// left out at the end.
Result<json::object> with_keys(const Type& type, std::span<const json::value> values) {
  auto& fields = type.fields;
  if (values.size() > fields.size())
    return fail("invalid length " + std::to_string(values.size()) + ", expected fewer elements in array");
  // Keeps the storage of the values, so that copies of secrets are wiped if the originals are.
  json::object object(values.empty() ? json::storage_ptr() : values.front().storage());
  // Suppose the fields are a, b and c, the last two optional, and list_reaches is b. The list [1]
  // fails at b, as may_end is still false; [1, 2] passes, since b has set it before c is found
  // missing. Without list_reaches, [1] passes as well.
  bool may_end = type.list_reaches.empty();
  for (size_t i = 0; i < fields.size(); ++i) {
    if (i < values.size())
      object.emplace(fields[i].key, values[i]);
    else if (!may_end || !fields[i].type->may_miss())
      return fail("invalid length " + std::to_string(i) + ", expected " + struct_name(type) + " with " +
                  std::to_string(fields.size()) + (fields.size() == 1 ? " element" : " elements"));
    may_end |= fields[i].key == type.list_reaches;
  }
  return object;
}

// The record must already be constructed. Members without a key keep the value they had, and after
// an error some may already be overwritten.
Result<void> read_fields(const Type& type, const json::object& object, void* to) {
  // Reports the fault whose key comes first in alphabetical order, and missing keys only if there is no other
  // fault.
  std::string_view faulty;
  std::optional<Error> fault;
  // Keeps the fault with the smallest key: if "size" and then "name" are wrong, "name" replaces
  // it.
  auto note = [&](std::string_view key, Error error) {
    if (fault && key > faulty) return;
    faulty = key;
    fault = std::move(error);
  };
  // An object has each key once, so a count below its size proves that some key is unknown. The
  // search for it runs only then.
  size_t known = 0;
  for (auto& field : type.fields) {
    auto* found = object.if_contains(field.key);
    if (!found) continue;
    ++known;
    auto read = field.type->read(*field.type, *found, const_cast<void*>(field.of(to)));
    if (!read) note(field.key, std::move(read.error()));
  }
  if (type.refuses_unknown_keys && known < object.size())
    for (auto& [key, value] : object)
      if (std::ranges::find(type.fields, std::string_view(key), &Field::key) == type.fields.end())
        note(key, {"unknown field `" + std::string(key) + "`, expected " + one_of(type.fields, &Field::key)});
  if (fault) return std::unexpected(std::move(*fault));
  for (auto& field : type.fields)
    if (!field.type->may_miss() && !object.contains(field.key))
      return fail("missing field `" + std::string(field.key) + "`");
  return {};
}

void write_fields(const Type& type, const void* from, json::object& object) {
  for (auto& field : type.fields) {
    auto value = field.type->write(*field.type, field.of(from));
    // Leaves out an empty std::optional. A Nullable has a form of its own and stays as null.
    if (field.type->form == Type::optional && value.is_null()) continue;
    object.emplace(field.key, std::move(value));
  }
}

}  // namespace

Result<void> Type::no_reading(const Type& type, const json::value&, void*) {
  // Throws instead of returning an error, because the fault isn't in the JSON but in the program,
  // which reads a type that describe() gave no reader.
  throw std::logic_error("cannot be read: " + boost::core::demangle(type.id->name()));
}
json::value Type::no_writing(const Type& type, const void*) {
  throw std::logic_error("cannot be written: " + boost::core::demangle(type.id->name()));
}

namespace detail {

std::unexpected<Error> wrong_type(const json::value& value, std::string_view expected) {
  return fail("invalid type: " + std::string(met(value)) + ", expected " + std::string(expected));
}

Result<void> read_record(const Type& type, const json::value& from, void* to) {
  if (auto* object = from.if_object()) return read_fields(type, *object, to);
  // The list becomes an object first, so a wrong length is reported before any fault in the
  // values.
  if (auto* values = from.if_array())
    return read_fields(type, TRY(with_keys(type, {values->data(), values->size()})), to);
  return wrong_type(from, struct_name(type));
}

json::value write_record(const Type& type, const void* from) {
  json::object object;
  object.reserve(type.fields.size());
  write_fields(type, from, object);
  return object;
}

Result<int64_t> read_choice(const Type& type, const json::value& from) {
  return TRY(find_choice(type, from))->value;
}

std::string_view name_of(const Type& type, int64_t value) {
  auto found = std::ranges::find(type.choices, value, &Choice::value);
  // An enum may hold a number that no enumerator has; its text is empty. If enumerators share a
  // value, the first one names it.
  return found == type.choices.end() ? "" : found->text;
}

Result<Alternative> read_tag(const Type& type, const json::value& from) {
  // As a list, the tag comes first and the alternative's values follow.
  if (auto* values = from.if_array(); values && !values->empty()) {
    auto* alternative = TRY(find_choice(type, values->front()))->type;
    // The tag is cut off and the rest belongs to the alternative: ["current", 5] gives its first
    // field the value 5.
    return Alternative{alternative, TRY(with_keys(*alternative, {values->data() + 1, values->size() - 1}))};
  }
  auto* object = from.if_object();
  if (!object) return wrong_type(from, "internally tagged enum");
  auto* tag = object->if_contains(type.tag);
  if (!tag) return fail("missing field `" + std::string(type.tag) + "`");
  return Alternative{TRY(find_choice(type, *tag))->type, from};
}

// The index is that of the variant, and the choices have the same order, as both come from one
// list of alternatives. The tag goes in first, and emplace() in write_fields() wouldn't replace
// it.
json::value write_tagged(const Type& type, size_t index, const void* from) {
  auto& alternative = type.choices[index];
  json::object object{{type.tag, alternative.text}};
  write_fields(*alternative.type, from, object);
  return object;
}

template <class T>
Result<void> read_plain(const Type&, const json::value& from, void* to) {
  auto& place = *static_cast<T*>(to);
  // Copy construction keeps the storage of the source, which may be wiped when it is freed. Assignment
  // wouldn't.
  auto copy = [&](const auto& value) {
    std::destroy_at(&place);
    std::construct_at(&place, value);
  };
  // bool has to come before the integers, since it's an integral type too.
  if constexpr (std::same_as<T, bool>) {
    if (!from.is_bool()) return wrong_type(from, "a boolean");
    place = from.get_bool();
  } else if constexpr (std::integral<T>) {
    place = TRY(read_integer<T>(from));
  } else if constexpr (std::floating_point<T>) {
    if (!from.is_number()) return wrong_type(from, "f64");
    place = from.to_number<T>();
  } else if constexpr (is_one_of<T, std::string, SecureString>) {
    if (!from.is_string()) return wrong_type(from, "a string");
    place = T(std::string(from.get_string()));
  } else if constexpr (is_one_of<T, Bytes, SecretBytes>) {
    place = T(TRY(read_bytes(from)));
  } else if constexpr (std::same_as<T, json::value>) {
    copy(from);
  } else if constexpr (std::same_as<T, json::object>) {
    if (!from.is_object()) return wrong_type(from, "a map");
    copy(from.get_object());
  } else if constexpr (std::same_as<T, json::array>) {
    if (!from.is_array()) return wrong_type(from, "a sequence");
    copy(from.get_array());
  }
  // std::monostate and std::nullptr_t have no branch above: they accept any JSON and store
  // nothing.
  return {};
}

// Integers are widened by their signedness, so a uint64_t keeps its upper half. bool is excluded
// there and falls to the last branch, where it stays a boolean. Infinity and NaN have no form in
// JSON and become null.
template <class T>
json::value write_plain(const Type&, const void* from) {
  auto& value = *static_cast<const T*>(from);
  if constexpr (is_one_of<T, std::monostate, std::nullptr_t>)
    return nullptr;
  else if constexpr (is_one_of<T, std::string, std::string_view, SecureString>)
    return json::string(std::string_view(value));
  else if constexpr (std::same_as<T, Bytes>)
    return json::array(value.begin(), value.end());
  else if constexpr (std::same_as<T, SecretBytes>)
    return json::array(value.view().begin(), value.view().end());
  else if constexpr (std::unsigned_integral<T> && !std::same_as<T, bool>)
    return uint64_t{value};
  else if constexpr (std::signed_integral<T>)
    return int64_t{value};
  else if constexpr (std::floating_point<T>)
    return std::isfinite(value) ? json::value(value) : nullptr;
  else
    return value;
}

// The two templates are defined only here, so a plain type needs its instantiation below, or code
// that uses it fails to link.
#define VOSTEL_PLAIN(T)                                                        \
  template Result<void> read_plain<T>(const Type&, const json::value&, void*); \
  template json::value write_plain<T>(const Type&, const void*);
// int64_t and long long must be different types, as on 64-bit Linux, since instantiating one type
// twice is an error.
VOSTEL_PLAIN(bool)
VOSTEL_PLAIN(int8_t)
VOSTEL_PLAIN(int16_t)
VOSTEL_PLAIN(int32_t)
VOSTEL_PLAIN(int64_t)
VOSTEL_PLAIN(long long)
VOSTEL_PLAIN(uint8_t)
VOSTEL_PLAIN(uint16_t)
VOSTEL_PLAIN(uint32_t)
VOSTEL_PLAIN(uint64_t)
VOSTEL_PLAIN(unsigned long long)
VOSTEL_PLAIN(float)
VOSTEL_PLAIN(double)
VOSTEL_PLAIN(std::string)
VOSTEL_PLAIN(SecureString)
VOSTEL_PLAIN(Bytes)
VOSTEL_PLAIN(SecretBytes)
VOSTEL_PLAIN(json::value)
VOSTEL_PLAIN(json::object)
VOSTEL_PLAIN(json::array)
VOSTEL_PLAIN(std::monostate)
VOSTEL_PLAIN(std::nullptr_t)
#undef VOSTEL_PLAIN
template json::value write_plain<std::string_view>(const Type&, const void*);

}  // namespace detail
}  // namespace vostel::record
