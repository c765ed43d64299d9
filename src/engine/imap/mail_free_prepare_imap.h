/*
 * Declares the IMAP variant of the prepare step, which differs only in how mails are listed.
 */
#pragma once

#include "engine/care/mail_free_prepare.h"

namespace qx {

class IMAPMailFreePrepare final : public MailFreePrepare {
 public:
  using MailFreePrepare::MailFreePrepare;

 private:
  void List(const std::vector<std::string>& remote_ids, Listed listed) override;
};

}  // namespace qx
