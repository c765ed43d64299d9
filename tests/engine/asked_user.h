#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "engine/frame/login_hosts.h"

namespace test {

// Stands in for the user, whom the client asks whether a host may have the login of an address. One at a time.
class AskedUser {
 public:
  AskedUser() {
    questions_.clear();
    qx::AskForLoginHost = [](const std::string& address, const std::string& host, qx::LoginPurpose,
                             std::function<void(bool)> done) {
      questions_.push_back(address + " " + host);
      answer_ = std::move(done);
    };
  }
  ~AskedUser() {
    qx::AskForLoginHost = nullptr;
    answer_ = nullptr;
  }
  AskedUser(const AskedUser&) = delete;

  const std::vector<std::string>& questions() const { return questions_; }
  void Answer(bool may_have_login) { answer_(may_have_login); }  // the last one

 private:
  static inline std::vector<std::string> questions_;
  static inline std::function<void(bool)> answer_;
};

}  // namespace test
