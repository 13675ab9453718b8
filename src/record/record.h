#pragma once

#include <boost/describe.hpp>
#include <boost/mp11.hpp>
#include <concepts>
#include <limits>
#include <map>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/secret.h"
#include "record/json.h"

/// JSON to structs and back. A record is a plain struct, described once:
///
///     struct RemoteEntry {
///       std::string name;
///       uint64_t size;
///       std::optional<std::string> owner;
///     };
///     BOOST_DESCRIBE_STRUCT(RemoteEntry, (), (name, size, owner))
///
/// Reading takes objects only, compares keys exactly, skips unknown ones, and names the first required key
/// that is missing in the order of the members. Numbers must be integers within the member's width.
///
/// | member                     | read from                       | written as                          |
/// |----------------------------|---------------------------------|-------------------------------------|
/// | `std::optional<T>`         | T, null or no key               | T, or left out                      |
/// | `Nullable<T>`              | T, null or no key               | T or null                           |
/// | `Bytes`                    | a list of numbers 0 to 255      | the same                            |
/// | `SecureString`             | a string, kept secret           | the string                          |
/// | `OrDefault<T>`             | T or no key, but not null       | T                                   |
/// | `json::value`              | anything                        | itself                              |
/// | a described enum           | the enumerator's name           | the same                            |
/// | `Tagged<"kind", A, B>`     | an object whose `kind` names it | the same                            |
///
/// A member whose key is a word of C++ ends with an underscore, which the key does not have. A struct with
/// `static constexpr bool refuses_unknown_keys = true` does that. A type with its own form has
/// `static Result<T> from_json(const json::value&)` and `json::value to_json() const`.
namespace vostel::record {

/// Written as null when it is empty, where optional is left out.
template <class T>
struct Nullable : std::optional<T> {
  using std::optional<T>::optional;
  Nullable(std::optional<T> value) : std::optional<T>(std::move(value)) {}
};

/// Takes a missing key as the default value.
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

/// One of several structs, told apart by the text under `Key` in the same object. Each alternative names its
/// own: `static constexpr std::string_view tag = "current";`
template <Literal Key, class... Alternatives>
struct Tagged : std::variant<Alternatives...> {
  static constexpr std::string_view key = Key;
  using std::variant<Alternatives...>::variant;
};

template <class T>
Result<T> from_json(const json::value& value);

template <class T>
json::value to_json(const T& record);

/// The record as compact JSON text.
template <class T>
std::string to_text(const T& record) {
  return json::serialize(to_json(record));
}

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
inline constexpr bool is_tagged = false;
template <Literal Key, class... Alternatives>
inline constexpr bool is_tagged<Tagged<Key, Alternatives...>> = true;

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
using Members =
    boost::describe::describe_members<T, boost::describe::mod_public | boost::describe::mod_inherited>;

/// The key of a member or the text of an enumerator.
constexpr std::string_view key_of(std::string_view name) {
  if (name.ends_with('_')) name.remove_suffix(1);
  return name;
}

inline std::unexpected<Error> wrong_type(const json::value& value, std::string_view expected) {
  return fail("invalid type: " + std::string(kind_name(value)) + ", expected " + std::string(expected));
}

template <std::integral T>
Result<T> read_integer(const json::value& value) {
  auto fits = [](auto number) { return std::in_range<T>(number); };
  if (auto* number = value.if_int64(); number && fits(*number)) return static_cast<T>(*number);
  if (auto* number = value.if_uint64(); number && fits(*number)) return static_cast<T>(*number);
  if (!value.is_int64() && !value.is_uint64()) return wrong_type(value, "an integer");
  return fail("invalid value: integer out of range, expected " +
              std::to_string(std::numeric_limits<T>::min()) + " to " +
              std::to_string(std::numeric_limits<T>::max()));
}

template <class T>
Result<T> read_enum(const json::value& value) {
  if (!value.is_string()) return wrong_type(value, "a string");
  std::optional<T> found;
  std::string names;
  boost::mp11::mp_for_each<boost::describe::describe_enumerators<T>>([&](auto enumerator) {
    auto name = key_of(enumerator.name);
    if (name == std::string_view(value.get_string())) found = enumerator.value;
    names += (names.empty() ? "`" : ", `") + std::string(name) + "`";
  });
  if (found) return *found;
  return fail("unknown variant, expected one of " + names);
}

template <class T>
Result<T> read_list(const json::value& value) {
  auto* list = value.if_array();
  if (!list) return wrong_type(value, "a list");
  T items;
  if constexpr (requires { items.reserve(0); }) items.reserve(list->size());
  for (auto& item : *list) items.push_back(TRY(from_json<typename T::value_type>(item)));
  return items;
}

template <class T>
Result<T> read_map(const json::value& value) {
  auto* object = value.if_object();
  if (!object) return wrong_type(value, "an object");
  T map;
  for (auto& [key, item] : *object) map.emplace(key, TRY(from_json<typename T::mapped_type>(item)));
  return map;
}

template <class T>
Result<T> read_struct(const json::value& value) {
  auto* object = value.if_object();
  if (!object) return wrong_type(value, "an object");
  T record{};
  std::optional<Error> error;

  // Keys that are there are read first, then the missing ones are looked for: a wrong value is told before a
  // missing one, as the reader of a stream would.
  auto each_member = [&](auto visit) {
    boost::mp11::mp_for_each<Members<T>>([&](auto member) {
      if (error) return;
      auto& place = record.*member.pointer;
      visit(key_of(member.name), place);
    });
  };
  each_member([&](std::string_view key, auto& place) {
    using Member = std::remove_reference_t<decltype(place)>;
    auto* found = object->if_contains(key);
    if (!found) return;
    auto read = from_json<Member>(*found);
    if (read)
      place = std::move(*read);
    else
      error = std::move(read.error());
  });
  if constexpr (requires { T::refuses_unknown_keys; }) {
    for (auto& [key, item] : *object) {
      bool known = false;
      std::string names;
      boost::mp11::mp_for_each<Members<T>>([&](auto member) {
        known |= key_of(member.name) == std::string_view(key);
        names += (names.empty() ? "`" : ", `") + std::string(key_of(member.name)) + "`";
      });
      if (!known && !error)
        error = Error{"unknown field `" + std::string(key) + "`, expected one of " + names};
    }
  }
  each_member([&](std::string_view key, auto& place) {
    using Member = std::remove_reference_t<decltype(place)>;
    constexpr bool may_miss = is_a<Member, std::optional> || is_a<Member, Nullable> || is_or_default<Member>;
    if (!may_miss && !object->contains(key)) error = Error{"missing field `" + std::string(key) + "`"};
  });
  if (error) return std::unexpected(std::move(*error));
  return record;
}

template <Literal Key, class... Alternatives>
Result<Tagged<Key, Alternatives...>> read_tagged(const json::value& value, Tagged<Key, Alternatives...>*) {
  auto* object = value.if_object();
  if (!object) return wrong_type(value, "an object");
  auto* tag = object->if_contains(std::string_view(Key));
  if (!tag) return fail("missing field `" + std::string(std::string_view(Key)) + "`");
  if (!tag->is_string()) return wrong_type(*tag, "a string");
  Result<Tagged<Key, Alternatives...>> result =
      fail("unknown variant, expected one of " + ((("`" + std::string(Alternatives::tag) + "` ") + ...)));
  auto attempt = [&]<class A>(A*) {
    if (A::tag != std::string_view(tag->get_string())) return false;
    auto read = from_json<A>(value);
    if (read)
      result = std::move(*read);
    else
      result = std::unexpected(std::move(read.error()));
    return true;
  };
  (attempt(static_cast<Alternatives*>(nullptr)) || ...);
  return result;
}

template <class T>
void write_members(const T& record, json::object& object) {
  boost::mp11::mp_for_each<Members<T>>([&](auto member) {
    auto& value = record.*member.pointer;
    if constexpr (is_a<std::remove_cvref_t<decltype(value)>, std::optional>) {
      if (!value) return;
    }
    object.emplace(key_of(member.name), to_json(value));
  });
}

}  // namespace detail

