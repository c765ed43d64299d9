#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/listing/list_mail_flow.h"
#include "engine/listing/save_listed_mails.h"
#include "protocol/rorav/message_info.h"

namespace qx {

// Lists one page of a webmail folder: asks which messages are its newest or the next older ones, has those described
// that are not stored there, and stores them. Their texts come when somebody wants them. A message keeps its id
// wherever it lies, so one that is known in another folder has been moved by another client.
class ListMailFlowRorav final : public ListMailFlow {
 public:
  using Ids = std::vector<std::string>;

  explicit ListMailFlowRorav(const entity::Mailbox& mailbox) : ListMailFlow(mailbox) {}
  void SetIds(Ids ids) { chosen_ = std::move(ids); }  // before the listing starts: it lists these messages

 private:
  using Mails = std::vector<std::shared_ptr<entity::Mail>>;
  struct Saved : SavedMails {
    std::vector<int64_t> moved;  // here, out of other folders
  };
  // Both on QX_DB.
  static Ids FindUnknown(const entity::Mailbox& mailbox, const Ids& ids);
  static Saved Save(const entity::Mailbox& mailbox, Mails mails);

  // The steps, in the order in which they run.
  void DoList(const ListMailOptions& options, int filter) override;
  void AskForIds();
  void DidGetIds(const shared::ErrorPtr& error, const Ids& ids);
  void DidFindUnknown(const Ids& unknown);
  void AskForInfos();
  void DidGetInfos(const shared::ErrorPtr& error, const std::vector<rorav::MessageInfoPtr>& infos);
  void SaveMails();
  void DidSaveMails(const Saved& saved);
  void Finish();
  ListingFacts GetFacts() const override { return {.picked = chosen_.has_value()}; }

  std::optional<Ids> chosen_;
  rorav::ListMessagesParam wanted_;
  Ids unknown_;  // still to be described
  Mails mails_;
  std::shared_ptr<const std::vector<entity::SyncInfo>> departures_;  // since the server was asked
  entity::MailMetas listed_;
  bool has_more_ = true;
  shared::ErrorPtr error_;
};

}  // namespace qx
