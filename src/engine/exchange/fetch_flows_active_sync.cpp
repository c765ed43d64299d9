/*
 * Gets whole messages through FetchItem and hands them on: to the mail flow, to the message flow
 * as text, or, for a lost attachment, through the parser, whose files are then searched for the
 * wanted one. Each flow owns its FetchItem, and the callbacks are bound to weak_, so a destroyed
 * flow gets no answer.
 */
#include "engine/exchange/fetch_flows_active_sync.h"

#include "platform/files/files.h"
#include "protocol/mime/message_parser.h"
#include "storage/account/account_path_provider.h"

namespace qx {
namespace {

std::shared_ptr<mime::MessageParser> MakeParser(int64_t account, std::shared_ptr<const std::string> message) {
  return mime::MessageParser::Create(std::move(message), {account, entity::kActiveSync},
                                     storage::AccountPathProvider::GetInstance()->GetReceiveDir(account));
}

// Of a message that was read once more: the file of this attachment. The others go.
std::string TakeFile(const entity::Mail& mail, const entity::MailAttachment& wanted) {
  std::string path;
  // The first pass wants the same size too, the second only name and type. For a.pdf of 100 bytes,
  // a parsed a.pdf of 90 loses to one of 100, wherever it stands, but is taken when there is no
  // other.
  for (const bool exactly : {true, false}) {
    for (const entity::MailAttachmentPtr& each : mail.attachments) {
      const bool same = each->Name == wanted.Name && each->ContentType == wanted.ContentType &&
                        (!exactly || each->Size == wanted.Size);
      if (path.empty() && same) path = each->download_path;
    }
  }
  // The other attachments got files from the parser as well, which are not wanted here. When
  // nothing matched, path is empty and every file goes.
  for (const entity::MailAttachmentPtr& each : mail.attachments) {
    if (each->download_path != path) platform::DeletePath(each->download_path, false);
  }
  return path;
}

}  // namespace

void FetchMailFlowActiveSync::DoFetchMessage() {
  item_.Run({account_id(), mail_id()}, priority(),
            weak_.Bind([this](const shared::ErrorPtr& error, const std::shared_ptr<std::string>& message) {
              DidFetchMessage(error, message);
            }));
}

void FetchMessageFlowActiveSync::DoFetch() {
  item_.Run(mail_, priority_,
            weak_.Bind([this](const shared::ErrorPtr& error, const std::shared_ptr<std::string>& message) {
              FinishWith(error, {.text = message});
            }));
}

void FetchPartFlowActiveSync::DoFetchPart() {
  item_.Run({key().account_id, key().mail_id}, priority_,
            weak_.Bind([this](const shared::ErrorPtr& error, const std::shared_ptr<std::string>& message) {
              DidFetch(error, message);
            }));
}

void FetchPartFlowActiveSync::DidFetch(const shared::ErrorPtr& error, const std::shared_ptr<std::string>& message) {
  const auto missing = [this] {
    FetchComplete("", shared::MakeLogicError(0, "qx::FetchPartFlowActiveSync", "The attachment is not on the server."));
  };
  if (error) return FetchComplete("", error);
  // FetchItem gives neither error nor message when the server does not have the mail, but this
  // flow must still end with an error.
  if (!message) return missing();
  MakeParser(key().account_id, message)
      ->Parse(weak_.Bind([=, this](const shared::ErrorPtr& fault, const std::shared_ptr<entity::Mail>& parsed) {
        if (!parsed) return FetchComplete("", fault);
        const std::string path = TakeFile(*parsed, attachment());
        path.empty() ? missing() : FetchComplete(path, nullptr);
      }));
}

}  // namespace qx
