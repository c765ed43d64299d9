#include "engine/pop/mail_free_delete_pop.h"

#include "platform/base/log.h"

namespace qx {
namespace {

constexpr int kPriority = 1;

}  // namespace

void POP3MailFreeDelete::Run() {
  uidls_.clear();
  for (const MailboxSpaceEntry& entry : context_->entries) {
    if (!IsOpen(entry)) continue;
    const std::vector<std::string> items = GetServerItems(entry);
    uidls_.insert(uidls_.end(), items.begin(), items.end());
  }
  DeleteNext();
}

void POP3MailFreeDelete::DeleteNext() {
  constexpr int kMostInConnection = 20;
  if (uidls_.empty()) {
    for (MailboxSpaceEntry& entry : context_->entries) {
      if (IsOpen(entry)) CloseEntry(&entry);
    }
    return DeleteLocalMails();
  }
  const std::string uidl = uidls_.back();
  uidls_.pop_back();
  const bool quit = uidls_.empty() || ++in_connection_ == kMostInConnection;
  if (quit) in_connection_ = 0;
  job_ = std::make_unique<POPDeleteMailJob>(kPriority);
  job_->Run(context_->account.id, {.uidl = uidl}, quit, weak_.Bind([this](const shared::ErrorPtr& error) {
    if (!error) return DeleteNext();
    LOG(ERROR) << "Delete remote mails error " << error;
    Finish(MailSpaceResult::kServerError);
  }));
}

}  // namespace qx
