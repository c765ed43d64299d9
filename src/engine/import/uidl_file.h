#pragma once

#include <map>
#include <string>
#include <string_view>

#include "entity/mail_address.h"

namespace migration {

// The earlier product's list "uidl" of the mails that it had downloaded, so that they do not come again.
class UidlFile {
 public:
  UidlFile(entity::AccountKind account_kind, std::string account_folder)
      : account_kind_(account_kind), account_folder_(std::move(account_folder)) {}

  bool Open();
  // By UIDL: the id of the mail on the webmail server, or another one on a POP3 server; "" for none.
  void ReadMap(std::map<std::string, std::string>* uidls) const;

 private:
  bool Accepts(std::string_view state) const;

  const entity::AccountKind account_kind_;
  const std::string account_folder_;
  std::string text_;
};

}  // namespace migration
