#include "record/json.h"

#include <string.h>

#include <boost/json/basic_parser_impl.hpp>
#include <memory_resource>
#include <set>
#include <string>
#include <vector>

namespace vostel::record {
namespace {

class WipingResource final : public json::memory_resource {
  // The library frees some blocks with another alignment than it asked for; none needs more than the usual
  // one.
  void* do_allocate(size_t size, size_t) override { return ::operator new(size); }
  void do_deallocate(void* memory, size_t size, size_t) override {
    explicit_bzero(memory, size);
    ::operator delete(memory);
  }
  bool do_is_equal(const json::memory_resource& other) const noexcept override { return this == &other; }
};

// Sees the text as the parser walks through it, and stops at the first key that its object already has.
struct UniqueKeys {
  static constexpr size_t max_object_size = SIZE_MAX;
  static constexpr size_t max_array_size = SIZE_MAX;
  static constexpr size_t max_key_size = SIZE_MAX;
  static constexpr size_t max_string_size = SIZE_MAX;
  using Code = boost::system::error_code;

  std::vector<std::set<std::string, std::less<>>> open;
  std::string key;

  bool on_document_begin(Code&) { return true; }
  bool on_document_end(Code&) { return true; }
  bool on_object_begin(Code&) {
    open.emplace_back();
    return true;
  }
  bool on_object_end(size_t, Code&) {
    open.pop_back();
    return true;
  }
  bool on_array_begin(Code&) { return true; }
  bool on_array_end(size_t, Code&) { return true; }
  bool on_key_part(json::string_view part, size_t, Code&) {
    key += part;
    return true;
  }
  bool on_key(json::string_view part, size_t, Code& error) {
    key += part;
    if (!open.back().insert(std::exchange(key, {})).second) error = json::error::syntax;
    return !error;
  }
  bool on_string_part(json::string_view, size_t, Code&) { return true; }
  bool on_string(json::string_view, size_t, Code&) { return true; }
  bool on_number_part(json::string_view, Code&) { return true; }
  bool on_int64(int64_t, json::string_view, Code&) { return true; }
  bool on_uint64(uint64_t, json::string_view, Code&) { return true; }
  bool on_double(double, json::string_view, Code&) { return true; }
  bool on_bool(bool, Code&) { return true; }
  bool on_null(Code&) { return true; }
  bool on_comment_part(json::string_view, Code&) { return true; }
  bool on_comment(json::string_view, Code&) { return true; }
};

}  // namespace

json::storage_ptr wiped_storage() {
  static auto& resource = *new WipingResource;
  return json::storage_ptr(&resource);
}

Result<json::value> parse(std::string_view text, json::storage_ptr storage) {
  // What the parser puts together on its way is as secret as what comes of it.
  struct Buffer {
    unsigned char memory[4096];
    ~Buffer() { explicit_bzero(memory, sizeof memory); }
  } buffer;
  json::parser parser(wiped_storage(), {}, buffer.memory, sizeof buffer.memory);
  parser.reset(std::move(storage));
  boost::system::error_code error;
  parser.write(text, error);
  if (error) return fail("invalid JSON: " + error.message());
  return parser.release();
}

Result<json::value> parse_strict(std::string_view text, json::storage_ptr storage) {
  auto value = TRY(parse(text, std::move(storage)));
  json::basic_parser<UniqueKeys> keys{json::parse_options{}};
  boost::system::error_code error;
  keys.write_some(false, text.data(), text.size(), error);
  if (error) return fail("invalid JSON: duplicate key");
  return value;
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
    json::array items(value.storage());
    items.reserve(list->size());
    for (auto& item : *list) items.push_back(sorted(item));
    return items;
  }
  if (auto* object = value.if_object()) {
    std::vector<const json::key_value_pair*> members;
    for (auto& member : *object) members.push_back(&member);
    std::ranges::sort(members, {}, [](auto* member) { return std::string_view(member->key()); });
    json::object ordered(value.storage());
    ordered.reserve(members.size());
    for (auto* member : members) ordered.emplace(member->key(), sorted(member->value()));
    return ordered;
  }
  return value;
}

}  // namespace vostel::record
