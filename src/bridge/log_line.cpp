/*
 * Fills in the names in braces of log lines, and checks beforehand that each may be printed. Both
 * passes go through fill() and find(): check() runs them with types alone and throws on a name
 * that it can't accept, while write() runs them with the JSON of a real call. write() doesn't
 * repeat the check, so a line must have passed check() with the same shape first.
 */
#include "bridge/log_line.h"

#include <functional>

namespace vostel::bridge {
namespace {

/// Returns the text with each name in braces replaced by `value(name)`.
std::string fill(std::string_view text, const std::function<std::string(std::string_view)>& value) {
  // Inserted values aren't searched again, so braces inside an argument stay as they are. A "{"
  // without a later "}" is copied unchanged.
  std::string filled;
  for (size_t open, close;
       (open = text.find('{')) != text.npos && (close = text.find('}', open)) != text.npos;) {
    filled += text.substr(0, open);
    filled += value(text.substr(open + 1, close - open - 1));
    text.remove_prefix(close + 1);
  }
  return filled.append(text);
}

/// A value of a call. Without JSON, only its type is known.
struct Value {
  const record::Type* type;
  const json::value* json = nullptr;

  /// Returns no type if there is no such member.
  Value member(std::string_view key) const {
    auto* record = type;
    while (record->may_miss()) record = record->item;
    auto field = std::ranges::find(record->fields, key, &record::Field::key);
    if (field == record->fields.end()) return {nullptr};
    // Without a JSON object the member still has its type, which is all that check() needs;
    // print() then gives "None".
    auto* object = json ? json->if_object() : nullptr;
    return {field->type, object ? object->if_contains(key) : nullptr};
  }

  /// Whether it's a text, a number or a list, and never a secret.
  bool is_printable() const {
    auto* plain = type;
    while (plain->may_miss()) plain = plain->item;
    // A list passes whatever its items are, because print() shows just their number.
    if (plain->form == record::Type::list || plain->form == record::Type::choice) return true;
    if (plain->form != record::Type::plain) return false;
    for (auto* secret : {&typeid(SecureString), &typeid(SecretBytes), &typeid(Bytes), &typeid(json::value),
                         &typeid(json::object), &typeid(json::array)})
      if (*plain->id == *secret) return false;
    return plain->typescript.empty() || plain->typescript == "string" || plain->typescript == "number";
  }

  std::string print() const {
    if (!json || json->is_null()) return "None";
    // Comes before the optional case, so an optional list with 3 items prints as 3, without
    // "Some".
    if (auto* list = json->if_array()) return std::to_string(list->size());
    bool is_optional = type->form == record::Type::optional || type->form == record::Type::nullable;
    if (is_optional) return "Some(" + json::serialize(*json) + ")";
    return json->is_string() ? std::string(json->get_string()) : json::serialize(*json);
  }
};

// For "input.hostId", this finds the argument "input", cuts "input." off the name and then looks
// up the member "hostId". An unknown part ends the walk with a null type.
Value find(const CommandShape& shape, const json::value* arguments, const json::value* result,
           std::string_view name) {
  auto first = name.substr(0, name.find('.'));
  auto argument = std::ranges::find(shape.arguments, first, &decltype(shape.arguments)::value_type::first);
  Value value{shape.result, result};
  if (first != "result") {
    if (argument == shape.arguments.end()) return {nullptr};
    auto* object = arguments ? arguments->if_object() : nullptr;
    value = {argument->second, object ? object->if_contains(first) : nullptr};
  }
  while (value.type && first.size() < name.size()) {
    name.remove_prefix(first.size() + 1);
    first = name.substr(0, name.find('.'));
    value = value.member(first);
  }
  return value;
}

}  // namespace

void LogLine::check(const CommandShape& shape) const {
  auto known = shape;
  // A result exists only after success. In other lines, {result} finds a null type and throws
  // below.
  if (when != succeeds) known.result = nullptr;
  fill(text, [&](std::string_view name) {
    if (name == "command" || (name == "error" && when == fails)) return "";
    auto value = find(known, nullptr, nullptr, name);
    if (!value.type || !value.is_printable())
      throw std::logic_error(fmt::format("{} has no value {{{}}} for its log line", command, name));
    return "";
  });
}

void LogLine::write(const Log& log, const CommandShape& shape, const json::value& arguments,
                    const Result<std::string>* answer) const {
  json::value result;
  // Parsing is skipped for lines that don't use the result, since the answer may be long.
  if (answer && *answer && text.contains("{result")) result = json::parse(**answer);
  log.write(level, fill(text, [&](std::string_view name) {
              if (name == "command") return std::string(command);
              if (name != "error") return find(shape, &arguments, &result, name).print();
              // check() accepts {error} only in lines for failures, so `answer` must point to an
              // error here.
              auto& error = answer->error();
              if (error.detail.empty()) return error.text;
              return error.text.contains(error.detail) ? error.detail
                                                       : error.detail + " (" + error.text + ")";
            }));
}

}  // namespace vostel::bridge
