#pragma once

#include <deque>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "engine/care/mail_free_delete.h"
#include "engine/care/mail_free_flow.h"
#include "engine/care/mail_free_prepare.h"
#include "engine/care/mailbox_space_getter.h"
#include "engine/search/list_server_mails.h"
#include "protocol/rorav/message_info.h"

namespace qx {

// Mails leave the webmail server and stay here, or go altogether: the four steps of the mail space manager.

class RORAVMailboxSpaceGetter final : public MailboxSpaceGetter {
 public:
  using MailboxSpaceGetter::MailboxSpaceGetter;

 private:
  // The steps, in the order in which they run.
  void DoRun() override;
  bool IsServerListed() const override { return true; }
  void GetSizes();
  void DidGetSizes(const std::vector<rorav::MessageInfoPtr>& infos);
  void FindMailsHere();

  bool Check(const shared::ErrorPtr& error);  // false: it has finished
};

class RORAVMailFreePrepare final : public MailFreePrepare {
 public:
  RORAVMailFreePrepare(MailSpaceContext* context, MailboxSpaceEntry* entry) : context_(context), entry_(entry) {}
  void Run(MailSpaceCallback done) override;

 private:
  void ListRemoteMails();  // until there are no more
  void DidListRemoteMails(const shared::ErrorPtr& error, const entity::MailMetas& mails);
  void CollectLocalMails();

  MailSpaceContext* const context_;
  MailboxSpaceEntry* const entry_;
  std::shared_ptr<ListServerMails> list_;
  MailSpaceCallback done_;
  platform::WeakBinder weak_;
};

class MailFreeFlowRorav final : public MailFreeFlow {
 public:
  explicit MailFreeFlowRorav(const entity::AccountKey& account) : MailFreeFlow(account) {}

 private:
  size_t GetGroupSize() const override { return 1; }
  void Delete(const Places& places, DoneCallback done) override;
  void LookFor(const Places& places, Outcomes found) override;
};

class RORAVMailFreeDelete final : public MailFreeDelete {
 public:
  explicit RORAVMailFreeDelete(MailSpaceContext* context) : MailFreeDelete(context) {}

 private:
  void Run() override;
};

}  // namespace qx
