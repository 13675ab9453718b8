/*
 * Turns a request's path into the decompressed content of an embedded file. serve() normalizes the
 * path with key_of(), tries up to four candidates through lookup_asset(), and takes the content
 * type from the candidate that matched, not from the request. lookup_asset() changes no member and
 * has a decoder of its own for each call, so parallel calls share only the table.
 */
#include "desk/assets.h"

#include <brotli/decode.h>

#include <algorithm>
#include <array>
#include <memory>

#include "base/encoding.h"
#include "base/log.h"

namespace vostel::desk {
namespace {

constexpr Log log{"vostel_lib::desk"};

std::string percent_decoded(std::string_view text) {
  std::string decoded;
  for (size_t i = 0; i < text.size(); i++) {
    // A "%" without two hexadecimal digits behind it stays as it is: "%41b" gives "Ab", "5%" stays
    // "5%". At the end of the text, substr() returns fewer characters, and the size check rejects
    // an empty result.
    if (auto byte = text[i] == '%' ? from_hex(text.substr(i + 1, 2)) : std::nullopt;
        byte && byte->size() == 1) {
      decoded += static_cast<char>(byte->front());
      i += 2;
    } else {
      decoded += text[i];
    }
  }
  return decoded;
}

/// Normalizes "/a//./b/" to "/a/b". Keeps "..", so that such a path matches no file.
std::string key_of(std::string_view path) {
  // Decoded before it is split, so that "%2F" separates parts and "%2E" counts as a dot.
  auto decoded = percent_decoded(path);
  std::string key;
  for (size_t begin = 0; begin <= decoded.size();) {
    auto end = std::min(decoded.find_first_of("/\\", begin), decoded.size());
    auto part = std::string_view(decoded).substr(begin, end - begin);
    if (!part.empty() && part != ".") key.append("/").append(part);
    begin = end + 1;
  }
  return key.empty() ? "/index.html" : key;
}

std::string_view content_type(std::string_view path) {
  static constexpr auto types = std::to_array<std::pair<std::string_view, std::string_view>>({
      {".html", "text/html"},
      {".js", "text/javascript"},
      {".css", "text/css"},
      {".svg", "image/svg+xml"},
      {".webp", "image/webp"},
      {".png", "image/png"},
      {".woff", "application/font-woff"},
      {".woff2", "application/font-woff"},
      {".json", "application/json"},
      {".wasm", "application/wasm"},
  });
  // The order of the table doesn't matter, as none of its endings is the end of another.
  auto found = std::ranges::find_if(types, [&](auto& type) { return path.ends_with(type.first); });
  return found == types.end() ? "application/octet-stream" : found->second;
}

}  // namespace

std::optional<Assets::File> Assets::serve(std::string_view path) const {
  auto key = key_of(path);
  std::string last;
  // "/a" leads to "/a", "/a.html", "/a/index.html" and "/index.html", so a missing image gets the
  // main page as text/html.
  for (auto& candidate : {key, key + ".html", key + "/index.html", std::string("/index.html")}) {
    if (!last.empty()) log.debug("Asset `{}` not found; fallback to {}", last, candidate);
    if (auto content = lookup_asset(candidate)) return File{content_type(candidate), std::move(*content)};
    last = candidate;
  }
  log.error("Asset not found: {}", key);
  return std::nullopt;
}

std::optional<std::string> Assets::lookup_asset(std::string_view path) const {
  auto found = std::ranges::find(table_, path, &Asset::path);
  if (found == table_.end()) return std::nullopt;

  std::unique_ptr<BrotliDecoderState, decltype(&BrotliDecoderDestroyInstance)> decoder(
      BrotliDecoderCreateInstance(nullptr, nullptr, nullptr), BrotliDecoderDestroyInstance);
  size_t left = found->brotli.size();
  auto* next = reinterpret_cast<const uint8_t*>(found->brotli.data());
  std::string content;
  while (true) {
    // Without room for output, the decoder keeps it in its own buffer. A piece is valid only until
    // the decoder's next call, so it's copied at once.
    size_t no_room = 0;
    auto state = BrotliDecoderDecompressStream(decoder.get(), &left, &next, &no_room, nullptr, nullptr);
    size_t size = 0;
    auto* piece = BrotliDecoderTakeOutput(decoder.get(), &size);
    content.append(reinterpret_cast<const char*>(piece), size);
    if (state == BROTLI_DECODER_RESULT_SUCCESS) return content;
    // The whole stream was passed in at the start: a wish for more input means that it's cut off,
    // and fails like damaged data.
    if (state != BROTLI_DECODER_RESULT_NEEDS_MORE_OUTPUT) return std::nullopt;
  }
}

}  // namespace vostel::desk
