/*
 * Turns the shapes of the back end's commands, events and records into one TypeScript text and
 * compares it with the committed file. The class walks all types twice: the first pass notes in
 * ways_ which named types are given to pages, sent by them or both, and the second writes the text
 * with the names that follow from this. Named types are only referred to in commands and events;
 * their definitions come after these, sorted by name.
 */
#include <gtest/gtest.h>

#include <boost/core/demangle.hpp>
#include <set>

#include "base/file.h"
#include "bridge/events.h"
#include "source_comments.h"
#include "support/backend.h"
#include "support/must.h"

namespace vostel {
namespace {

using record::Type;

/// Writes the TypeScript types of commands, events and records, with the comments from the source.
///
/// Records that pages send may omit keys that the back end always writes. A record that is sent both ways and
/// differs in that has two types; the name of the one that pages send ends with "Input".
class TypeScript {
 public:
  std::string write(const std::map<std::string, bridge::CommandShape>& commands,
                    std::vector<const bridge::KnownEvent*> events) {
    // First collects in which ways each record is sent, then writes the text: a record's name depends on
    // that.
    std::string written;
    // Only the text of the second pass survives. During the first, text() returns an empty string
    // for each named type.
    for (bool collecting : {true, false}) {
      collecting_ = collecting;
      written = "export interface Commands {\n";
      for (auto& [name, command] : commands) {
        std::string arguments;
        // `args` as a whole may be left out only if each argument may. This is also true without
        // arguments, but then no `args` is written.
        bool may_miss =
            std::ranges::all_of(command.arguments, [](auto& each) { return each.second->may_miss(); });
        for (auto& [key, type] : command.arguments)
          arguments += (arguments.empty() ? "" : "; ") + member(key, *type, Way::sent);
        written += comment(comments_.of_command(name), "  ");
        written += "  " + quoted_if_needed(name) + "(" +
                   (arguments.empty() ? "" : (may_miss ? "args?: { " : "args: { ") + arguments + " }") +
                   "): " + text(*command.result, Way::given) + "\n";
      }
      written += "}\n\nexport interface Events {\n";
      std::ranges::sort(events, {}, &bridge::KnownEvent::name);
      for (auto* event : events) {
        auto name = std::string(event->name());
        written += comment(comments_.of_event(name), "  ");
        // A name that ends with a dash is a prefix for an id: `job-` becomes a key that matches
        // each string beginning with `job-`.
        name = name.ends_with('-') ? "[id: `" + name + "${string}`]" : quoted_if_needed(name);
        // Bytes that are a whole payload reach the page as a Uint8Array, whereas Bytes inside
        // other types are written as number[] by plain().
        written +=
            "  " + name + ": " +
            (*event->payload().id == typeid(Bytes) ? "Uint8Array" : text(event->payload(), Way::given)) +
            "\n";
      }
      written += "}\n";
    }
    // ways_ is ordered by address, which can change from run to run, so the names give the order
    // here. A type that is the same both ways has one name for both and is written once.
    std::map<std::string, std::string> sorted;
    for (auto& [type, ways] : ways_)
      for (Way way : ways) sorted.insert_or_assign(name_of(*type, way), definition(*type, way));
    for (auto& [name, definition] : sorted) written += "\n" + definition;
    return written;
  }

 private:
  enum class Way { given, sent };

  static std::string quoted_if_needed(std::string name) {
    auto is_plain = [](char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; };
    return std::ranges::all_of(name, is_plain) ? name : "\"" + name + "\"";
  }

  static std::string comment(const test::SourceComments::Lines& lines, std::string_view indent) {
    if (lines.empty()) return "";
    std::string text;
    for (auto& line : lines) text += (text.empty() ? "/** " : "\n" + std::string(indent) + " *  ") + line;
    return std::string(indent) + text + " */\n";
  }

