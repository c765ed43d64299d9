#pragma once

#include "platform/base/weak.h"
#include "platform/http/download.h"
#include "platform/http/exchange.h"

namespace platform::http {

struct Answer {
  Fetcher::Status status = Fetcher::kPending;
  bool was_sent = false, has_bad_certificate = false;
  int code = -1;
  std::string error_text, url, body;
  std::vector<std::pair<std::string, std::string>> headers;
};

// Called on the thread of the transfers.
struct TransferEvents {
  std::function<void(int64_t received, int64_t total)> progress;     // may be empty
  std::function<void(int64_t sent, int64_t total)> upload_progress;  // may be empty
  std::function<void(Answer answer)> done;                           // once; may destroy the transfer
};

// The way of one request to its answer, over all redirects. On the thread that called http::Start. Inside this folder
// only.
class Transfer {
 public:
  Transfer(std::shared_ptr<const Request> request, TransferEvents events, ConnectionPool& pool,
           const std::vector<std::string>& routes);
  ~Transfer();  // without an answer; an unfinished file is deleted

  void Begin();
  void End(Fetcher::Status status, const std::string& error_text);
  void CheckSilence();  // ends it when no byte moved for too long; to be called every second

 private:
  // The steps, in the order in which they run.
  void Send();
  bool TakeBody(std::string_view data);
  void DidSend(const std::string& error);
  void Follow();
  void Complete();

  bool LeadsOn() const;  // the answer is a redirect
  void DropFile();
  void Report();

  const std::shared_ptr<const Request> request_;
  TransferEvents events_;
  ConnectionPool& pool_;
  const std::vector<std::string>& routes_;

  std::optional<Url> url_;
  Method method_;
  int redirects_ = 0;
  bool other_origin_ = false;  // once led elsewhere, logins stay behind for good
  std::unique_ptr<Exchange> exchange_;

  int64_t body_size_ = 0;
  std::string body_;
  std::shared_ptr<Download> download_;
  std::string refusal_;  // why the body was not taken
  struct Progress {
    int64_t received = 0, total = 0, sent = 0;
  } progress_, reported_;
  int64_t reported_ms_ = 0;
  WeakBinder weak_;
};

}  // namespace platform::http
