#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "engine/uplink/sync_uplink_import_mail_flow.h"
#include "entity/mail_address.h"
#include "protocol/rorav/message_info.h"
#include "shared/error.h"

namespace qx {

// Mails that were brought over from the earlier product may lie in other folders than on the webmail server, and have
// other stars. Those that it has get their stars there, and are ordinary mails from then on. They lie where the server
// has them today: it follows only where the user has moved them since, and into folders that he had made for himself,
// and that no server knew. What waits for its folder is looked at again in the next run.
class SyncUplinkImportMailFlowRorav final : public SyncUplinkImportMailFlow {
 public:
  using Names = std::vector<std::string>;
  SyncUplinkImportMailFlowRorav(const entity::AccountKey& account, Names server_folders)
      : account_(account), server_folders_(std::move(server_folders)) {}
  void Start() override;

 private:
  using MailIds = std::vector<int64_t>;
  using Infos = std::vector<rorav::MessageInfoPtr>;
  struct Batch {
    MailIds mails;
    std::vector<std::string> remote_ids;
  };
  // QX_DB.
  static Batch ReadBatch(int64_t account, int64_t after);
  static bool SettleMails(int64_t account, const MailIds& mails, const Infos& infos, const Names& server_folders);

  // The steps, in the order in which they run.
  void CheckMails();
  void AskServer(const Batch& batch);
  void DidAskServer(const MailIds& mails, const Infos& infos);
  void Finish();

  const entity::AccountKey account_;
  const Names server_folders_;
  int64_t last_ = 0;  // the last mail that was looked at
};

}  // namespace qx
