#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "entity/mail.h"
#include "entity/mailbox.h"
#include "platform/base/weak.h"
#include "protocol/base/run_operation_proxy.h"
#include "protocol/imap/imap_operations.h"
#include "protocol/imap/message_batches.h"

namespace qx {

// Brings messages of an IMAP mailbox as mails that can be stored. One for each piece of a listing. UI thread.
//
// Of a message whose headers the server or we cannot read the whole text is fetched, and parsed here.
class IMAPListedMailReader {
 public:
  enum Extent {
    kHeaders,      // rows, and which parts there are
    kLittleTexts,  // and the bodies, when all together are so small that the rows hardly wait for them
    kTexts,        // and the bodies, as long as they are small
    kWhole         // everything, with attachments as files
  };
  using Mails = std::vector<std::shared_ptr<entity::Mail>>;
  using Callback = std::function<void(const shared::ErrorPtr& error, const Mails& mails)>;  // those that came

  // user_address: by which mails mention the user. proxy: of the owner, who outlives this.
  IMAPListedMailReader(const entity::Mailbox& mailbox, uint32_t uid_validity, std::string user_address,
                       mail::RunOperationProxy* proxy)
      : mailbox_(mailbox), uid_validity_(uid_validity), user_address_(std::move(user_address)), proxy_(proxy) {}
  void Read(const shared::IndexSet& uids, Extent extent, Callback callback);

 private:
  // The messages as mails, and what these still lack. Made by the session that reads them, one batch after the other.
  struct Converted {
    Mails mails;
    std::vector<mail::TextPart> texts;
    uint64_t text_size = 0;                           // as encoded
    shared::IndexSet unexplained;                     // the server has read no part of them
    std::map<uint32_t, std::string> unnamed_headers;  // with letters of a charset that only the text may tell
  };
  static void Convert(const entity::Mailbox& mailbox, const std::string& user_address, Extent extent,
                      const std::vector<std::shared_ptr<mail::IMAPMessage>>& messages, Converted* converted);
  static void TakeTexts(const std::vector<mail::TextPart>& texts, const Mails& mails,
                        const std::map<uint32_t, std::string>& unnamed_headers);  // likewise
  template <class Operation>
  std::shared_ptr<Operation> MakeOperation() const;  // null: the account is gone

  // The steps, in the order in which they run.
  void FetchInfos();
  void DidFetchInfos(const shared::IndexSet& batch, const shared::ErrorPtr& error, const mail::MessagesResult& result);
  void DidFetchAllInfos();
  void FetchTexts(std::vector<mail::TextPart> texts);
  void FetchWholeMessages();
  void ParseMessage(uint32_t uid, std::shared_ptr<const std::string> raw);
  void DidParseMessage(uint32_t uid, const std::shared_ptr<entity::Mail>& mail);
  void DidFetchWholeMessages(const shared::ErrorPtr& error);
  void FinishIfAllCame();

  const entity::Mailbox mailbox_;
  const uint32_t uid_validity_;
  const std::string user_address_;
  mail::RunOperationProxy* const proxy_;
  Extent extent_ = kHeaders;
  Callback callback_;

  mail::MessageBatches headers_;                                                // not fetched yet
  const std::shared_ptr<Converted> converted_ = std::make_shared<Converted>();  // of the session until it has answered
  shared::IndexSet whole_;                                                      // to be fetched whole
  shared::IndexSet broken_off_;                                                 // of those: where the server hung up
  uint64_t broken_at_ = 0;                                                      // the last of those that did not come
  bool fetching_whole_ = false;
  int parsing_ = 0;
  Mails mails_;
  shared::ErrorPtr error_;
  platform::WeakBinder weak_;
};

}  // namespace qx
