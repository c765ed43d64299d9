#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>

#include "engine/frame/flow_table.h"
#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "model/notify/delegates.h"
#include "platform/base/exit_manager.h"
#include "platform/base/weak.h"

namespace qx {

// What is known of a listing beside its mails.
struct ListingFacts {
  bool picked = false;  // a search has chosen them, so mails that came before them may be news yet
  bool told = false;    // the lists have heard of each as it came
  const entity::MailMetas* conversations = nullptr;  // for MailNotificationObserver::OnMailsUpdated
};

// Decides which of the listed mails are news for the user, and announces each of them once: those that the server got
// after the newest one that is known of their mailbox. What had come before the start, or before the account was added,
// is no news. UI thread.
class NewMailNotifier final {
 public:
  static NewMailNotifier* GetInstance() { return platform::Lazy<NewMailNotifier>::Get(); }
  void OnMailsListed(const entity::Mailbox& listed, const entity::MailMetas& mails, const ListingFacts& facts = {});
  // All that the server had for this mailbox is here: whatever comes from now on is news, also when the clock, by which
  // the start is known, is ahead.
  void DidListAllNew(const entity::Mailbox& listed);

  // What the windows do about unread new mail. Without windows nothing.
  struct Windows {
    std::function<void(const entity::Mailbox& mailbox, const entity::MailMetas& mails)> show_tip;  // in its mail list
    std::function<void(int64_t account, const entity::MailMetas& mails)> announce;  // with popup and sound
  };
  void SetWindows(Windows windows) { windows_ = std::move(windows); }

  // Fetches the bodies of mails that were listed without.
  using Prefetch = std::function<void(const entity::MailMetas& mails)>;
  void SetPrefetch(Prefetch prefetch) { prefetch_ = std::move(prefetch); }

  int64_t GetStamp(const MailboxKey& mailbox) const { return FindStamp(mailbox).date; }
  bool HasStamp(const MailboxKey& mailbox) const { return stamps_.contains(mailbox); }  // else it is the start's
  void SetStamp(const MailboxKey& mailbox, int64_t date) { stamps_[mailbox] = {date}; }

 private:
  friend class platform::Lazy<NewMailNotifier>;
  using Groups = std::map<std::string, entity::MailMetas>;  // by mailbox
  struct Stamp {
    bool IsBefore(const entity::MailMeta& mail) const;
    void Raise(const entity::MailMeta& mail);
    int64_t date = 0;        // ms
    bool of_a_mail = false;  // so others of that very date may follow: many servers count in seconds
  };

  NewMailNotifier();
  void DidRemoveAccount(int64_t account);

  Stamp FindStamp(const MailboxKey& mailbox) const;
  Groups SelectNews(const entity::Mailbox& listed, const entity::MailMetas& mails, bool picked);
  void PrefetchContents(const entity::Mailbox& listed, entity::MailMetas mails) const;
  void Announce(const entity::Mailbox& listed, const Groups& news);

  std::map<MailboxKey, Stamp> stamps_;
  std::set<entity::MailKey> news_;          // of this run; listings bring them again, also after a move
  std::map<int64_t, int64_t> added_after_;  // accounts that came after the start, and how long (ms)
  Windows windows_;
  Prefetch prefetch_;
  notify::AccountNotificationDelegate account_events_;
  platform::WeakBinder weak_;
};

// The date (ms) of the newest mail that was announced of a mailbox. Without one that of the start, which is not for
// keeping: the clock may be wrong.
bool HasNotifiedStamp(int64_t account, const std::string& mailbox);
int64_t GetNotifiedStamp(int64_t account, const std::string& mailbox);
void SetNotifiedStamp(int64_t account, const std::string& mailbox, int64_t stamp);

}  // namespace qx