  static std::string whole_name(const Type& type) { return boost::core::demangle(type.id->name()); }
  static std::string short_name(const Type& type) {
    auto name = whole_name(type);
    // Without a colon rfind() returns npos, and npos + 1 is 0, so the whole name remains.
    return name.substr(name.rfind(':') + 1);
  }

  /// Types in different folders may have the same name. Then the folder's name is put before it.
  std::string name_of(const Type& type, Way way) {
    auto name = short_name(type);
    for (auto& [other, ways] : ways_)
      if (*other->id != *type.id && short_name(*other) == name) {
        // With a second Entry elsewhere, vostel::hosts::Entry is cut to "hosts" and becomes
        // HostsEntry. The other one gets its own folder's name in the same way, as the clash is
        // found from both sides.
        auto whole = whole_name(type);
        auto folder = whole.substr(whole.find("::") + 2);
        folder = folder.substr(0, folder.find("::"));
        folder[0] = static_cast<char>(std::toupper(folder[0]));
        name = folder + name;
        break;
      }
    return way == Way::sent && differs(type) ? name + "Input" : name;
  }

  /// Whether a record is sent both ways and needs a type for each.
  bool differs(const Type& type) {
    // While ways are still being collected no answer would be final, and a type that goes only one
    // way needs no second name.
    if (collecting_ || ways_[&type].size() < 2) return false;
    auto [known, is_new] =
        differs_.try_emplace(&type, false);  // assumed for now, in case the record contains itself
    // body() comes back here through the names of members. So a record also differs if only a
    // record within it does, because one body then has the name with "Input" and the other the
    // name without.
    if (is_new) differs_[&type] = body(type, Way::sent) != body(type, Way::given);
    return differs_[&type];
  }

  std::string member(std::string_view key, const Type& type, Way way) {
    // A given optional string is written as `key?: string`. When pages send it, the type keeps the
    // `| null` from text(), and may_miss() decides on the question mark.
    bool may_miss = way == Way::sent ? type.may_miss() : type.form == Type::optional;
    auto& inner = way == Way::given && type.form == Type::optional ? *type.item : type;
    return quoted_if_needed(std::string(key)) + (may_miss ? "?: " : ": ") + text(inner, way);
  }

  /// In one line, unless a value has a comment.
  std::string literals(const Type& type) {
    // Builds both forms side by side, since only after the last value is it known whether one of
    // them has a comment.
    std::string line, lines;
    bool commented = false;
    for (size_t i = 0; i < type.choices.size(); ++i) {
      auto text = "\"" + std::string(type.choices[i].text) + "\"";
      auto about = comment(comments_.of_enumerator(whole_name(type), i), "  ");
      commented |= !about.empty();
      line += (i ? " | " : " ") + text;
      lines += "\n" + about + "  | " + text;
    }
    return commented ? lines : line;
  }

  std::string text(const Type& type, Way way) {
    // The order of these checks matters. A json value with its own TypeScript is written in place,
    // and a string with an item as that item, before the types that are referred to by name are
    // handled.
    if (*type.id == typeid(json::value) && !type.typescript.empty()) return std::string(type.typescript);
    if (*type.id == typeid(std::string) && type.item) return text(*type.item, way);
    if (!type.typescript.empty() || type.form == Type::choice || type.form == Type::record) {
      if (!collecting_) return name_of(type, way);
      // Only the first visit in each way goes on into the members. This ends the recursion for
      // records that contain themselves.
      bool is_new = ways_[&type].insert(way).second;
      if (is_new && type.typescript.empty()) body(type, way);  // collects its members
      return {};
    }
    switch (type.form) {
      case Type::list: {
        auto item = text(*type.item, way);
        // In TypeScript [] binds more tightly than |, so `string | null` must become `(string |
        // null)[]`. A space is taken as the sign for this, which also puts harmless brackets
        // around `Record<string, number>`.
        return item.contains(' ') ? "(" + item + ")[]" : item + "[]";
      }
      case Type::map:
        return "Record<string, " + text(*type.item, way) + ">";
      case Type::optional:
      case Type::nullable:
        return text(*type.item, way) + " | null";
      case Type::or_default:
        return text(*type.item, way);
      case Type::tagged: {
        // With a tag named kind, a choice a with fields and a choice b without give `({ kind: "a"
        // } & A) | ({ kind: "b" })`.
        std::string all;
        for (auto& choice : type.choices) {
          all += (all.empty() ? "" : " | ") + ("({ " + std::string(type.tag)) + ": \"" +
                 std::string(choice.text) + "\" }";
          if (!choice.type->fields.empty()) all += " & " + text(*choice.type, way);
          all += ")";
        }
        return all;
      }
      default:
        return plain(*type.id, way);
    }
  }

