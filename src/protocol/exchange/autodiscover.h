#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <string>

#include "protocol/http/url_request.h"

namespace as {

// Finds the server of a mail address. The password goes over TLS only, and the server that is found has it, too. Lives
// on the thread that starts it; who destroys it hears nothing more, and the callback may do so.
class AutoDiscover {
 public:
  enum Code { kFound = 0, kLoginRefused = 1, kNotFound = 2 };
  // The address may be another one than it was asked for. Not found: both are "".
  using Callback = std::function<void(Code code, const std::string& address, const std::string& server_url)>;

  AutoDiscover(std::string address, std::string password)
      : address_(std::move(address)), password_(std::move(password)) {}
  void Start(Callback callback);  // answers later, once

 private:
  enum Login { kNoLogin, kUserPart, kWholeAddress };
  struct Candidate {
    std::string url;
    http::Method method;
  };

  void TryNext();
  void Ask(const std::string& url, http::Method method, Login login);
  void DidAsk(const http::Fetcher& fetcher, Login login);
  void TakeAnswer(const std::string& url, std::string_view body);
  void Finish(Code code, const std::string& server_url = "");

  std::string address_;
  const std::string password_;
  Callback callback_;
  std::deque<Candidate> candidates_;
  std::unique_ptr<http::URLRequest> request_;
  int redirects_ = 0;  // by HTTP, one after the other
  int referrals_ = 0;  // by answers
};

}  // namespace as
