/*
 * Carries out deleting, moving and spam marking as operations that are handed to a scheduler,
 * which can execute, take back or finish them. DeleteMails sorts mails by account and by whether
 * their folder makes deletion final, sees to a trash folder, asks if something goes for ever, and
 * lets ScheduleDeletion build the operations. MoveRows serves long lists: Execute starts looking
 * up records in slices, TakeBack reverts, and Finish completes the move even if the lookup is not
 * through. Questions and folder searches answer through callbacks, which therefore hold their own
 * copies of what they need.
 */
#include <algorithm>
#include <iterator>
#include <map>
#include <memory>
#include <vector>

#include "engine/uplink/sync_mail.h"
#include "engine/usage/statistics.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/notification_center.h"
#include "platform/base/free_elsewhere.h"
#include "platform/base/weak.h"
#include "shared/thread_manager.h"
#include "ui/base/sys_setting.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/mail_commands/mail_list_cache_util.h"
#include "ui/mail_commands/mail_menu_handler.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

// Counted when it is done, not when it may still be taken back.
std::function<void()> MakeCounter(MailMenuHandler::StatFrom from, size_t mails, const std::string& operation) {
  // Deleting one mail from the list menu counts "op_maillist_menu_delete", three mails
  // "op_maillist_menu_multi_delete". From the tool bar or the read window it is
  // "op_readmail_delete" for either number.
  const std::string list = mails == 1 ? "op_maillist_menu_" : "op_maillist_menu_multi_";
  return [event = (from == MailMenuHandler::kMailListMenu ? list : "op_readmail_") + operation] {
    qx::Statistics::IncreaseCount(event);
  };
}

void Schedule(std::unique_ptr<MailOperation> operation) {
  MailOperationScheduler::GetInstance()->SetOperation(std::move(operation));
}

void Ask(platform::WindowId owner, const std::string& question, const char* yes, std::function<void()> run) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(question);
  box->SetButtonTexts(yes, "", "STRID_CANCEL");
  box->SetIconType(MsgBox::kIconWarning);
  // Whatever else the box returns, such as cancel, drops the action without a call.
  box->ShowModal(owner, [run = std::move(run)](int result) {
    if (result == MsgBox::kYes) run();
  });
}

bool IsThrownAway(int type) {
  return type == entity::kDeletedItems || type == entity::kAdvertisements || type == entity::kSpam ||
         type == entity::kOutbox;
}

// Whether deleting a mail is for ever. Many come in runs of one folder.
class ThrownAway {
 public:
  bool Contains(const entity::MailMeta& mail) {
    // Remembers the last folder alone: a hundred mails of one folder cost one cache lookup, while
    // mails that alternate between two folders cost one each. The account is compared as well,
    // since the answer belongs to the pair.
    if (mail.account_id == account_ && mail.Mailbox == mailbox_) return contains_;
    account_ = mail.account_id;
    mailbox_ = mail.Mailbox;
    return contains_ = IsThrownAway(cache::GetMailboxById(account_, mailbox_).Type);
  }

 private:
  int64_t account_ = 0;
  std::string mailbox_;
  bool contains_ = false;
};

using Operations = std::vector<std::unique_ptr<MailOperation>>;

// Keeps the order of the operations, and asks each for its mails, which may make it look them up.
entity::MailMetas CollectMails(const Operations& operations) {
  entity::MailMetas all;
  for (const auto& operation : operations) all.insert(all.end(), operation->mails().begin(), operation->mails().end());
  return all;
}

// For good, once the mails can no longer be taken back that go into the trash with them. The store has the list until
// then, so that it happens also when the client ends before.
class DeleteForEverLater final : public MailOperation {
 public:
  explicit DeleteForEverLater(entity::MailMetas mails)
      : MailOperation(std::move(mails), nullptr),
        change_(GetAccount(), entity::kDeleteMail, "", [ids = GetIds()] { return ids; }) {}
  void Execute() override { change_.Note(); }
  void TakeBack() override { change_.TakeBack(); }
  void Finish() override { change_.Run(); }
  // Nothing to do here: DeleteTogether leaves the undo to its first part, which is a move.
  void OnUndo() override {}
  Type GetType() const override { return kDeleteForEver; }

 private:
  std::vector<int64_t> GetIds() const {
    std::vector<int64_t> ids(mails_.size());
    std::ranges::transform(mails_, ids.begin(), &entity::MailMeta::LocalId);
    return ids;
  }
  qx::LongChange change_;
};

// Of one account. An empty to_trash means that the account needs no trash folder and no step that
// can be taken back.
struct Group {
  entity::MailMetas to_trash, for_ever;
};
using Groups = std::map<int64_t, Group>;  // by account

