/*
 * Reads the size metas of stored mails on the database thread for a callback, and turns byte
 * counts into short text. The two queries differ in the provider call alone; ReadMetas does the
 * rest for both.
 */
#include "engine/care/mail_size_util.h"

#include <algorithm>
#include <cmath>

#include "shared/thread_manager.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {
namespace {

// What a failed read has left in the list is thrown away, so the callback then gets an empty one.
// When the task can't be posted, the callback runs at once, inside the caller's call.
template <class Read>
void ReadMetas(int64_t account, Read read, const MailSizeUtil::Callback& callback) {
  const auto work = [account, read] {
    MailSizeUtil::Metas metas;
    storage::MailMetaProvider* const mails = storage::GetMailMetaProvider(account);
    if (!mails || !read(mails, &metas)) metas.clear();
    return metas;
  };
  if (!shared::PostTaskForResult(shared::QX_DB, work, callback)) callback({});
}

}  // namespace

void MailSizeUtil::GetMailboxMetasSize(int64_t account, const std::string& mailbox, int64_t after, int64_t before,
                                       Callback callback) {
  const auto read = [=](storage::MailMetaProvider* mails, Metas* metas) {
    return mails->GetMailboxMetasInRange(mailbox, after, before, metas);
  };
  ReadMetas(account, read, callback);
}

void MailSizeUtil::GetBackupMetasSize(int64_t account, int64_t after, int64_t before, Callback callback) {
  const auto read = [=](storage::MailMetaProvider* mails, Metas* metas) {
    return mails->GetBackupCandidates(after, before, metas);
  };
  ReadMetas(account, read, callback);
}

std::string MailSizeUtil::FormatSize(int64_t bytes) {
  constexpr int64_t kKilo = 1 << 10, kMega = 1 << 20, kGiga = 1 << 30;
  if (bytes >= kGiga) {
    // Rounded to tenths before it is split, so that the carry comes out right: 1.96 GiB gives 20
    // and "2.0G". The smaller units cut off instead: 1048575 bytes are "1023K".
    const int64_t tenths = std::llround(static_cast<double>(bytes) / kGiga * 10);
    return std::to_string(tenths / 10) + "." + std::to_string(tenths % 10) + "G";
  }
  if (bytes >= kMega) return std::to_string(bytes / kMega) + "M";
  if (bytes >= kKilo) return std::to_string(bytes / kKilo) + "K";
  return std::to_string(bytes) + "B";
}

bool IsFreeableMailbox(const entity::Mailbox& mailbox) {
  constexpr int kTypes[] = {entity::kInbox,         entity::kDeletedItems,   entity::kSpam,
                            entity::kVirus,         entity::kAdvertisements, entity::kPopDeletedItems,
                            entity::kSubscriptions, entity::kUserFolder};
  // The type matters for these two sync states alone; a folder in another state passes whatever
  // its type.
  if (mailbox.SyncState != entity::kMadeHere && mailbox.SyncState != entity::kOnServer) return true;
  return std::ranges::count(kTypes, mailbox.Type) > 0;
}

}  // namespace qx
