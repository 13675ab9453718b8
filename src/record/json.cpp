/*
 * Turns JSON text into Boost.JSON values and back, with care for memory that may hold secrets.
 * Both public parsers share one internal parse(), which feeds the library's event parser. Its
 * events go to Builder, which piles up values on a stack and joins them when a list or object
 * ends. The caller chooses the storage of the result, while the stack itself works in memory that
 * is wiped. Formatting and sorting walk a finished value recursively.
 */
#include "record/json.h"

#include <string.h>

#include <boost/json/basic_parser_impl.hpp>
#include <charconv>
#include <cmath>
#include <memory_resource>
#include <set>
#include <string>
#include <vector>

namespace vostel::record {
namespace {

class WipingResource final : public json::memory_resource {
  // The library frees some blocks with another alignment than it requested. None needs more than the default.
  void* do_allocate(size_t size, size_t) override { return ::operator new(size); }
  void do_deallocate(void* memory, size_t size, size_t) override {
    // A memset right before the delete could be optimized away, since nothing reads the memory any
    // more.
    explicit_bzero(memory, size);
    ::operator delete(memory);
  }
  // Boost.JSON can move a value between containers without copying only if their storages compare
  // equal. There is one instance, so identity is enough.
  bool do_is_equal(const json::memory_resource& other) const noexcept override { return this == &other; }
};

// Working memory, wiped because it may have the same secrets as the JSON.
struct Buffer {
  unsigned char memory[4096];
  ~Buffer() { explicit_bzero(memory, sizeof memory); }
};

/// Builds the value of a text. The library's own builder loses precision in one of ten long fractions.
class Builder {
 public:
  static constexpr size_t max_object_size = json::object::max_size();
  static constexpr size_t max_array_size = json::array::max_size();
  static constexpr size_t max_key_size = json::string::max_size();
  static constexpr size_t max_string_size = json::string::max_size();
  using Code = boost::system::error_code;

  Builder(json::storage_ptr storage, Buffer& buffer, bool unique_keys)
      : stack_(wiped_storage(), buffer.memory, sizeof buffer.memory), unique_keys_(unique_keys) {
    // The stack's own memory starts in the buffer and grows into wiped storage. This sets another
    // storage, that of the finished value.
    stack_.reset(std::move(storage));
  }
  json::value release() { return stack_.release(); }
  const char* fault = nullptr;  ///< an error of our own, which the parser can't describe

  bool on_document_begin(Code&) { return true; }
  bool on_document_end(Code&) { return true; }
  bool on_object_begin(Code&) {
    // One set per open object, so {"a": {"a": 1}} passes: the inner key is compared only with its
    // siblings.
    if (unique_keys_) open_.emplace_back();
    return true;
  }
  bool on_object_end(size_t size, Code&) {
    if (unique_keys_) open_.pop_back();
    return stack_.push_object(size), true;
  }
  bool on_array_begin(Code&) { return true; }
  bool on_array_end(size_t size, Code&) { return stack_.push_array(size), true; }
  // A key may come in parts, the last of them in on_key(). The stack joins them for the value,
  // key_ does so for the comparison.
  bool on_key_part(json::string_view part, size_t, Code&) {
    if (unique_keys_) key_ += part;
    return stack_.push_chars(part), true;
  }
  bool on_key(json::string_view part, size_t, Code& error) {
    stack_.push_key(part);
    if (!unique_keys_) return true;
    key_ += part;
    // Takes the whole key and leaves key_ empty for the next one. insert() tells whether the key
    // was new to the innermost object.
    return open_.back().insert(std::exchange(key_, {})).second || refuse("duplicate key", error);
  }
  bool on_string_part(json::string_view part, size_t, Code&) { return stack_.push_chars(part), true; }
  bool on_string(json::string_view part, size_t, Code&) { return stack_.push_string(part), true; }
  bool on_number_part(json::string_view, Code&) { return true; }
  bool on_int64(int64_t number, json::string_view, Code&) { return stack_.push_int64(number), true; }
  // Gets integers from 9223372036854775808 on, which don't fit int64_t. Those too large for
  // uint64_t arrive in on_double().
  bool on_uint64(uint64_t number, json::string_view, Code&) { return stack_.push_uint64(number), true; }
  bool on_double(double roughly, json::string_view text, Code& error) {
    // JSON can't represent infinity, so it couldn't be written again.
    if (std::isinf(roughly)) return refuse("number out of range", error);
    double number = 0;  // stays 0 if the number is too small
    // Reads the digits again to get the nearest double. This needs the number in one piece, which
    // holds since parse() passes the whole text in one call.
    std::from_chars(text.begin(), text.end(), number);
    return stack_.push_double(number), true;
  }
  bool on_bool(bool flag, Code&) { return stack_.push_bool(flag), true; }
  bool on_null(Code&) { return stack_.push_null(), true; }
  bool on_comment_part(json::string_view, Code&) { return true; }
  bool on_comment(json::string_view, Code&) { return true; }

