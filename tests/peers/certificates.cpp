/*
 * Makes keys and X.509 certificates for the tests' servers and writes them as PEM files into the
 * authority's temporary folder. Make does the work for all of them: the authority signs itself,
 * Issue has it sign certificates for given names, and an unknown certificate signs itself without
 * it. The authority's certificate and key stay in memory behind Authority(), filled by the
 * constructor that Get runs once.
 */
#include "tests/peers/certificates.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <atomic>
#include <memory>

namespace test {
namespace {

// The result of fclose counts too, since buffered data may fail to reach the disk only then.
template <class Item>
void Write(const std::string& path, Item* item, int (*write)(FILE*, Item*)) {
  FILE* const file = fopen(path.c_str(), "wb");
  ASSERT_TRUE(file) << path;
  EXPECT_EQ(write(file, item), 1) << path;
  EXPECT_EQ(fclose(file), 0) << path;
}

// Without a cipher the key is written unencrypted, so a server can read it without a passphrase.
int WriteKey(FILE* file, EVP_PKEY* key) {
  return PEM_write_PrivateKey(file, key, nullptr, nullptr, 0, nullptr, nullptr);
}

int WriteCertificate(FILE* file, X509* certificate) {
  return PEM_write_X509(file, certificate);
}

struct Signer {
  std::shared_ptr<X509> certificate;
  std::shared_ptr<EVP_PKEY> key;
};

// Writes base.key and base.pem. Without an issuer it signs itself.
Signer Make(const std::string& base, const char* owner, int extension, const std::string& value, int days,
            const Signer* issuer = nullptr) {
  constexpr long kDay = 24 * 60 * 60;
  static std::atomic<int> serial = 0;
  const Signer made = {{X509_new(), X509_free}, {EVP_EC_gen("P-256"), EVP_PKEY_free}};
  X509* const certificate = made.certificate.get();
  // Signing itself works because the subject is set before it is copied as the issuer, and the key
  // already exists.
  if (!issuer) issuer = &made;
  X509_set_version(certificate, X509_VERSION_3);
  ASN1_INTEGER_set(X509_get_serialNumber(certificate), ++serial);
  // The start lies two days back, so that days = -1 still gives a valid span: it began two days
  // ago and ended yesterday.
  X509_gmtime_adj(X509_getm_notBefore(certificate), -2 * kDay);
  X509_gmtime_adj(X509_getm_notAfter(certificate), days * kDay);
  X509_NAME_add_entry_by_txt(X509_get_subject_name(certificate), "CN", MBSTRING_ASC,
                             reinterpret_cast<const unsigned char*>(owner), -1, -1, 0);
  X509_set_issuer_name(certificate, X509_get_subject_name(issuer->certificate.get()));
  X509_set_pubkey(certificate, made.key.get());
  X509_EXTENSION* const detail = X509V3_EXT_conf_nid(nullptr, nullptr, extension, value.c_str());
  EXPECT_EQ(X509_add_ext(certificate, detail, -1), 1) << value;
  // X509_add_ext has added a copy, so this one remains ours to free.
  X509_EXTENSION_free(detail);
  // Signing has to come last, as the signature covers every field set above. It returns the
  // signature's size, hence the check for more than 0.
  EXPECT_GT(X509_sign(certificate, issuer->key.get(), EVP_sha256()), 0);
  Write(base + ".key", made.key.get(), WriteKey);
  Write(base + ".pem", certificate, WriteCertificate);
  return made;
}

// Keeps the signer here, so that the header needs no OpenSSL types.
Signer& Authority() {
  static Signer signer;
  return signer;
}

}  // namespace

const CertificateAuthority& CertificateAuthority::Get() {
  static const CertificateAuthority authority;
  return authority;
}

CertificateAuthority::CertificateAuthority() {
  // folder_ is a member and thus ready before this body runs. The base name has to match file_,
  // which names authority.pem.
  Authority() = Make(folder_ / "authority", "Test authority", NID_basic_constraints, "critical,CA:TRUE", 30);
}

Certificate CertificateAuthority::Issue(const std::string& names, int days) const {
  static std::atomic<int> count = 0;
  // Numbers the files 1.pem, 1.key, 2.pem and so on, so that no certificate overwrites another.
  const std::string base = folder_ / std::to_string(++count);
  Make(base, "Test", NID_subject_alt_name, names, days, &Authority());
  return {base + ".pem", base + ".key"};
}

Certificate MakeUnknownCertificate(const std::string& names) {
  // The name is fixed, so a second call replaces the files of the first.
  const std::string base = CertificateAuthority::Get().folder_ / "unknown";
  Make(base, "Test", NID_subject_alt_name, names, 30);
  return {base + ".pem", base + ".key"};
}

}  // namespace test
