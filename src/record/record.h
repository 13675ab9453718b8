#pragma once

#include <algorithm>
#include <array>
#include <boost/describe.hpp>
#include <concepts>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <typeinfo>
#include <variant>
#include <vector>

#include "base/secret.h"
#include "record/json.h"

/// Converts JSON to structs and back. A record is a plain struct that is described once:
///
///     struct RemoteEntry {
///       std::string name;
///       uint64_t size;
///       std::optional<std::string> owner;
///     };
///     BOOST_DESCRIBE_STRUCT(RemoteEntry, (), (name, size, owner))
///
/// Reading compares keys exactly, ignores unknown ones, and reports the first required key that is missing.
/// It also accepts a list of the values in the order of the fields, which may end before optional ones.
/// Numbers must be integers that fit into the member.
///
/// | member                     | read from                       | written as                          |
/// |----------------------------|---------------------------------|-------------------------------------|
/// | `std::optional<T>`         | T, null or no key               | T, or left out                      |
/// | `Nullable<T>`              | T, null or no key               | T or null                           |
/// | `Bytes`                    | a list of numbers 0 to 255      | the same                            |
/// | `SecureString`             | a string, kept secret           | the string                          |
/// | `OrDefault<T>`             | T or no key, but not null       | T                                   |
/// | `json::value`              | anything                        | itself                              |
/// | a described enum           | its name, or `{"name": null}`   | the name                            |
/// | `TextOf<Enum>`             | any string                      | the string                          |
/// | `Unchecked<"…">`           | anything                        | itself                              |
/// | `Tagged<"kind", A, B>`     | an object whose `kind` names it | the same                            |
///
/// If a key is a C++ keyword, the member's name has an additional underscore at its end. The texts of an enum
/// may also come from `texts_of(Enum)`, in the order of the enumerators. An enum for which
/// `has_numbers(Enum)` returns true may also be read from the number of its value. A struct with
/// `static constexpr bool refuses_unknown_keys = true` rejects unknown keys. Inherited members come first,
/// unless `static constexpr std::string_view field_order[]` lists the first keys. A list must have all values
/// up to the key in `static constexpr std::string_view list_reaches`, even optional ones. A type with a JSON
/// form of its own has `static Result<T> from_json(const json::value&)` and `json::value to_json() const`,
/// and its TypeScript type in `static constexpr std::string_view typescript`.
namespace vostel::record {

/// Written as null if it is empty. A std::optional is left out instead.
template <class T>
struct Nullable : std::optional<T> {
  using std::optional<T>::optional;
  Nullable(std::optional<T> value) : std::optional<T>(std::move(value)) {}
};

/// Has the default value if the key is missing.
template <class T, auto Default = 0>
struct OrDefault {
  using Value = T;
  T value = static_cast<T>(Default);
  operator T() const { return value; }
};
template <class T>
  requires std::is_class_v<T>
struct OrDefault<T, 0> : T {
  using Value = T;
  using T::T;
  OrDefault() = default;
  OrDefault(T other) : T(std::move(other)) {}
};

/// The text of a template argument.
template <size_t N>
struct Literal {
  char text[N];
  consteval Literal(const char (&literal)[N]) { std::copy_n(literal, N, text); }
  constexpr operator std::string_view() const { return {text, N - 1}; }
};

/// A text that should be the name of one of an enum's values. Reading accepts any text: the function that
/// gets it reports a wrong one in its own words. Pages see the enum.
template <class Enum>
struct TextOf : std::string {
  using Plain = std::string;
  using Names = Enum;
  using std::string::string;
  TextOf(std::string text = {}) : std::string(std::move(text)) {}
};

/// JSON that the back end passes on unchecked. Pages see it as `Shape`, a type in TypeScript.
template <Literal Shape>
struct Unchecked : json::value {
  using Plain = json::value;
  static constexpr std::string_view typescript = Shape;
  using json::value::value;
  Unchecked(json::value value = nullptr) : json::value(std::move(value)) {}
};

/// One of several structs. The text under `Key` in the same object says which one. Each alternative defines
/// its text: `static constexpr std::string_view tag = "current";`
template <Literal Key, class... Alternatives>
struct Tagged : std::variant<Alternatives...> {
  static constexpr std::string_view key = Key;
  using std::variant<Alternatives...>::variant;
};

struct Type;

/// A member of a record.
struct Field {
  std::string_view key;
  const Type* type;
  const void* (*of)(const void* record);
};

/// One of several texts: for a value of an enum, or for an alternative of a Tagged.
struct Choice {
  std::string_view text;
  int64_t value = 0;
  const Type* type = nullptr;  ///< of the alternative
};

/// Describes a C++ type for reading and writing. Their code is compiled only once and uses these tables.
struct Type {
  enum Form { plain, list, map, optional, nullable, or_default, choice, record, tagged };

