#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/fetching/fetch_mail_flow_common.h"
#include "engine/webmail/message_rorav.h"
#include "engine/webmail/tnef_mail_analyser_rorav.h"
#include "storage/mail/server_ids.h"

namespace qx {

// Brings the texts of a message, what is packed in its winmail.dat, and the pictures.
class FetchMailFlowRorav final : public FetchMailFlowCommon {
 public:
  using FetchMailFlowCommon::FetchMailFlowCommon;

 private:
  struct Saved {
    std::shared_ptr<entity::Mail> mail;  // null: it could not be stored
  };
  static Saved Save(int64_t account, int64_t id, const MessageRorav& message, const entity::Mail& parts,
                    bool index);  // QX_DB

  // The steps, in the order in which they run.
  void FetchFromServer() override;
  void DidFindPlace(const storage::ServerPlace& place);
  void DoUnpack(const std::string& remote_id);
  void SaveMessage();
  void DidSave(const Saved& saved);

  MessageRoravPtr message_;
  std::shared_ptr<entity::Mail> parts_;  // its files, and bodies that were packed in one of them
  std::unique_ptr<TNEFMailAnalyserForRorav> analyser_;
};

}  // namespace qx