// Mails of several accounts, each into the folder of its own. They are taken back together.
class DeleteTogether final : public MailOperation {
 public:
  // The base gets the collected mails before parts is moved into the member. The other way round
  // it would collect from an empty vector.
  explicit DeleteTogether(Operations parts) : MailOperation(CollectMails(parts), nullptr), parts_(std::move(parts)) {}
  void Execute() override {
    for (const auto& part : parts_) part->Execute();
  }
  void TakeBack() override {
    for (const auto& part : parts_) part->TakeBack();
  }
  void Finish() override {
    for (const auto& part : parts_) part->Finish();
  }
  // Needs at least one part, and a move in front: ScheduleDeletion puts the moves before the
  // deletions for this.
  void OnUndo() override { parts_.front()->OnUndo(); }
  Type GetType() const override { return kDeleteIntoTrash; }

 private:
  const Operations parts_;
};

// Say account 1 has two mails for the trash and one in spam, and account 2 has three in spam.
// Account 2 gets a plain deletion at once. Account 1 gives a move and a DeleteForEverLater, which
// are joined in one DeleteTogether, so that one undo brings back both.
void ScheduleDeletion(const Groups& accounts, const std::function<void()>& count) {
  Operations moves, deletions;
  for (const auto& [account, group] : accounts) {
    if (group.to_trash.empty()) {
      Schedule(std::make_unique<MailOperationDelete>(group.for_ever, count));
      continue;
    }
    const std::string trash = cache::GetMailboxByType(account, entity::kDeletedItems).Id;
    moves.push_back(std::make_unique<MailOperationMove>(group.to_trash, trash, true, count));
    // Gets no counter, because the move of the same account already counts.
    if (!group.for_ever.empty()) deletions.push_back(std::make_unique<DeleteForEverLater>(group.for_ever));
  }
  std::ranges::move(deletions, std::back_inserter(moves));
  // A lone move goes in as it is; joining starts with two parts. With none, the accounts had
  // nothing but final deletions, which are scheduled above.
  if (moves.size() == 1) return Schedule(std::move(moves.front()));
  if (!moves.empty()) Schedule(std::make_unique<DeleteTogether>(std::move(moves)));
}

// All rows of a long list into another folder. They are looked up in parts: until it is finished they may come back
// into the list, so QX_DB cannot look at them, and other lists need the records then.
class MoveRows final : public MailOperation {
 public:
  MoveRows(MailMenuHandler::ChosenList list, std::string target, bool is_delete, std::function<void()> done)
      : MailOperation({}, std::move(done)),
        list_(std::move(list)),
        row_count_(list_.rows->rows().size()),
        count_(list_.rows->GetMailCount()),
        target_(std::move(target)),
        is_delete_(is_delete) {
    mails_.reserve(count_);
  }
  // The last reference to a long list of rows may go here, so they are handed over instead of
  // being destroyed in place.
  ~MoveRows() override { platform::FreeElsewhere(std::move(list_.rows)); }

  void Execute() override {
    // With the target folder gone there is no place to note the move for. Finish then lets
    // MoveIntoFolder settle the target and starts the change from there.
    const bool is_gone = FindTargetFolder(GetAccount(), list_.mailbox.Id, target_) == TargetFolder::kGone;
    // A whole list can select its ids by itself, so the move is noted at once. Otherwise the ids
    // come from the rows, and noting waits until Continue has gone through them.
    if (list_.whole && !is_gone) Note([whole = list_.whole] { return whole->GetMailIds(RowPart::kHere); });
    notes_rows_ = !list_.whole && !is_gone;
    Continue();
  }
  void TakeBack() override {
    // Cleared first: slices still under way go on reading records, but must not note a move that
    // was taken back.
    notes_rows_ = false;
    if (move_) move_->TakeBack();
  }
  void Finish() override {
    // Drops the slices still to come. From here on the selection is made from the rows themselves,
    // so a half-done lookup does no harm.
    weak_.Invalidate();
    // Both callbacks capture copies instead of this, so they do not depend on how long the
    // operation lives.
    const auto end = [list = list_, move = move_, done = done_](const std::string& target) {
      const auto select = [list] { return GetMailIdsHere(list.mailbox, list.rows->rows(), list.whole.get()); };
      const int64_t account = list.mailbox.account_id;
      // A noted move is just ended. Without one, because the folder was gone or the lookup was not
      // finished, a new change selects the mails now and runs with the target that was passed in.
      move ? move->End() : qx::LongChange(account, entity::kMoveMail, target, select, {list.mailbox.Id}).Run();
      if (done) done();
    };
    // For a move that fails: the noted change is withdrawn, and the records of the listed rows are
    // fetched again. The MailOperationMove is not scheduled; it merely carries mails and target to
    // TellUndone.
    const auto show_again = [list = list_, move = move_, target = target_] {
      if (move) move->TakeBack();
      entity::MailMetas mails;
      for (const MailInfoPtr& row : list.rows->rows()) {
        std::ranges::move(MailListCacheUtil::GetMailMetas(row->GetMailIds(RowPart::kHere)), std::back_inserter(mails));
      }
      MailOperationMove failed(std::move(mails), target, false);
      MailOperationScheduler::GetInstance()->TellUndone(failed);
    };
    MoveIntoFolder(GetAccount(), list_.mailbox.Id, target_, end, show_again);
  }
  void OnUndo() override {
    LookUp(row_count_);  // while the rows are here
    // Borrows the undo of an ordinary move, which needs the target and the kind but is given no
    // mails.
    MailOperationMove({}, target_, is_delete_).OnUndo();
  }
  Type GetType() const override { return is_delete_ ? kDeleteIntoTrash : kMove; }
  std::string GetTargetMailbox() const override { return target_; }

