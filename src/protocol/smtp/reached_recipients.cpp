/*
 * Remembers which recipients of one mail have already got it, so that a second attempt leaves them
 * out. The constructor fingerprints the mail, asks the database for those reached under its
 * Message-ID and fingerprint, and adds those kept in memory. Add records one more in the database,
 * or in memory when that fails; DidReachAll drops the entry in memory. Database work is posted to
 * another thread and waited for, while the map in memory is shared by all objects and guarded by
 * its mutex.
 */
#include "protocol/smtp/reached_recipients.h"

#include <algorithm>
#include <functional>
#include <future>
#include <map>
#include <mutex>

#include "entity/visible_text.h"
#include "platform/base/ascii.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "shared/html_tokens.h"
#include "shared/text.h"
#include "shared/thread_manager.h"
#include "shared/visible_text.h"
#include "storage/mail/mail_property_provider.h"

namespace mail {
namespace {

// What could not be stored. Any thread.
struct Memory {
  static Memory* GetInstance() { return platform::Lazy<Memory>::Get(); }
  std::mutex lock;
  std::map<std::string, std::set<std::string>> reached;  // by Message-ID and text
};

std::string CollectLinks(const std::string& html) {
  shared::HtmlTokenReader reader(html);
  std::string links;
  for (shared::HtmlToken token; reader.Next(&token);) {
    shared::HtmlAttribute link;
    if (token.kind != shared::HtmlToken::kStartTag || !platform::EqualsIgnoringCase(token.name, "a")) continue;
    if (reader.FindAttribute(token, "href", &link)) links += '\n' + link.Value();
  }
  return links;
}

// The editor may write the same text with other markup. Who corrects a link or a file writes another mail.
std::string MakeFingerprint(const entity::Mail& mail) {
  constexpr auto kHash = platform::crypto::HashKind::kSha1;
  std::string text = shared::KeepVisible(mail.meta->Subject + '\n' + entity::GetVisibleText(mail.contents));
  shared::NormalizeWhitespace(&text);
  // Without the spaces "Hello world" and "Helloworld" count as the same text, so a line that was
  // only wrapped differently does not make another mail.
  std::erase(text, ' ');
  // A link's target is not part of the visible text. Without this a corrected href under the same
  // words would leave the fingerprint as it was, and those already reached would not get the new
  // mail.
  text += CollectLinks(entity::GetVisibleHtml(mail.contents));
  for (const auto* files : {&mail.attachments, &mail.huge_attachments}) {
    for (const entity::MailAttachmentPtr& file : *files) {
      text += '\n' + file->Name + '\n' + std::to_string(file->Size) + '\n';
      // A file that cannot be hashed still counts by its name and size.
      if (!file->LocalPath.empty()) text += platform::crypto::HashFileHex(kHash, file->LocalPath).value_or("");
    }
  }
  return platform::crypto::HashHex(kHash, text);
}

// False: there is no store, or it failed.
bool AskStore(int64_t account, std::function<bool(storage::MailPropertyProvider*)> work) {
  if (account == 0) return false;  // the mail is none of an account
  std::promise<bool> promise;
  std::future<bool> done = promise.get_future();
  // The task owns the promise. If it is destroyed without having run, the promise breaks and get()
  // throws instead of waiting forever. As the caller waits for the result, `work` may refer to the
  // caller's locals.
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

std::vector<std::string> CollectRecipients(const entity::Mail* mail, std::vector<entity::MailAddress> others) {
  if (others.empty() && mail) {
    for (const auto* list : {&mail->meta->Tos, &mail->meta->Ccs, &mail->meta->Bccs}) {
      others.insert(others.end(), list->begin(), list->end());
    }
  }
  std::vector<std::string> once;
  for (const entity::MailAddress& address : others) {
    const bool known = std::ranges::any_of(
        once, [&](const std::string& other) { return platform::EqualsIgnoringCase(other, address.mail); });
    if (!known) once.push_back(address.mail);
  }
  return once;
}

ReachedRecipients::ReachedRecipients(const entity::Mail& mail)
    : account_(mail.meta->account_id), message_id_(mail.meta->MessageId), text_(MakeFingerprint(mail)) {
  if (message_id_.empty()) return;  // nothing tells it from others
  // The answer is not looked at: if the database fails, what memory holds still counts.
  AskStore(account_,
           [&](storage::MailPropertyProvider* store) { return store->GetReached(message_id_, text_, &reached_); });
  Memory* const memory = Memory::GetInstance();
  std::lock_guard guard(memory->lock);
  if (const auto known = memory->reached.find(Key()); known != memory->reached.end()) {
    reached_.insert(known->second.begin(), known->second.end());
  }
}

// reached_ stays as the constructor filled it, so Contains() does not know of recipients added
// later through the same object.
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

// The same mail and address give the same ID in each run, since only the Message-ID, the
// fingerprint and the lower-case address go into it.
std::string ReachedRecipients::MakeId(const std::string& recipient) const {
  return platform::crypto::HashHex(platform::crypto::HashKind::kSha1, Key() + ' ' + platform::ToLowerAscii(recipient));
}

void ReachedRecipients::DidReachAll() {
  Memory* const memory = Memory::GetInstance();
  std::lock_guard guard(memory->lock);
  memory->reached.erase(Key());
}

}  // namespace mail
