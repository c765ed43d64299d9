#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "entity/mail.h"

namespace mime {

bool IsTNEFContentType(std::string_view type);  // "application/ms-tnef", "application/vnd.ms-tnef", any case

// Unpacks winmail.dat, in which one large vendor's programs hide bodies and attachments.
class TNEFParser {
 public:
  // mail: gets no body of a kind that it has already; null: it has none.
  TNEFParser(std::string_view data, entity::AccountKind account_kind, const entity::Mail* mail = nullptr)
      : data_(data), account_kind_(account_kind), mail_(mail) {}
  // Writes the files into folder, which it makes. False: nothing is written, keep the packed part.
  bool Unpack(const std::string& folder, std::vector<entity::MailAttachmentPtr>* attachments,
              std::vector<entity::MailContentPtr>* contents);

 private:
  const std::string_view data_;
  const entity::AccountKind account_kind_;
  const entity::Mail* const mail_;
};

}  // namespace mime
