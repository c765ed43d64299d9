#pragma once

#include <cstdint>
#include <string>

#include "engine/listing/tnef_mail_analyser.h"
#include "entity/mailbox.h"
#include "protocol/base/run_operation_proxy.h"

namespace qx {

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
