#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "entity/mail.h"
#include "entity/mailbox.h"
#include "platform/base/weak.h"
#include "protocol/base/run_operation_proxy.h"

namespace qx {

// Replaces each winmail.dat of freshly listed mails by the attachments and bodies that are packed in it. One that
// cannot be had or read stays as it is. Base of both protocols that list such mails. UI thread.
class TNEFMailAnalyser {
 public:
  using Mails = std::vector<std::shared_ptr<entity::Mail>>;
  virtual ~TNEFMailAnalyser() = default;
  void Start(std::function<void()> done);  // once

 protected:
  TNEFMailAnalyser(const entity::AccountKey& account, Mails mails) : account_(account), mails_(std::move(mails)) {}
  // Ends with DidFetchTNEFPart.
  virtual void FetchTNEFPart(const entity::MailMeta& mail, const entity::MailAttachment& attachment) = 0;
  void DidFetchTNEFPart(const std::shared_ptr<const std::string>& data);  // null: failed

  const entity::AccountKey account_;
  platform::WeakBinder weak_;

 private:
  struct Unpacked {
    std::vector<entity::MailAttachmentPtr> attachments;
    std::vector<entity::MailContentPtr> contents;
    bool done = false;
  };
  void FetchNextTNEFPart();
  void DidUnpack(const Unpacked& unpacked);

  const Mails mails_;
  std::function<void()> done_;
  size_t mail_index_ = 0, part_index_ = 0;  // the attachment under work
};

class TNEFMailAnalyserForImap final : public TNEFMailAnalyser {
 public:
  // proxy: of the owner, who outlives this.
  TNEFMailAnalyserForImap(const entity::Mailbox& mailbox, uint32_t uid_validity, Mails mails,
                          mail::RunOperationProxy* proxy)
      : TNEFMailAnalyser({mailbox.account_id, mailbox.account_kind}, std::move(mails)),
        mailbox_(mailbox.Id),
        uid_validity_(uid_validity),
        proxy_(proxy) {}

 private:
  void FetchTNEFPart(const entity::MailMeta& mail, const entity::MailAttachment& attachment) override;

  const std::string mailbox_;
  const uint32_t uid_validity_;
  mail::RunOperationProxy* const proxy_;
};

}  // namespace qx
