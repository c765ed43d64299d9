#pragma once

namespace mail {

// What the description of a Certificate error is, when it is known what is wrong.
inline constexpr char kCertificateExpired[] = "The certificate is not valid now.";
inline constexpr char kCertificateOfOther[] = "The certificate is for another name.";
inline constexpr char kCertificateUnknown[] = "Nobody known has issued the certificate.";

// That of an error of an Exchange server that was not asked for its certificate.
inline constexpr char kBadCertificate[] = "The certificate is not valid.";

// That of a Connection error, when the server has answered in the clear where TLS begins at once.
inline constexpr char kNoTls[] = "The server speaks no TLS at this port.";

// That of a Connection or TLSNotAvailable error.
inline constexpr char kOldTls[] = "The server speaks only a TLS that is too old.";

}  // namespace mail
