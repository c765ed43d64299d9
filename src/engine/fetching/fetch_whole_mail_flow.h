#pragma once

#include <memory>
#include <string>

#include "engine/fetching/fetch_mail_flow_common.h"

namespace qx {

// For servers that hand out whole messages: what a mail lacks comes with its message, texts and files.
class FetchWholeMailFlow : public FetchMailFlowCommon {
 public:
  using FetchMailFlowCommon::FetchMailFlowCommon;

 protected:
  void FetchFromServer() override;
  virtual void DoFetchMessage() = 0;  // ends with DidFetchMessage
  void DidFetchMessage(const shared::ErrorPtr& error, const std::shared_ptr<const std::string>& message);  // null: gone

 private:
  using MailRecord = std::shared_ptr<entity::Mail>;
  static bool Save(int64_t account, int64_t id, const MailRecord& parsed, bool index);  // QX_DB

  // The steps, in the order in which they run.
  void DidParse(const shared::ErrorPtr& error, const MailRecord& parsed);
  void DidSave(bool saved);
  void DidLoad(const MailRecord& saved);
};

}  // namespace qx
