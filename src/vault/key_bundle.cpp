#include "vault/key_bundle.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>
#include <zip.h>

#include <algorithm>
#include <memory>

#include "base/encoding.h"

namespace vostel::vault {
namespace {

std::string_view extension_of(std::string_view original_format) {
  constexpr std::pair<std::string_view, std::string_view> extensions[] = {
      {"open_ssh", ".key"}, {"pem_rsa", ".pem"}, {"pem_dsa", ".pem"},
      {"pem_ec", ".pem"},   {"ppk_v2", ".ppk"},  {"ppk_v3", ".ppk"},
  };
  for (auto& [format, extension] : extensions)
    if (format == original_format) return extension;
  return ".original";
}

/// A ZIP archive in memory. Data added to it must stay valid until it is finished.
class ZipArchive {
 public:
  ZipArchive() {
    zip_error_t error;
    zip_error_init(&error);
    buffer_ = zip_source_buffer_create(nullptr, 0, 0, &error);
    archive_ = zip_open_from_source(buffer_, ZIP_TRUNCATE, &error);
    if (archive_) zip_source_keep(buffer_);  // keeps the bytes when the archive is freed
    zip_error_fini(&error);
  }
  ~ZipArchive() {
    if (archive_) zip_discard(archive_);
    zip_source_free(buffer_);
  }
  ZipArchive(const ZipArchive&) = delete;

  Result<void> add(const std::string& name, std::string_view content) {
    constexpr uint16_t first_of_january_1980 = 1 << 5 | 1;  // so that equal keys give equal bytes
    auto* source = zip_source_buffer(archive_, content.data(), content.size(), 0);
    auto index = zip_file_add(archive_, name.c_str(), source, ZIP_FL_ENC_UTF_8);
    if (index < 0) {
      zip_source_free(source);
      return fail(reason());
    }
    zip_file_set_dostime(archive_, static_cast<zip_uint64_t>(index), 0, first_of_january_1980, 0);
    return {};
  }

  Result<SecretBytes> finish() {
    if (zip_close(archive_) != 0) return fail(reason());
    archive_ = nullptr;
    zip_stat_t size;
    zip_source_open(buffer_);
    zip_source_stat(buffer_, &size);
    SecretBytes bytes{Bytes(size.size)};
    zip_source_read(buffer_, bytes.data(), bytes.size());
    zip_source_close(buffer_);
    return bytes;
  }

 private:
  std::string reason() const { return zip_strerror(archive_); }

  zip_source_t* buffer_;
  zip_t* archive_;
};

}  // namespace

std::string key_file_base_name(std::string_view label) {
  std::string name;
  auto size = static_cast<int32_t>(label.size());
  for (int32_t at = 0; at < size;) {
    int32_t begin = at;
    UChar32 character;
    U8_NEXT(label.data(), at, size, character);
    bool stays = character == '-' || u_isUAlphabetic(character) ||
                 U_GET_GC_MASK(character) & (U_GC_ND_MASK | U_GC_NL_MASK | U_GC_NO_MASK);
    if (stays)
      name += label.substr(begin, at - begin);
    else
      name += '_';
  }
  return name.empty() ? "key" : name;
}

Result<KeyBundleExport> build_key_bundle(const SshKeyPayload& key) {
  auto name = key_file_base_name(key.label);
  ZipArchive archive;
  auto add = [&](std::string_view what, std::string_view extension,
                 std::string_view content) -> Result<void> {
    auto added = archive.add(name + std::string(extension), content);
    if (!added) return fail(fmt::format("Failed to create {} file in ZIP: {}", what, added.error().text));
    return {};
  };
  TRY(add("public key", ".pub", key.public_key));
  if (key.private_key) TRY(add("private key", "", *key.private_key));
  if (key.original_private_key && key.original_format)
    TRY(add("original key", extension_of(*key.original_format), *key.original_private_key));

  auto bytes = archive.finish();
  if (!bytes) return fail("Failed to finalize ZIP archive: " + bytes.error().text);
  return KeyBundleExport{SecureString(to_base64(*bytes)), name + ".zip"};
}

}  // namespace vostel::vault
