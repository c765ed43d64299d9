/*
 * Supplies the base analyser with TNEF parts from the webmail server; the base class keeps the
 * mails and calls back for each part.
 */
#pragma once

#include <utility>

#include "engine/listing/tnef_mail_analyser.h"

namespace qx {

class TNEFMailAnalyserForRorav final : public TNEFMailAnalyser {
 public:
  TNEFMailAnalyserForRorav(const entity::AccountKey& account, Mails mails)
      : TNEFMailAnalyser(account, std::move(mails)) {}

 private:
  void FetchTNEFPart(const entity::MailMeta& mail, const entity::MailAttachment& attachment) override;
};

}  // namespace qx