  static std::string plain(const std::type_info& id, Way way) {
    if (id == typeid(bool)) return "boolean";
    for (auto* number :
         {&typeid(int8_t), &typeid(int16_t), &typeid(int32_t), &typeid(int64_t), &typeid(uint8_t),
          &typeid(uint16_t), &typeid(uint32_t), &typeid(uint64_t), &typeid(float), &typeid(double)})
      if (id == *number) return "number";
    for (auto* text : {&typeid(std::string), &typeid(std::string_view), &typeid(SecureString)})
      if (id == *text) return "string";
    if (id == typeid(Bytes) || id == typeid(SecretBytes)) return "number[]";
    if (id == typeid(std::nullptr_t) || id == typeid(std::monostate)) return "null";
    if (id == typeid(json::value)) return "unknown";
    if (id == typeid(json::array)) return "unknown[]";
    if (id == typeid(json::object)) return way == Way::sent ? "object" : "Record<string, unknown>";
    // Fails the test without ending it, so one run can report several such types.
    ADD_FAILURE() << "What do pages take " << boost::core::demangle(id.name())
                  << " for? Let it say `typescript`.";
    return "never";
  }

  std::string body(const Type& type, Way way) {
    std::string members;
    for (auto& field : type.fields)
      members += comment(comments_.of_member(whole_name(type), field.key), "  ") + "  " +
                 member(field.key, *field.type, way) + "\n";
    return members;
  }

  std::string definition(const Type& type, Way way) {
    auto about = comment(comments_.of_type(whole_name(type)), ""), name = name_of(type, way);
    if (!type.typescript.empty())
      return about + "export type " + name + " = " + std::string(type.typescript) + "\n";
    if (type.form == Type::choice) return about + "export type " + name + " =" + literals(type) + "\n";
    return about + "export interface " + name + " {\n" + body(type, way) + "}\n";
  }

  test::SourceComments comments_{VOSTEL_SOURCE_DIR "/src"};
  bool collecting_ = true;
  std::map<const Type*, std::set<Way>> ways_;
  // The answers of differs(). An entry also marks a record whose two bodies are just being
  // compared.
  std::map<const Type*, bool> differs_;
};

/// Pages are type-checked against this file, so it must match the back end.
TEST(Contract, MatchesTheCommittedTypeScriptFile) {
  constexpr auto file = VOSTEL_SOURCE_DIR "/front/src/backend/contract.ts";
  test::Backend backend;
  auto written =
      "// What pages and the back end exchange. The back end writes this file: see "
      "tests/app/contract_test.cpp.\n\n" +
      TypeScript().write(backend.command_shapes(), bridge::KnownEvent::all());
  // Comes before reading, so a run that renews the file compares with what it has just written.
  if (getenv("VOSTEL_RENEW")) test::must(write_file(file, as_bytes(written)));
  auto there = read_file(file);
  EXPECT_TRUE(there && as_text(*there) == written)
      << "front/src/backend/contract.ts is out of date. To renew it, run this test with VOSTEL_RENEW=1.";
}

}  // namespace
}  // namespace vostel
