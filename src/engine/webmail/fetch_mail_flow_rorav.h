#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/fetching/fetch_mail_flow_common.h"
#include "engine/webmail/tnef_mail_analyser_rorav.h"
#include "protocol/rorav/message_info.h"
#include "storage/mail/server_ids.h"

namespace qx {

// The server tells a message in its parts: texts and a list of files come with one answer, calendars and pictures by
// themselves.
class FetchMailFlowRorav final : public FetchMailFlowCommon {
 public:
  using FetchMailFlowCommon::FetchMailFlowCommon;

 private:
  struct Saved {
    std::shared_ptr<entity::Mail> mail;  // null: it could not be stored
  };
  static Saved Save(int64_t account, int64_t id, const rorav::ReadMessageData& message, const entity::Mail& parts,
                    const std::shared_ptr<const std::string>& calendar, bool index);  // QX_DB

  // The steps, in the order in which they run.
  void FetchFromServer() override;
  void DidFindPlace(const storage::ServerPlace& place);
  void DidReadMessage(const shared::ErrorPtr& error, const rorav::ReadMessageData& message);
  void DidGetCalendar(const shared::ErrorPtr& error, const std::string& calendar);
  void DoUnpack(const std::shared_ptr<const std::string>& calendar);
  void SaveMessage(const std::shared_ptr<const std::string>& calendar);
  void DidSave(const Saved& saved);
  void End(const shared::ErrorPtr& error);

  std::string remote_id_;
  rorav::ReadMessageData message_;
  std::shared_ptr<entity::Mail> parts_;  // its files, and bodies that were packed in one of them
  std::unique_ptr<TNEFMailAnalyserForRorav> analyser_;
};

}  // namespace qx