  const entity::MailMetas& mails() override {
    // Does the rest of the lookup in one go, which can take long for many rows. For a number use
    // GetCount, which needs no records.
    LookUp(row_count_);
    return mails_;
  }
  size_t GetCount() const override { return count_; }
  size_t GetToldCount() const override {  // the answers stay where they are
    if (list_.whole) return list_.whole->CountHere();
    size_t count = 0;
    for (const MailInfoPtr& row : list_.rows->rows()) {
      // A row with four children of which three are here adds 3, and a row without children adds
      // 1, so these two rows tell 4.
      count += row->children ? std::ranges::count(*row->children, true, &MailInfo::is_here) : 1;
    }
    return count;
  }
  int64_t GetAccount() const override { return list_.mailbox.account_id; }
  bool Holds(const cache::MailId& mail) const override {
    return list_.rows->ContainsHere(mail) || (list_.whole && list_.whole->Contains(mail, RowPart::kHere));
  }

 private:
  void Note(qx::LongChange::SelectCallback select) {
    move_ = qx::RevocableMove::Note(
        qx::LongChange(GetAccount(), entity::kMoveMail, target_, std::move(select), {list_.mailbox.Id}));
  }
  // For 2500 rows the slices end at 1000, 2000 and 2500, and then the move is noted. Each next
  // slice is posted, so other tasks of the UI thread get their turn in between. If mails()
  // finished the lookup meanwhile, the next call finds nothing left and goes straight to noting.
  void Continue() {
    constexpr size_t kPart = 1000;
    LookUp(std::min(next_ + kPart, row_count_));
    if (next_ < row_count_) {
      shared::PostTaskToMain(weak_.Bind([this] { Continue(); }));
    } else if (std::exchange(notes_rows_, false)) {
      // Rows may have changed since the lookup, so the ids pass through SelectPresentMails when
      // the selection is made.
      Note([mailbox = list_.mailbox, ids = ids_] { return SelectPresentMails(mailbox, ids); });
    }
  }
  // Goes on from next_ up to end and does nothing if that was reached before. So Continue, mails()
  // and OnUndo can call it in any order without adding a mail twice.
  void LookUp(size_t end) {
    std::vector<cache::MailId> ids;
    for (; next_ < end; ++next_) list_.rows->rows()[next_]->AppendMailIds(&ids, RowPart::kHere);
    for (const cache::MailId& id : ids) ids_.push_back(id.mail_id);
    std::ranges::move(MailListCacheUtil::GetMailMetas(ids), std::back_inserter(mails_));
  }

  MailMenuHandler::ChosenList list_;
  const size_t row_count_;  // the rows are others once they were put back
  const size_t count_;
  const std::string target_;
  const bool is_delete_;
  size_t next_ = 0;  // row
  std::vector<int64_t> ids_;
  bool notes_rows_ = false;  // once all are looked up
  std::shared_ptr<qx::RevocableMove> move_;
  platform::WeakBinder weak_;
};

}  // namespace

