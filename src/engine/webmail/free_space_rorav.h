#pragma once

#include <memory>
#include <string>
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
  using MailFreePrepare::MailFreePrepare;

 private:
  void List(const std::vector<std::string>& remote_ids, Listed listed) override;

  std::shared_ptr<ListServerMails> list_;
};

class MailFreeFlowRorav final : public MailFreeFlow {
 public:
  explicit MailFreeFlowRorav(const entity::AccountKey& account) : MailFreeFlow(account) {}

 private:
  void Delete(const Places& places, DoneCallback done) override;
  void LookFor(const Places& places, Outcomes found) override;
};

class RORAVMailFreeDelete final : public MailFreeDelete {
 public:
  explicit RORAVMailFreeDelete(MailSpaceContext* context) : MailFreeDelete(context) {}

 private:
  void DeleteOnServer(const MailboxSpaceEntry& entry, const std::vector<std::string>& remote_ids,
                      DoneCallback done) override;
};

}  // namespace qx
