/*
 * Ties the POP3 operations to POPSession. One manager, made at first use, builds its sessions with
 * make_session, which is why each Work may cast its Session to POPSession. Work then passes the
 * error on together with the server's text.
 */
#include "protocol/pop/pop_operations.h"

#include "protocol/pop/pop_session.h"

namespace mail {

AsyncMailOperationManager* GetPOPOperationManager() {
  static constexpr SessionProtocol kProtocol = {
      .kind = ServerKind::POP3,
      .make_session = []() -> std::unique_ptr<Session> { return std::make_unique<POPSession>(); },
      .most_sessions = 1,
      .rest_seconds = 30,
      .ends_its_work = false};
  static AsyncMailOperationManager manager(kProtocol);
  return &manager;
}

void POPFetchMessagesOperation::Work(Session* session) {
  auto* const pop = static_cast<POPSession*>(session);
  SetError(pop->FetchList(&result_), pop->server_text());
}

void POPFetchMessageOperation::Work(Session* session) {
  auto* const pop = static_cast<POPSession*>(session);
  auto raw = std::make_shared<std::string>();
  const ErrorCode code =
      pop->Fetch(message_, raw.get(), [this](uint64_t done, uint64_t total) { ReportProgress(done, total); });
  // A message that broke off is dropped, so that it cannot pass for a whole one.
  if (code == ErrorCode::None) result_ = std::move(raw);
  SetError(code, pop->server_text());
}

void POPDeleteMessageOperation::Work(Session* session) {
  auto* const pop = static_cast<POPSession*>(session);
  ErrorCode code = message_.uidl.empty() ? ErrorCode::None : pop->Delete(message_);
  // Also after a refusal: what was marked before it counts.
  if (quit_) {
    const ErrorCode committed = pop->Commit();
    // If both fail, the error of the deletion is the one that is told.
    if (code == ErrorCode::None) code = committed;
  }
  SetError(code, pop->server_text());
}

}  // namespace mail
