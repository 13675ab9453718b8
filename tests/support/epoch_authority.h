#pragma once

#include <string>
#include <vector>

#include "people/transparency/epoch_certificate.h"

namespace vostel::test {

/// When tests of the log take place, in seconds since 1970.
inline constexpr uint64_t now = 1'790'000'000;
inline constexpr uint64_t day = 86'400;
inline const std::string log_domain = "log.example.org";

/// Issues certificates for a log's epochs, like the public authorities, and records them in certificate logs
/// of its own.
class EpochAuthority {
 public:
  /// A certificate log's signed statement that it has recorded a certificate.
  struct TimeStamp {
    std::string by;    ///< the log: "One A", "One B" (both of one operator), "Two"; "Ending A" and "Ending B"
                       ///< end after ten seconds; "Stranger" isn't known
    uint64_t time_ms;  ///< since 1970
  };
  /// The content of a certificate. Tests start from a valid one and change it.
  struct Plan {
    std::vector<std::string> names;  ///< in OpenSSL's notation: "DNS:example.org"
    uint64_t valid_from;             ///< in seconds since 1970, for two days
    std::vector<TimeStamp> stamps;
    const char* usage = "serverAuth";
    const char* constraints = "CA:FALSE";
  };

  /// `digest` is the one for the root's signatures.
  explicit EpochAuthority(uint64_t now, const EVP_MD* digest = EVP_sha256());

  Plan plan(const people::EpochBinding& epoch, const std::string& domain) const;
  std::string certify(const Plan& plan) const;  ///< PEM: the leaf and its issuer

  const people::EpochTrust& trust() const { return trust_; }

 private:
  struct Issued {
    people::Certificate certificate;
    wire::EvpKey key;
  };
  struct Log {
    std::string name, operated_by;
    std::optional<uint64_t> end;
    wire::EvpKey key = new_key();
  };
  using Extensions = std::vector<std::pair<int, std::string>>;

  static wire::EvpKey new_key();
  static Issued issue(const char* name, const Issued* issuer, uint64_t valid_from, int days,
                      const Extensions& extensions, const EVP_MD* digest = EVP_sha256());
  static people::EpochTrust trust_in(const Issued& root, const std::vector<Log>& logs);
  void stamp(X509* leaf, const std::vector<TimeStamp>& stamps) const;

  std::vector<Log> logs_;
  Issued root_, between_;
  people::EpochTrust trust_;
};

}  // namespace vostel::test
