/*
 * Reads the saved places into a map once, on construction. Later lookups and changes touch just
 * that map, and save() writes it back as a whole.
 */
#include "desk/places.h"

#include "base/log.h"

namespace vostel::desk {
namespace {

constexpr Log log{"vostel_lib::desk"};

Result<std::map<std::string, WindowPlace>> load(const fs::path& file) {
  auto content = read_file(file, 1 << 20);
  // An absent file gives an empty map without a warning. Other errors from reading or parsing
  // reach the constructor, which logs them and keeps the map empty.
  if (!content && content.error().kind == FileError::Kind::absent) return {};
  auto text = TRY(std::move(content));
  return record::from_json<std::map<std::string, WindowPlace>>(TRY(record::parse_strict(as_text(text))));
}

}  // namespace

Places::Places(fs::path file) : file_(std::move(file)) {
  if (auto places = load(file_))
    places_ = std::move(*places);
  else
    log.warn("[Windows] The saved window places can't be used: {}", places.error().text);
}

std::optional<WindowPlace> Places::find(const std::string& label) const {
  auto found = places_.find(label);
  return found == places_.end() ? std::nullopt : std::optional(found->second);
}

void Places::save() const {
  if (auto saved = write_file(file_, as_bytes(record::to_text(places_))); !saved)
    log.warn("[Windows] The window places are not saved: {}", saved.error().reason);
}

}  // namespace vostel::desk
