#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "entity/mail.h"
#include "platform/base/weak.h"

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

}  // namespace qx
