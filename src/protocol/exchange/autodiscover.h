#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <set>
#include <string>

#include "protocol/http/url_request.h"

namespace as {

// Finds the server of a mail address. The password goes over TLS only, and only to hosts to which the user has agreed:
// who wants it may be any website, also in the address's own domain. Hosts there are asked without it, and may name the
// server; what others name, and what an open line does, is anybody's. Lives on the thread that starts it; who destroys
// it hears nothing more, and the callback may do so.
class AutoDiscover {
 public:
  enum Code { kFound = 0, kLoginRefused = 1, kNotFound = 2, kOtherHost = 3 };
  // kFound: the address, which may be another one than it was asked for, and the url of its server. kOtherHost: "", and
  // the host that may have it, or know it, and has not been agreed to. Else both are "".
  using Callback = std::function<void(Code code, const std::string& address, const std::string& server)>;
  struct Trust {
    std::set<std::string> hosts;  // to which the user has agreed
    bool asks_openly = false;     // also an open line may name a host
  };

  AutoDiscover(std::string address, std::string password, Trust trust);
  void Start(Callback callback);  // answers later, once

 private:
  enum Login { kNoLogin, kUserPart, kWholeAddress };
  struct Candidate {
    std::string url;
    http::Method method;
    bool may_be_website = false;
  };

  void TryNext();
  void Ask(const std::string& url, http::Method method, Login login);
  void DidAsk(const http::Fetcher& fetcher, Login login);
  void AskElsewhere(const std::string& url);
  void LeaveAlone(const std::string& url);
  void CheckWebsite(const std::string& url);
  void TakeAnswer(const std::string& url, std::string_view body);
  void Finish(Code code, const std::string& server = "");
  bool IsTrusted(const std::string& url) const;

  std::string address_;
  const std::string password_, domain_;  // the second of the address as it was asked for
  const Trust trust_;
  Callback callback_;
  std::deque<Candidate> candidates_;
  Candidate candidate_;  // the one that is tried
  std::unique_ptr<http::URLRequest> request_;
  int redirects_ = 0;       // by HTTP, one after the other
  int referrals_ = 0;       // by answers
  std::string other_host_;  // that was named last, and not asked
};

}  // namespace as