  const std::type_info* id;
  Form form = plain;
  /// Reads into a value that was just constructed.
  Result<void> (*read)(const Type& type, const json::value& from, void* to) = no_reading;
  json::value (*write)(const Type& type, const void* from) = no_writing;
  const Type* item = nullptr;            ///< of a list, a map or an optional value; the enum of a TextOf
  std::span<const Field> fields = {};    ///< of a record
  std::span<const Choice> choices = {};  ///< of an enum or a Tagged
  std::string_view tag = {};             ///< the key that tells alternatives apart
  std::string_view typescript = {};      ///< its type in pages, if it has a JSON form of its own
  bool has_numbers = false;              ///< whether an enum's value may also be given as its number
  bool refuses_unknown_keys = false;
  std::string_view list_reaches = {};  ///< the last key that a list of a record's values must have

  bool may_miss() const { return form == optional || form == nullable || form == or_default; }

 private:
  // For types that can only be written, or only be read.
  static Result<void> no_reading(const Type& type, const json::value&, void*);
  static json::value no_writing(const Type& type, const void*);
};

template <class T>
consteval Type describe();
template <class T>
inline constexpr Type type = describe<T>();

namespace detail {

template <class T, template <class...> class Template>
inline constexpr bool is_a = false;
template <class... Args, template <class...> class Template>
inline constexpr bool is_a<Template<Args...>, Template> = true;

template <class T>
inline constexpr bool is_or_default = false;
template <class T, auto Default>
inline constexpr bool is_or_default<OrDefault<T, Default>> = true;

template <class T>
concept ReadsItself = requires(const json::value& value) {
  { T::from_json(value) } -> std::same_as<Result<T>>;
};
template <class T>
concept WritesItself = requires(const T& record) {
  { record.to_json() } -> std::convertible_to<json::value>;
};
template <class T>
concept StringMap = is_a<T, std::map> && std::same_as<typename T::key_type, std::string>;
template <class T>
concept List = requires(const T& list) {
  list.begin();
  list.end();
};

template <class T, class... Of>
inline constexpr bool is_one_of = (std::same_as<T, Of> || ...);
template <class T>
concept Plain = std::is_arithmetic_v<T> ||
                is_one_of<T, std::string, std::string_view, SecureString, Bytes, SecretBytes, json::value,
                          json::object, json::array, std::monostate, std::nullptr_t>;

std::unexpected<Error> wrong_type(const json::value& value, std::string_view expected);

// Defined in record.cpp, for all plain types.
template <class T>
Result<void> read_plain(const Type&, const json::value& from, void* to);
template <class T>
json::value write_plain(const Type&, const void* from);

Result<void> read_record(const Type& type, const json::value& from, void* to);
json::value write_record(const Type& type, const void* from);
Result<int64_t> read_choice(const Type& type, const json::value& from);
std::string_view name_of(const Type& type, int64_t value);
struct Alternative {
  const Type* type;
  json::value from;
};
Result<Alternative> read_tag(const Type& type, const json::value& from);
json::value write_tagged(const Type& type, size_t index, const void* from);

/// For types that are a plain type with a name for pages.
template <class T>
Result<void> read_base(const Type& type, const json::value& from, void* to) {
  return read_plain<typename T::Plain>(type, from, static_cast<typename T::Plain*>(static_cast<T*>(to)));
}
template <class T>
json::value write_base(const Type& type, const void* from) {
  return write_plain<typename T::Plain>(type, static_cast<const T::Plain*>(static_cast<const T*>(from)));
}

template <class T>
Result<void> read_itself(const Type&, const json::value& from, void* to) {
  auto read = T::from_json(from);
  if (!read) return std::unexpected(std::move(read.error()));
  *static_cast<T*>(to) = std::move(*read);
  return {};
}
template <class T>
json::value write_itself(const Type&, const void* from) {
  return static_cast<const T*>(from)->to_json();
}

template <class T>
Result<void> read_list(const Type& type, const json::value& from, void* to) {
  auto* items = from.if_array();
  if (!items) return wrong_type(from, "a sequence");
  auto& list = *static_cast<T*>(to);
  list.reserve(items->size());
  for (auto& item : *items)
    if (auto read = type.item->read(*type.item, item, &list.emplace_back()); !read) return read;
  return {};
}
template <class T>
json::value write_list(const Type& type, const void* from) {
  json::array items;
  for (auto& item : *static_cast<const T*>(from)) items.push_back(type.item->write(*type.item, &item));
  return items;
}

template <class T>
Result<void> read_map(const Type& type, const json::value& from, void* to) {
  auto* object = from.if_object();
  if (!object) return wrong_type(from, "a map");
  for (auto& [key, item] : *object)
    if (auto read = type.item->read(*type.item, item, &(*static_cast<T*>(to))[key]); !read) return read;
  return {};
}
template <class T>
json::value write_map(const Type& type, const void* from) {
  json::object object;
  for (auto& [key, item] : *static_cast<const T*>(from))
    object.emplace(key, type.item->write(*type.item, &item));
  return object;
}

template <class T>
Result<void> read_optional(const Type& type, const json::value& from, void* to) {
  if (from.is_null()) return {};
  return type.item->read(*type.item, from, &static_cast<T*>(to)->emplace());
}
template <class T>
json::value write_optional(const Type& type, const void* from) {
  auto& optional = *static_cast<const T*>(from);
  return optional ? type.item->write(*type.item, &*optional) : nullptr;
}

/// The value that an OrDefault holds or is.
template <class T>
const void* value_in(const T* or_default) {
  if constexpr (std::is_class_v<typename T::Value>)
    return static_cast<const typename T::Value*>(or_default);
  else
    return &or_default->value;
}
template <class T>
Result<void> read_or_default(const Type& type, const json::value& from, void* to) {
  return type.item->read(*type.item, from, const_cast<void*>(value_in(static_cast<const T*>(to))));
}
template <class T>
json::value write_or_default(const Type& type, const void* from) {
  return type.item->write(*type.item, value_in(static_cast<const T*>(from)));
}

template <class T>
Result<void> read_enum(const Type& type, const json::value& from, void* to) {
  auto value = read_choice(type, from);
  if (!value) return std::unexpected(std::move(value.error()));
  *static_cast<T*>(to) = static_cast<T>(*value);
  return {};
}
template <class T>
json::value write_enum(const Type& type, const void* from) {
  return json::string(name_of(type, static_cast<int64_t>(*static_cast<const T*>(from))));
}

template <class T, class... Alternatives>
Result<void> read_tagged(const Type& type, const json::value& from, void* to) {
  auto named = read_tag(type, from);
  if (!named) return std::unexpected(std::move(named.error()));
  const void* place = nullptr;
  ((named->type == &record::type<Alternatives>
        ? void(place = &static_cast<T*>(to)->template emplace<Alternatives>())
        : void()),
   ...);
  return named->type->read(*named->type, named->from, const_cast<void*>(place));
}
template <class T, class... Alternatives>
json::value write_alternative(const Type& type, const void* from) {
  auto* variant = static_cast<const T*>(from);
  const void* place = nullptr;
  ((place = place ? place : std::get_if<Alternatives>(variant)), ...);
  return write_tagged(type, variant->index(), place);
}

/// The key of a member or the text of an enumerator.
constexpr std::string_view key_of(std::string_view name) {
  if (name.ends_with('_')) name.remove_suffix(1);
  return name;
}

template <class Whole, auto member>
const void* place_of(const void* record) {
  return &(static_cast<const Whole*>(record)->*member);
}
template <class T, class Owner>
consteval const Type* type_of(T Owner::*) {
  return &type<T>;
}
template <class T, template <class...> class Members, class... Member>
consteval std::array<Field, sizeof...(Member)> describe_fields(Members<Member...>) {
  return {{{key_of(Member::name), type_of(Member::pointer), place_of<T, Member::pointer>}...}};
}
template <class T>
consteval auto fields_in_order() {
  auto fields = describe_fields<T>(
      boost::describe::describe_members<T, boost::describe::mod_public | boost::describe::mod_inherited>());
  if constexpr (requires { T::field_order; }) {
    auto place = fields.begin();
    for (std::string_view key : T::field_order) {
      auto found = std::ranges::find(place, fields.end(), key, &Field::key);
      std::rotate(place++, found, found + 1);  // doesn't compile if there is no such member
    }
  }
  return fields;
}
template <class T>
inline constexpr auto fields = fields_in_order<T>();

template <template <class...> class Enumerators, class... Enumerator>
consteval std::array<Choice, sizeof...(Enumerator)> describe_choices(Enumerators<Enumerator...>) {
  return {{{key_of(Enumerator::name), static_cast<int64_t>(Enumerator::value)}...}};
}
template <size_t N>
consteval std::array<Choice, N> describe_choices(std::array<std::string_view, N> texts) {
  std::array<Choice, N> choices;
  for (size_t i = 0; i < N; ++i) choices[i] = {texts[i], static_cast<int64_t>(i)};
  return choices;
}
template <class T>
consteval auto describe_enum() {
  if constexpr (requires { texts_of(T{}); })
    return describe_choices(texts_of(T{}));
  else
    return describe_choices(boost::describe::describe_enumerators<T>());
}
template <class T>
inline constexpr auto choices = describe_enum<T>();

template <class... Alternatives>
inline constexpr std::array<Choice, sizeof...(Alternatives)> alternatives = {
    {{Alternatives::tag, 0, &type<Alternatives>}...}};
template <Literal Key, class... Alternatives>
consteval void describe_tagged(Type& type, Tagged<Key, Alternatives...>*) {
  using T = Tagged<Key, Alternatives...>;
  type.form = Type::tagged;
  type.tag = T::key;
  type.choices = alternatives<Alternatives...>;
  type.read = read_tagged<T, Alternatives...>;
  type.write = write_alternative<T, Alternatives...>;
}

}  // namespace detail

template <class T>
consteval Type describe() {
  using namespace detail;
  Type type;
  type.id = &typeid(T);
  if constexpr (Plain<T>) {
    type.read = read_plain<T>;
    type.write = write_plain<T>;
  } else if constexpr (requires { typename T::Plain; }) {
    type.id = &typeid(typename T::Plain);
    if constexpr (requires { typename T::Names; }) type.item = &record::type<typename T::Names>;
    type.read = read_base<T>;
    type.write = write_base<T>;
  } else if constexpr (is_a<T, std::optional> || is_a<T, Nullable>) {
    type.form = is_a<T, Nullable> ? Type::nullable : Type::optional;
    type.item = &record::type<typename T::value_type>;
    if constexpr (std::default_initializable<typename T::value_type>) type.read = read_optional<T>;
    type.write = write_optional<T>;
  } else if constexpr (is_or_default<T>) {
    type.form = Type::or_default;
    type.item = &record::type<typename T::Value>;
    type.read = read_or_default<T>;
    type.write = write_or_default<T>;
  } else if constexpr (requires(T* tagged) { describe_tagged(type, tagged); }) {
    describe_tagged(type, static_cast<T*>(nullptr));
  } else if constexpr (StringMap<T>) {
    type.form = Type::map;
    type.item = &record::type<typename T::mapped_type>;
    if constexpr (std::default_initializable<typename T::mapped_type>) type.read = read_map<T>;
    type.write = write_map<T>;
  } else if constexpr (std::is_enum_v<T>) {
    type.form = Type::choice;
    type.choices = choices<T>;
    if constexpr (requires { has_numbers(T{}); }) type.has_numbers = has_numbers(T{});
    type.read = read_enum<T>;
    type.write = write_enum<T>;
  } else if constexpr (boost::describe::has_describe_members<T>::value) {
    type.form = Type::record;
    type.fields = fields<T>;
    type.refuses_unknown_keys = requires { T::refuses_unknown_keys; };
    if constexpr (requires { T::list_reaches; }) type.list_reaches = T::list_reaches;
    type.read = read_record;
    type.write = write_record;
  } else if constexpr (List<T>) {
    type.form = Type::list;
    type.item = &record::type<std::remove_cvref_t<decltype(*std::declval<const T&>().begin())>>;
    if constexpr (is_a<T, std::vector> && std::default_initializable<typename T::value_type>)
      type.read = read_list<T>;
    type.write = write_list<T>;
  }
  if constexpr (requires { T::typescript; }) type.typescript = T::typescript;
  if constexpr (ReadsItself<T>) type.read = read_itself<T>;
  if constexpr (WritesItself<T>) type.write = write_itself<T>;
  return type;
}

template <class T>
Result<T> from_json(const json::value& value) {
  if constexpr (detail::ReadsItself<T>) {
    return T::from_json(value);
  } else {
    T read{};
    if (auto done = type<T>.read(type<T>, value, &read); !done)
      return std::unexpected(std::move(done.error()));
    return read;
  }
}

template <class T>
json::value to_json(const T& record) {
  if constexpr (std::convertible_to<const T&, std::string_view>)
    return json::string(std::string_view(record));
  else
    return type<T>.write(type<T>, &record);
}

/// The text of an enum's value.
template <class T>
  requires std::is_enum_v<T>
std::string_view name_of(T value) {
  return detail::name_of(type<T>, static_cast<int64_t>(value));
}

/// The record as compact JSON text.
template <class T>
std::string to_text(const T& record) {
  return json::serialize(to_json(record));
}

}  // namespace vostel::record
