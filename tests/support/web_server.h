#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>

namespace vostel::test {

/// An HTTPS server on this computer, with a certificate and a thread of its own.
class WebServer {
 public:
  struct Request {
    std::string method, target, body;
    std::multimap<std::string, std::string> headers;  ///< by their names in lower case

    /// Returns a header, or an empty text.
    std::string_view operator[](std::string_view name) const;
  };
  struct Answer {
    unsigned status = 200;
    std::string body;
    enum class Manner { plain, silent, endless } manner = Manner::plain;
    std::map<std::string, std::string> headers = {};
  };

  explicit WebServer(std::function<Answer(const Request&)> answer);
  ~WebServer();

  std::string url() const;
  const std::string& certificate() const;  ///< clients must trust it

 private:
  struct Running;
  std::unique_ptr<Running> running_;
};

}  // namespace vostel::test
