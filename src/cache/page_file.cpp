/*
 * Reads and writes single encrypted pages of a database file. The constructor takes the salt from
 * the start of the file and derives the seal key from it. Reading checks the seal and then
 * decrypts; writing encrypts under a new random vector and then seals the result. Both share one
 * stream, whose error state and position are set anew on each call.
 */
#include "cache/page_file.h"

#include <openssl/evp.h>
#include <openssl/hmac.h>

#include "base/random.h"

namespace vostel::cache {
namespace {

// A page has 4016 usable bytes, then the 16-byte vector, then the 64-byte seal from 4032 to 4096.
constexpr size_t vector_at = usable_size, seal_at = vector_at + 16;
// The explicit length keeps the final zero byte.
constexpr std::string_view first_words("SQLite format 3\0", 16);

enum class Direction { open, close };

/// Runs AES-256-CBC in place, from `begin` to the end of the page's usable part.
bool run_cipher(Direction direction, const crypto::Key32& key, Page& page, size_t begin) {
  std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> cipher(EVP_CIPHER_CTX_new(),
                                                                         EVP_CIPHER_CTX_free);
  int written = 0;
  // Padding can be off because the length is a whole number of 16-byte blocks: 4016, or 4000 on
  // the first page. The update call then puts out everything, and no final call is needed.
  return cipher &&
         EVP_CipherInit_ex(cipher.get(), EVP_aes_256_cbc(), nullptr, key.view().data(), &page[vector_at],
                           direction == Direction::close) &&
         EVP_CIPHER_CTX_set_padding(cipher.get(), 0) &&
         EVP_CipherUpdate(cipher.get(), &page[begin], &written, &page[begin],
                          static_cast<int>(usable_size - begin));
}

/// The key of the seals is derived from the encryption key and the file's salt.
crypto::Key32 derive_seal_key(const crypto::Key32& key, std::array<uint8_t, 16> salt) {
  for (auto& byte : salt) byte ^= 0x3a;
  std::array<uint8_t, crypto::Key32::length> derived{};
  PKCS5_PBKDF2_HMAC(reinterpret_cast<const char*>(key.view().data()), static_cast<int>(key.length),
                    salt.data(), static_cast<int>(salt.size()), 2, EVP_sha512(),
                    static_cast<int>(derived.size()), derived.data());
  return crypto::Key32(std::move(derived));
}

}  // namespace

PageFile::PageFile(const fs::path& path, const crypto::Key32& key)
    : file_(path, std::ios::binary | std::ios::in | std::ios::out),
      key_(key.clone()),
      seal_key_(key.clone()) {
  std::array<uint8_t, salt_size> salt{};
  file_.read(reinterpret_cast<char*>(salt.data()), salt.size());
  seal_key_ = derive_seal_key(key, salt);
  std::error_code error;
  // A partial last page isn't counted: 10000 bytes give 2 pages.
  if (auto size = fs::file_size(path, error); !error) pages_ = size / page_size;
}

std::array<uint8_t, 64> PageFile::seal_of(size_t number, const Page& page) const {
  // Covers the encrypted bytes, the vector and the page number, lowest byte first (258 becomes 2,
  // 1, 0, 0), so a page moved to another position fails the check.
  Bytes sealed(page.begin() + static_cast<ptrdiff_t>(sealed_from(number)), page.begin() + seal_at);
  for (int shift = 0; shift < 32; shift += 8) sealed.push_back(static_cast<uint8_t>(number >> shift));
  std::array<uint8_t, 64> seal{};
  HMAC(EVP_sha512(), seal_key_.view().data(), static_cast<int>(seal_key_.length), sealed.data(),
       sealed.size(), seal.data(), nullptr);
  return seal;
}

std::optional<Page> PageFile::read(size_t number, Seal seal) {
  if (number == 0 || number > pages_) return std::nullopt;
  Page page;
  // An earlier failed read leaves error flags that would make seekg fail.
  file_.clear();
  file_.seekg(static_cast<std::streamoff>((number - 1) * page_size));
  if (!file_.read(reinterpret_cast<char*>(page.data()), page.size())) return std::nullopt;
  if (seal == Seal::required &&
      !equal_in_constant_time(seal_of(number, page), ByteView(page).subspan(seal_at)))
    return std::nullopt;
  if (!run_cipher(Direction::open, key_, page, sealed_from(number))) return std::nullopt;
  if (number == 1) std::ranges::copy(first_words, page.begin());
  return page;
}

CacheResult<void> PageFile::write(size_t number, Page page) {
  fill_random(std::span(page).subspan<vector_at, seal_at - vector_at>());
  size_t begin = sealed_from(number);
  bool sealed = run_cipher(Direction::close, key_, page, begin);
  std::ranges::copy(seal_of(number, page), page.begin() + seal_at);
  file_.clear();
  // Page 1 is written from byte 16 on, which leaves the salt in the file.
  file_.seekp(static_cast<std::streamoff>((number - 1) * page_size + begin));
  if (!sealed ||
      !file_.write(reinterpret_cast<char*>(&page[begin]),
                   static_cast<std::streamsize>(page.size() - begin)) ||
      !file_.flush())
    return refuse(Kind::OperationFailed, "Failed to repair the database: a page could not be written");
  pages_ = std::max(pages_, number);
  return {};
}

}  // namespace vostel::cache
