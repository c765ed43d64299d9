/*
 * Remembers which mails were deleted or moved, so that Drop can take them out of a list that was
 * read before. The map belongs to those who hold the result of Watch; left_ only observes it, and
 * without a holder Note records nothing there. Small deletions are also kept in just_deleted_ for
 * a second, whether or not somebody reads.
 */
#include "ui/mail_page/departures.h"

#include <set>

#include "model/lookup/mailbox_util.h"
#include "platform/base/free_elsewhere.h"

namespace ui {
namespace {

constexpr size_t kMany = 1000;

}  // namespace

std::shared_ptr<const void> Departures::Watch() {
  std::shared_ptr<Targets> watched = left_.lock();
  if (watched) return watched;
  watched.reset(new Targets, [](Targets* left) {
    const std::unique_ptr<Targets> gone(left);
    if (gone->size() > kMany) platform::FreeElsewhere(std::move(*gone));
  });
  left_ = watched;
  return watched;
}

void Departures::Note(const std::vector<cache::MailId>& deleted, const entity::MailMetas& moved) {
  constexpr int64_t kLateMs = 1000;
  if (!deleted.empty() && deleted.size() <= kMany) {
    just_deleted_.insert(deleted.begin(), deleted.end());
    forget_deleted_.Start(kLateMs, [this] { just_deleted_.clear(); });
  }
  const std::shared_ptr<Targets> left = left_.lock();
  if (!left) return;
  // An empty target marks a deletion. A later move of the same mail overwrites it, as the last
  // target counts.
  for (const cache::MailId& mail : deleted) (*left)[mail].clear();
  for (const entity::MailMetaPtr& mail : moved) (*left)[mail->key()] = mail->Mailbox;
}

// A mail that is saved anew goes and comes.
void Departures::NoteArrivals(const entity::MailMetas& mails) {
  if (!just_deleted_.empty()) {
    for (const entity::MailMetaPtr& mail : mails) just_deleted_.erase(mail->key());
  }
  const std::shared_ptr<Targets> left = left_.lock();
  if (!left || left->empty()) return;
  for (const entity::MailMetaPtr& mail : mails) {
    const auto found = left->find(mail->key());
    // Only deletions are taken back; a moved mail keeps its target, which Drop compares with the
    // folder shown.
    if (found != left->end() && found->second.empty()) left->erase(found);
  }
}

void Departures::Drop(const entity::Mailbox& shown, entity::MailMetas* mails) const {
  if (!just_deleted_.empty()) {
    std::erase_if(*mails, [this](const entity::MailMetaPtr& mail) { return just_deleted_.contains(mail->key()); });
  }
  const std::shared_ptr<const Targets> left = left_.lock();
  if (!left || left->empty()) return;
  const bool starred = shown.Type == entity::kStarred;
  const std::set<std::string> without_stars =
      starred ? qx::MailboxUtil::GetStarExcludedMailboxIds(shown.account_id) : std::set<std::string>();
  std::erase_if(*mails, [&](const entity::MailMetaPtr& mail) {
    const auto found = left->find(mail->key());
    if (found == left->end()) return false;
    // A mail moved from A to B is dropped from a list of A and kept in one of B. The starred list
    // keeps it unless B is among the folders excluded there.
    return found->second.empty() || (starred ? without_stars.contains(found->second) : found->second != shown.Id);
  });
}

}  // namespace ui