// Nothing is scheduled until each account that needs a trash folder has one and the question, if
// there is one, is answered.
void MailMenuHandler::DeleteMails(platform::WindowId owner, StatFrom from, const entity::MailMetas& mails) {
  Groups accounts;
  ThrownAway thrown_away;
  size_t for_ever = 0;
  for (const entity::MailMetaPtr& mail : mails) {
    const bool goes_for_ever = thrown_away.Contains(*mail);
    Group& group = accounts[mail->account_id];
    (goes_for_ever ? group.for_ever : group.to_trash).push_back(mail);
    for_ever += goes_for_ever;
  }
  for (const auto& [account, group] : accounts) {
    if (group.to_trash.empty() || !cache::GetMailboxByType(account, entity::kDeletedItems).Id.empty()) continue;
    // Starts over from the beginning once the folder is found. That repeats no work, as nothing
    // was scheduled yet, and a second account without trash gets its own search on the next round.
    return FindTrash(account, [=](const std::string&) { DeleteMails(owner, from, mails); });
  }
  const auto run = [accounts = std::move(accounts), count = MakeCounter(from, mails.size(), "delete")] {
    ScheduleDeletion(accounts, count);
  };
  // Of five mails with two in spam, the question speaks of 2. Its answer still decides for all
  // five: after a cancel the other three are not moved either.
  for_ever > 0 ? AskForEver(owner, for_ever, run) : run();
}

bool MailMenuHandler::IsDeletedForEver(const entity::Mailbox& mailbox) {
  return IsThrownAway(mailbox.Type);
}

void MailMenuHandler::MoveList(StatFrom from, ChosenList list, const std::string& target, bool is_delete) {
  // Made before the list is moved away in the next line. It counts mails, not rows: a single
  // conversation of three mails is counted as several.
  const std::function<void()> count = MakeCounter(from, list.rows->GetMailCount(), is_delete ? "delete" : "moveto");
  Schedule(std::make_unique<MoveRows>(std::move(list), target, is_delete, count));
}

void MailMenuHandler::MoveMails(const std::string& target, const entity::MailMetas& mails, StatFrom from) {
  if (mails.empty()) return;
  Schedule(std::make_unique<MailOperationMove>(mails, target, false, MakeCounter(from, mails.size(), "moveto")));
}

void MailMenuHandler::AskForEver(platform::WindowId owner, size_t count, std::function<void()> run) {
  const std::string question = count > 0 ? FormatString(GetStringById("STRID_MAILS_QUERY_DELETE"), count)
                                         : GetStringById("STRID_MAILS_QUERY_DELETE_ALL");
  Ask(owner, question, "STRID_MAIL_DELETE_EX", std::move(run));
}

void MailMenuHandler::ConfirmDeleteForever(platform::WindowId owner, const entity::MailMetas& mails) {
  // Final for each of these mails, whatever folder it is in, unlike DeleteMails, which looks at
  // the folder. No event is counted.
  AskForEver(owner, mails.size(), [mails] { Schedule(std::make_unique<MailOperationDelete>(mails, nullptr)); });
}

void MailMenuHandler::ConfirmDeleteAll(platform::WindowId owner, const entity::MailMetas& mails, DeleteAllKind kind) {
  if (mails.empty()) return;
  const char* const question = kind == kDeleteConversation  ? "STRID_SESSION_QUERY_DELETE"
                               : kind == kDeleteAggregation ? "STRID_AGGREGATION_QUERY_DELETE"
                                                            : "STRID_PROMOTION_QUERY_DELETE";
  // The trash of the first mail's account takes them all, so the mails must be of one account. The
  // folder is found before the question is put, so a yes can act at once.
  FindTrash(mails.front()->account_id, [=](const std::string& trash) {
    // A yes moves the mails into the trash, marked as a deletion, and does not delete them for
    // good.
    Ask(owner, GetStringById(question), "STRID_DELETE",
        [mails, trash] { Schedule(std::make_unique<MailOperationMove>(mails, trash, true)); });
  });
}

bool MailMenuHandler::MarkSpam(const entity::MailMetas& mails, bool webmail, bool spam) {
  // Spam from webmail counts "op_spam_mail_rorav", otherwise "op_spam_mail_imap". This comes
  // before the look at the mails, so a call without mails is counted too.
  qx::Statistics::IncreaseCount(std::string(spam ? "op_spam_mail_" : "op_not_spam_mail_") +
                                (webmail ? "rorav" : "imap"));
  if (mails.empty()) return false;
  Schedule(std::make_unique<MailOperationMarkSpam>(mails, spam));
  return true;
}

void MailMenuHandler::ToggleMailPhoto() {
  const bool shown = !GetSysSettingConfig().ShowMailPhoto;
  // Stored before the observers are told, so one that reads the setting in its handler finds the
  // new value.
  SetSysSetting(&config::SysSettingConfigValue::ShowMailPhoto, shown);
  notify::SwitchesNotification::GetList()->Notify(&notify::SwitchesNotification::Observer::OnShowMailPhotoChanged,
                                                  shown);
}

}  // namespace ui
