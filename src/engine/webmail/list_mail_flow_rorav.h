#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "engine/listing/list_mail_flow.h"
#include "engine/listing/save_listed_mails.h"
#include "engine/webmail/imported_mails.h"
#include "engine/webmail/message_rorav.h"
#include "engine/webmail/tnef_mail_analyser_rorav.h"
#include "protocol/rorav/message_batch.h"
#include "protocol/rorav/message_info.h"

namespace qx {

// Lists one page of a webmail folder: asks which messages are its newest or the next older ones, has those described
// that are not stored there, and stores them: in the background with their texts, all at once, else somebody waits for
// the rows, and the texts follow. A message keeps its id wherever it lies, so one that is known in another folder has
// been moved by another client.
class ListMailFlowRorav final : public ListMailFlow {
 public:
  using Ids = std::vector<std::string>;

  ListMailFlowRorav(const entity::Mailbox& mailbox, int priority);
  void SetIds(Ids ids) { chosen_ = std::move(ids); }  // before the listing starts: it lists these messages
  static Ids FindUnknown(const entity::Mailbox& mailbox, const Ids& ids);  // which are not stored there; QX_DB

 private:
  using Mails = std::vector<std::shared_ptr<entity::Mail>>;
  struct Saved : SavedMails {
    std::vector<int64_t> moved;  // here, out of other folders
  };
  struct Folder {
    entity::Mailbox mailbox;
    Mails mails;
  };
  using SecondIds = std::map<std::string, std::string>;  // by the id
  // Adds to what was saved; QX_DB.
  static void Save(const entity::Mailbox& mailbox, Mails mails, const SecondIds& second_ids, Saved* saved);

  // The steps, in the order in which they run.
  void DoList(const ListMailOptions& options, int filter) override;
  void AskForIds();
  void DidGetIds(const shared::ErrorPtr& error, const Ids& ids);
  void DidFindUnknown(const Ids& unknown);
  void AskForInfos();
  void DidGetInfos(const shared::ErrorPtr& error, const std::vector<rorav::MessageInfoPtr>& infos);
  void BindImported();
  void ReadTexts();
  void DidReadTexts(rorav::Messages messages);
  void SaveMails();
  void DidSaveMails(const Saved& saved);
  void SkipPage();
  void Finish();
  ListingFacts GetFacts() const override { return {.picked = chosen_.has_value()}; }

  const bool with_texts_;
  std::optional<Ids> chosen_;
  rorav::ListMessagesParam wanted_;
  Ids unknown_;  // still to be described
  Mails mails_;
  SecondIds second_ids_;            // by which mails of an earlier product are known
  std::set<std::string> has_text_;  // ids of those that are stored
  std::vector<std::pair<std::shared_ptr<entity::Mail>, MessageRorav>> texts_;  // of some of them
  std::unique_ptr<TNEFMailAnalyserForRorav> analyser_;
  std::shared_ptr<const std::vector<entity::SyncInfo>> departures_;  // since the server was asked
  entity::MailMetas listed_;
  bool has_more_ = true;
  std::string last_id_;  // of the last page: a server that gives it again has no more
  shared::ErrorPtr error_;
};

}  // namespace qx
