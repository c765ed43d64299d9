#include "tests/peers/certificates.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <atomic>

namespace test {
namespace {

void Run(const std::string& command) {
  if (system((command + " 2>/dev/null").c_str()) != 0) ADD_FAILURE() << command;
}

constexpr char kNewKey[] = "openssl req -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes ";

}  // namespace

const CertificateAuthority& CertificateAuthority::Get() {
  static const CertificateAuthority authority;
  return authority;
}

CertificateAuthority::CertificateAuthority() {
  Run(std::string(kNewKey) + "-x509 -days 30 -subj '/CN=Test authority' -keyout " + folder_ / "authority.key" +
      " -out " + file_);
}

Certificate CertificateAuthority::Issue(const std::string& names, int days) const {
  static std::atomic<int> count = 0;
  const std::string base = folder_ / std::to_string(++count);
  WriteText(base + ".ext", "subjectAltName=" + names + "\n");
  Run(std::string(kNewKey) + "-subj '/CN=Test' -keyout " + base + ".key -out " + base + ".csr");
  Run("openssl x509 -req -in " + base + ".csr -CA " + file_ + " -CAkey " + folder_ / "authority.key" +
      " -CAcreateserial -days " + std::to_string(days) + " -extfile " + base + ".ext -out " + base + ".pem");
  return {base + ".pem", base + ".key"};
}

Certificate MakeUnknownCertificate(const std::string& names) {
  const std::string base = CertificateAuthority::Get().folder_ / "unknown";
  Run(std::string(kNewKey) + "-x509 -days 30 -subj '/CN=Test' -addext subjectAltName=" + names + " -keyout " + base +
      ".key -out " + base + ".pem");
  return {base + ".pem", base + ".key"};
}

}  // namespace test
