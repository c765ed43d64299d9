#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "ui/mail_read_window/mail_read_types.h"

namespace ui {

// Which mails a read page shows, the newest first, and how many of them it has been given: it gets them in batches. A
// request becomes either a new set or the difference to the present one, so that a conversation that grows does not
// jump under its reader. UI thread.
class MailReadViewModel {
 public:
  enum LoadState : int { kLoadFailed = 0, kNoNetwork = 1, kLoaded = 2 };
  // What the last request means for the page.
  struct Changes {
    bool reload_page = true;  // else the page of several mails takes the difference
    bool other_kind = true;   // the page that is there cannot show it
    bool show_all = true;     // from the beginning; else `added` and `removed`
    bool all_handed = false;  // the page had been given everything, and may ask again
    entity::MailMetas added, removed;
    std::vector<entity::MailKey> pages_to_add, pages_to_remove;  // of the page of several mails
  };

  explicit MailReadViewModel(int page_mode) : page_mode_(page_mode) {}

  // False: there is nothing to show. new_page: what the page that is there has been given does not count.
  bool SetData(const MailReadViewShowRequest& request, bool new_page);
  entity::MailMetas GetNextBatchMails();
  void AppendMails(const entity::MailMetas& mails);                                // those that have come just now
  void MergeMails(const entity::MailMetas& mails);                                 // what the set is now
  entity::MailMetas RemoveMails(const std::map<int64_t, std::set<int64_t>>& ids);  // by account; the oldest first
  void Clear();

  entity::MailMetaPtr FindMail(const entity::MailKey& mail) const;  // null: it is not shown
  void ReplaceMail(const entity::MailMetaPtr& mail);                // by another record of it
  const entity::MailMetas& mails() const { return mails_; }
  bool empty() const { return mails_.empty(); }
  size_t selected() const { return selected_; }  // see MailReadViewData; 0: all of a list
  const Changes& changes() const { return changes_; }

  int64_t account() const { return account_; }
  const std::string& mailbox() const { return mailbox_; }
  const std::string& key() const { return key_; }
  int session_type() const { return session_type_; }
  int page_mode() const { return page_mode_; }
  int cursor() const { return cursor_; }
  void StartAnew();  // the page has been given nothing
  void set_batch_size(int size) { batch_size_ = size; }
  int item_height() const { return item_height_; }
  void set_item_height(int height) { item_height_ = height; }

  void SetLoadState(const entity::MailKey& mail, LoadState state) { load_states_[mail] = state; }
  std::vector<entity::MailKey> GetUnloadedMails() const;
  entity::MailMetas GetHandedMails() const;  // which the page knows

 private:
  bool IsShown(const MailReadViewShowRequest& request);
  bool Merge(const MailReadViewShowRequest& request);
  void SelectSeveral(const entity::MailMetas& mails, bool new_page);

  int64_t account_ = 0;
  std::string mailbox_, key_;
  int session_type_ = kNoSession;
  int page_mode_;
  entity::MailMetas mails_;
  size_t selected_ = 0;
  std::map<entity::MailKey, LoadState> load_states_;
  Changes changes_;
  int batch_size_ = 20, cursor_ = 0, item_height_ = 50;
};

}  // namespace ui
