#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <unordered_set>
#include <vector>

#include "ui/framework/weak_callback.h"
#include "ui/mail_commands/mail_model.h"
#include "ui/mail_commands/whole_list.h"
#include "ui/mail_page/mail_list.h"

namespace ui {

class Departures;
class MailOperation;

// What an operation of the user has taken out of the list, for as long as he can take it back: single mails, or all
// rows at once, however many they are. They come back as they are then, and are selected as before. UI thread.
class HiddenMails final {
 public:
  using MailIds = std::unordered_set<cache::MailId, MailIdHash>;
  // What the controller of the list does for it.
  struct List {
    std::function<void()> stop_loading;  // all rows are hidden
    // Lists mails again as they are now, and not those that went for good meanwhile: `listed` also if the filter does
    // not accept them any longer. with_their_talks: all mails of their conversations are among them.
    std::function<void(const entity::MailMetas& mails, const entity::MailMetas& listed, bool with_their_talks)> restore;
    std::function<void(const MailInfos& selected)> select;
    std::function<void(const std::shared_ptr<const WholeList>& selected)> go_on;  // all rows are back
  };
  HiddenMails(MailList* view, std::shared_ptr<MailModel> model, Departures* departures, List list);

  // An operation, from its beginning to its end.
  void Hide(MailOperation* operation, bool may_return);
  // selected: what the user means besides, while most of it is not listed yet; null: that are all.
  std::shared_ptr<MailModel::Rows> HideAllRows(std::shared_ptr<const WholeList> selected);
  void TakeBack(MailOperation* operation);
  std::set<cache::MailId> Finish();  // it cannot be taken back any more: what it has moved
  bool IsBy(const MailOperation* operation) const { return operation == by_; }
  void Clear();  // another list comes

  // Of these mails the ones that won't come back.
  std::set<cache::MailId> SortOut(const entity::MailMetas& moved);
  void NoteChanges(const std::set<cache::MailId>& mails);  // in whatever way

  bool HasAllRows() const { return all_rows_.has_value(); }  // nothing is loaded meanwhile
  // Single mails that would be listed else.
  const MailIds& mails() const { return mails_; }
  void Add(const cache::MailId& mail) { mails_.insert(mail); }
  void Remove(const cache::MailId& mail) { mails_.erase(mail); }

 private:
  struct AllRows {
    std::shared_ptr<MailModel::Rows> rows;
    UnlistedRows unlisted;
    MailList::Selection selection;
    std::shared_ptr<const WholeList> selected;
    std::vector<cache::MailId> changed;      // since they are hidden
    std::shared_ptr<const void> departures;  // likewise
  };
  struct Return {
    entity::MailMetas mails;
    bool are_all = false;  // of them were hidden
    MailInfos selected;    // before the operation
    MailInfos since;       // by the list, in the place of those
    size_t done = 0;
  };
  void PutAllRowsBack();
  void ForgetAllRows();
  void TakeBackPart(const std::shared_ptr<Return>& back);
  void ShowReturned(const entity::MailMetas& mails);

  MailList* const view_;
  const std::shared_ptr<MailModel> model_;
  Departures* const departures_;
  const List list_;

  const MailOperation* by_ = nullptr;
  MailIds mails_;
  bool are_all_ = false;             // in place of these: all mails of that operation, which are many
  MailInfos selection_;              // before it, if it took some of that
  std::set<cache::MailId> leaving_;  // has been moved by it, and comes back with it
  std::optional<AllRows> all_rows_;  // in place of all this
  WeakCallbackFlag taking_back_;
};

}  // namespace ui
