#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

struct ssl_st;

namespace platform {

// Ends blocking calls from another thread, now and later ones.
class Canceller {
 public:
  Canceller();
  ~Canceller();
  Canceller(const Canceller&) = delete;
  void Cancel();
  bool cancelled() const { return cancelled_; }
  void Wake();  // ends the WaitReadable that runs, or else the next one, as if its time were over

 private:
  friend class BlockingStream;
  std::atomic<bool> cancelled_ = false;
  const int event_;       // readable once cancelled
  const int wake_event_;  // readable until a WaitReadable has ended
};

// A TCP connection for a thread that may block. Every call returns within its time or when cancelled.
class BlockingStream {
 public:
  enum class Result { Ok, NoAddress, Refused, TimedOut, Cancelled, Closed, BadCertificate, TlsFailed, NoTls, OldTls };

  // Tries the host's addresses in turn. Looks names up on a helper thread, which is abandoned on cancel.
  static std::unique_ptr<BlockingStream> Connect(const std::string& host, uint16_t port, int seconds,
                                                 std::shared_ptr<Canceller> canceller, Result* result);
  ~BlockingStream();
  BlockingStream(const BlockingStream&) = delete;

  // TLS 1.2 or newer; the certificate must be valid for host, a name or an address.
  Result StartTls(const std::string& host);
  enum class CertificateFault { kOther, kExpired, kOtherName, kUnknownIssuer };
  CertificateFault certificate_fault() const { return certificate_fault_; }  // after BadCertificate
  void SetTimeout(int seconds);               // of the calls below, without a byte; at first that of Connect
  ptrdiff_t Read(char* buffer, size_t size);  // at least one byte; 0: closed; -1: see error()
  bool Write(std::string_view data);          // all of it
  // Something to read, or the end, within the time. True at once when bytes are buffered.
  bool WaitReadable(int seconds);
  Result error() const { return error_; }  // of the last call

 private:
  BlockingStream(int socket, int seconds, std::shared_ptr<Canceller> canceller);

  // Both run `call` until it need not wait for the socket any more. Above 0: what it answered; 0: closed; -1: error_.
  template <class Call>
  ptrdiff_t RunPlain(Call call, int events, int64_t deadline);
  template <class Call>
  ptrdiff_t RunTls(Call call, int64_t deadline);
  bool Continue();  // false: cancelled

  const int socket_;
  const std::shared_ptr<Canceller> canceller_;
  int64_t timeout_ms_ = 0;
  ssl_st* tls_ = nullptr;
  int wake_event_ = -1;  // during WaitReadable
  bool broken_ = false;  // nothing can be written any more
  Result error_ = Result::Ok;
  CertificateFault certificate_fault_ = CertificateFault::kOther;
};

}  // namespace platform