template <class T>
Result<T> from_json(const json::value& value) {
  using namespace detail;
  if constexpr (ReadsItself<T>) {
    return T::from_json(value);
  } else if constexpr (std::same_as<T, json::value>) {
    return value;
  } else if constexpr (std::same_as<T, json::object>) {
    if (!value.is_object()) return wrong_type(value, "an object");
    return value.get_object();
  } else if constexpr (std::same_as<T, std::monostate>) {
    return T{};
  } else if constexpr (std::same_as<T, bool>) {
    if (!value.is_bool()) return wrong_type(value, "a boolean");
    return value.get_bool();
  } else if constexpr (std::integral<T>) {
    return read_integer<T>(value);
  } else if constexpr (std::floating_point<T>) {
    if (!value.is_number()) return wrong_type(value, "a number");
    return value.to_number<T>();
  } else if constexpr (std::same_as<T, std::string>) {
    if (!value.is_string()) return wrong_type(value, "a string");
    return std::string(value.get_string());
  } else if constexpr (std::same_as<T, SecureString>) {
    if (!value.is_string()) return wrong_type(value, "a string");
    return SecureString::copy_of(value.get_string());
  } else if constexpr (std::same_as<T, SecretBytes>) {
    return SecretBytes(TRY(read_list<Bytes>(value)));
  } else if constexpr (is_a<T, std::optional> || is_a<T, Nullable>) {
    if (value.is_null()) return T{};
    return T(TRY(from_json<typename T::value_type>(value)));
  } else if constexpr (is_or_default<T>) {
    return T{TRY(from_json<typename T::Value>(value))};
  } else if constexpr (is_tagged<T>) {
    return read_tagged(value, static_cast<T*>(nullptr));
  } else if constexpr (StringMap<T>) {
    return read_map<T>(value);
  } else if constexpr (std::is_enum_v<T>) {
    return read_enum<T>(value);
  } else if constexpr (is_a<T, std::vector>) {
    return read_list<T>(value);
  } else {
    return read_struct<T>(value);
  }
}

