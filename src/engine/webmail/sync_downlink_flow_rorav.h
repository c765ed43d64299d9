#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "engine/downlink/sync_downlink_step.h"
#include "entity/mail_meta.h"
#include "protocol/rorav/message_info.h"

namespace qx {

// Brings stored mails of a webmail folder into step with the server: read, starred and filed as there, and gone when
// the server does not know them, which it is asked a second time, and does not list them either. What the user does
// here wins. When the server has others there, which no listing of the newest has brought, everything is brought home.
class SyncDownlinkFlowRorav final : public SyncDownlinkStep {
 public:
  // mails: only these; empty: all of the folder.
  SyncDownlinkFlowRorav(const entity::Mailbox& mailbox, std::vector<int64_t> mails)
      : SyncDownlinkStep(mailbox), mails_(std::move(mails)) {}

 private:
  using Ids = std::vector<std::string>;
  using Infos = std::map<std::string, rorav::MessageInfoPtr>;  // by id
  struct Stored {
    Ids ids;
    std::set<std::string> lacking;  // of those that the server lists
  };
  struct Outcome {
    bool stored = false;
    entity::MailMetas changed;
    std::vector<int64_t> moved, missing;
  };
  // Both on QX_DB.
  static Stored ReadIds(const entity::Mailbox& mailbox, const std::vector<int64_t>& mails, const Ids& listed);
  static Outcome TakeChanges(const entity::Mailbox& mailbox, const Ids& ids, const Infos& infos,
                             const std::vector<entity::SyncInfo>& queued);

  // The steps, in the order in which they run.
  void Start() override;
  void DoReadIds(const Ids& listed);
  void DidReadIds(const Stored& stored);
  void DoTellLacking(std::set<std::string> lacking);
  void AskServer();
  void DidAskServer(const shared::ErrorPtr& error, const std::vector<rorav::MessageInfoPtr>& infos);
  void DoubtMissing();
  void DidList(const shared::ErrorPtr& error, const Ids& listed);
  void DoTakeChanges();
  void DidTakeChanges(const Outcome& outcome);

  const std::vector<int64_t> mails_;
  Ids ids_, left_;  // left_: still to be asked for
  Infos infos_;
  bool second_look_ = false;
  std::vector<entity::SyncInfo> queued_;  // when the server was asked
};

}  // namespace qx
