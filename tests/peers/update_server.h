#pragma once

#include <atomic>
#include <mutex>

#include "tests/peers/http_server.h"

namespace test {

// The maker's server of new versions, over TLS: a document that is signed with a key of the test, and the package that
// it names.
class UpdateServer {
 public:
  UpdateServer();

  // `members`: more of the package's object, ", \"conditions\": {}". The digests are right.
  void Offer(const std::string& version, const std::string& package, const std::string& members = "");
  void SetDocument(HttpAnswer answer);  // in place of the signed one
  void SetPackageAnswer(HttpAnswer answer);
  std::string Sign(std::string document) const;  // whose "sign" is empty

  std::string url() const;
  std::string public_key() const;  // as services.json has it
  std::string document() const;
  int downloads() const { return downloads_; }
  std::vector<std::string> targets() const;  // what was asked, in order

 private:
  HttpAnswer Serve(const HttpRequest& request);

  const std::string private_key_;
  mutable std::mutex lock_;  // guards the next three
  HttpAnswer document_, package_;
  std::vector<std::string> targets_;
  std::atomic<int> downloads_ = 0;
  HttpServer server_;
};

}  // namespace test
