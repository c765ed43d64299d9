#include "protocol/smtp/reached_recipients.h"

#include <functional>
#include <future>
#include <map>
#include <mutex>

#include "entity/visible_text.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "shared/thread_manager.h"
#include "storage/mail/mail_property_provider.h"

namespace mail {
namespace {

// What could not be stored. Any thread.
struct Memory {
  static Memory* GetInstance() { return platform::Lazy<Memory>::Get(); }
  std::mutex lock;
  std::map<std::string, std::set<std::string>> reached;  // by Message-ID and text
};

// The editor may write the same text with other markup.
std::string MakeFingerprint(const entity::Mail& mail) {
  std::string text = mail.meta->Subject + '\n' + entity::GetVisibleText(mail.contents);
  std::erase_if(text, [](char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; });
  for (const auto* files : {&mail.attachments, &mail.huge_attachments}) {
    for (const entity::MailAttachmentPtr& file : *files) text += '\n' + file->Name + '\n' + std::to_string(file->Size);
  }
  return platform::crypto::HashHex(platform::crypto::HashKind::kSha1, text);
}

// False: there is no store, or it failed.
bool AskStore(int64_t account, std::function<bool(storage::MailPropertyProvider*)> work) {
  if (account == 0) return false;  // the mail is none of an account
  std::promise<bool> promise;
  std::future<bool> done = promise.get_future();
  const bool posted = shared::PostTaskToDb([account, work = std::move(work), promise = std::move(promise)]() mutable {
    storage::MailPropertyProvider* const store = storage::GetMailPropertyProvider(account);
    promise.set_value(store && work(store));
  });
  if (!posted) return false;
  try {
    return done.get();
  } catch (const std::future_error&) {  // the thread has ended, and the task with it
    return false;
  }
}

}  // namespace

ReachedRecipients::ReachedRecipients(const entity::Mail& mail)
    : account_(mail.meta->account_id), message_id_(mail.meta->MessageId), text_(MakeFingerprint(mail)) {
  if (message_id_.empty()) return;  // nothing tells it from others
  AskStore(account_,
           [&](storage::MailPropertyProvider* store) { return store->GetReached(message_id_, text_, &reached_); });
  Memory* const memory = Memory::GetInstance();
  std::lock_guard guard(memory->lock);
  if (const auto known = memory->reached.find(Key()); known != memory->reached.end()) {
    reached_.insert(known->second.begin(), known->second.end());
  }
}

void ReachedRecipients::Add(const std::string& recipient) {
  if (message_id_.empty()) return;
  const bool stored = AskStore(
      account_, [&](storage::MailPropertyProvider* store) { return store->AddReached(message_id_, text_, recipient); });
  if (stored) return;
  if (account_ != 0) LOG(ERROR) << "It is not stored who has got a mail that is sent separately";
  Memory* const memory = Memory::GetInstance();
  std::lock_guard guard(memory->lock);
  memory->reached[Key()].insert(recipient);
}

void ReachedRecipients::DidReachAll() {
  Memory* const memory = Memory::GetInstance();
  std::lock_guard guard(memory->lock);
  memory->reached.erase(Key());
}

}  // namespace mail