template <class T>
json::value to_json(const T& record) {
  using namespace detail;
  if constexpr (WritesItself<T>) {
    return record.to_json();
  } else if constexpr (std::same_as<T, json::value> || std::same_as<T, json::object> ||
                       std::same_as<T, json::array>) {
    return record;
  } else if constexpr (std::same_as<T, std::monostate> || std::same_as<T, std::nullptr_t>) {
    return nullptr;
  } else if constexpr (std::same_as<T, bool> || std::floating_point<T>) {
    return record;
  } else if constexpr (std::integral<T>) {
    if constexpr (std::is_signed_v<T>)
      return int64_t{record};
    else
      return uint64_t{record};
  } else if constexpr (std::convertible_to<const T&, std::string_view>) {
    return json::string(std::string_view(record));
  } else if constexpr (std::same_as<T, SecretBytes>) {
    return json::array(record.view().begin(), record.view().end());
  } else if constexpr (is_a<T, std::optional> || is_a<T, Nullable>) {
    return record ? to_json(*record) : json::value(nullptr);
  } else if constexpr (is_or_default<T>) {
    return to_json<typename T::Value>(record);
  } else if constexpr (is_tagged<T>) {
    return std::visit(
        []<class A>(const A& alternative) {
          json::object object{{T::key, A::tag}};
          write_members(alternative, object);
          return json::value(std::move(object));
        },
        record);
  } else if constexpr (StringMap<T>) {
    json::object object;
    for (auto& [key, item] : record) object.emplace(key, to_json(item));
    return object;
  } else if constexpr (std::is_enum_v<T>) {
    return json::string(key_of(boost::describe::enum_to_string(record, "")));
  } else if constexpr (requires {
                         record.begin();
                         record.end();
                       }) {
    json::array items;
    items.reserve(record.size());
    for (auto& item : record) items.push_back(to_json(item));
    return items;
  } else {
    json::object object;
    write_members(record, object);
    return object;
  }
}

}  // namespace vostel::record
