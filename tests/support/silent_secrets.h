#pragma once

#include <future>

#include "platform/secret_store.h"

namespace vostel::test {

/// Lets a credential store respond to no call until this object is destroyed.
class SilentSecrets {
 public:
  explicit SilentSecrets(platform::MemorySecretStore& store) {
    store.response = std::async(std::launch::deferred, [calls = calls_] {
                       calls->first.set_value();
                       calls->response.get_future().wait();
                     }).share();
  }
  ~SilentSecrets() { calls_->response.set_value(); }

  void wait_for_call() { calls_->first.get_future().wait(); }

 private:
  struct Calls {
    std::promise<void> first, response;
  };
  std::shared_ptr<Calls> calls_ = std::make_shared<Calls>();
};

}  // namespace vostel::test
