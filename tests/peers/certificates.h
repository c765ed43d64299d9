#pragma once

#include <string>

#include "tests/support/test_support.h"

namespace test {

struct Certificate {
  std::string file, key_file;  // PEM
};

// An authority of our own, made once for each process.
class CertificateAuthority {
 public:
  static const CertificateAuthority& Get();
  const std::string& file() const { return file_; }
  // names: "DNS:mail.test,IP:127.0.0.1". days -1: it ran out yesterday.
  Certificate Issue(const std::string& names, int days = 30) const;

 private:
  friend Certificate MakeUnknownCertificate(const std::string& names);
  CertificateAuthority();
  const TemporaryFolder folder_;
  const std::string file_ = folder_ / "authority.pem";
};

// Signed by itself, which nobody trusts.
Certificate MakeUnknownCertificate(const std::string& names);

}  // namespace test