 private:
  // An error code can't carry our text, so a general one stops the parser and fault keeps the
  // reason. Returns false so that a handler can return the call itself.
  bool refuse(const char* why, Code& error) {
    fault = why;
    error = json::error::syntax;
    return false;
  }

  json::value_stack stack_;
  bool unique_keys_;
  std::vector<std::set<std::string, std::less<>>> open_;  ///< the keys of all enclosing objects
  std::string key_;
};

Result<json::value> parse(std::string_view text, json::storage_ptr storage, bool unique_keys) {
  // Declared before the parser, and so destroyed after it: the parser's stack works in this
  // memory.
  Buffer buffer;
  json::basic_parser<Builder> parser(json::parse_options{}, std::move(storage), buffer, unique_keys);
  boost::system::error_code error;
  size_t read = parser.write_some(false, text.data(), text.size(), error);
  // The parser stops after one complete value: of "1 2" it reads two characters, and the 2 is left
  // over.
  if (!error && read < text.size()) error = json::error::extra_data;
  if (error)
    return fail("invalid JSON: " + (parser.handler().fault ? parser.handler().fault : error.message()));
  return parser.handler().release();
}

void write_indented(const json::value& value, size_t depth, std::string& text) {
  auto line = [&](size_t depth) { text.append("\n").append(2 * depth, ' '); };
  auto list = [&](auto& items, std::string_view brackets, auto write) {
    text += brackets[0];
    for (bool first = true; auto& item : items) {
      if (!std::exchange(first, false)) text += ',';
      line(depth + 1);
      write(item);
    }
    if (!items.empty()) line(depth);
    text += brackets[1];
  };
  if (auto* object = value.if_object())
    list(*object, "{}", [&](auto& member) {
      text += json::serialize(json::string(member.key())) + ": ";
      write_indented(member.value(), depth + 1, text);
    });
  else if (auto* array = value.if_array())
    list(*array, "[]", [&](auto& item) { write_indented(item, depth + 1, text); });
  else
    text += json::serialize(value);
}

}  // namespace

json::storage_ptr wiped_storage() {
  // Never destroyed, since values in static objects may still free memory at exit. The storage_ptr
  // doesn't own it.
  static auto& resource = *new WipingResource;
  return json::storage_ptr(&resource);
}

Result<json::value> parse(std::string_view text, json::storage_ptr storage) {
  return parse(text, std::move(storage), false);
}

Result<json::value> parse_strict(std::string_view text, json::storage_ptr storage) {
  return parse(text, std::move(storage), true);
}

SecureString to_secret_text(const json::value& value) {
  // Measures the text first and then writes it into memory of that size: a growing string would leave copies
  // behind.
  Buffer buffer;
  json::serializer writer;
  auto next = [&] { return writer.read(reinterpret_cast<char*>(buffer.memory), sizeof buffer.memory); };
  size_t size = 0;
  for (writer.reset(&value); !writer.done();) size += next().size();
  std::string text;
  text.reserve(size);
  for (writer.reset(&value); !writer.done();) text += next();
  return SecureString(std::move(text));
}

std::string indented(const json::value& value) {
  std::string text;
  write_indented(value, 0, text);
  return text;
}

std::string_view kind_name(const json::value& value) {
  switch (value.kind()) {
    case json::kind::null:
      return "null";
    case json::kind::bool_:
      return "a boolean";
    case json::kind::int64:
    case json::kind::uint64:
      return "an integer";
    case json::kind::double_:
      return "a fraction";
    case json::kind::string:
      return "a string";
    case json::kind::array:
      return "a list";
    case json::kind::object:
      return "an object";
  }
  return "nothing";
}

json::value sorted(const json::value& value) {
  if (auto* list = value.if_array()) {
    // Uses the storage of the source, so a copy of secrets is wiped too if the original is.
    json::array items(value.storage());
    items.reserve(list->size());
    for (auto& item : *list) items.push_back(sorted(item));
    return items;
  }
  if (auto* object = value.if_object()) {
    std::vector<const json::key_value_pair*> members;
    for (auto& member : *object) members.push_back(&member);
    // Compares bytes as unsigned, so "B" comes before "a", and "é" in UTF-8 after both. The object
    // built below keeps the order of insertion.
    std::ranges::sort(members, {}, [](auto* member) { return std::string_view(member->key()); });
    json::object ordered(value.storage());
    ordered.reserve(members.size());
    for (auto* member : members) ordered.emplace(member->key(), sorted(member->value()));
    return ordered;
  }
  return value;
}

}  // namespace vostel::record
