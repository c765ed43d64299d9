#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/care/mail_free_delete.h"
#include "engine/pop/pop_jobs.h"

namespace qx {

class POP3MailFreeDelete final : public MailFreeDelete {
 public:
  explicit POP3MailFreeDelete(MailSpaceContext* context) : MailFreeDelete(context) {}

 private:
  void Run() override;
  void DeleteNext();
  std::vector<std::string> uidls_;
  int in_connection_ = 0;
  std::unique_ptr<POPDeleteMailJob> job_;
};

}  // namespace qx
