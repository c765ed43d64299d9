#pragma once

#include "protocol/mime/message_header.h"
#include "protocol/mime/part.h"

namespace bench {

// Makes a mail of a message, with all parts decoded. Gives how many bytes they have.
inline size_t ReadMail(const std::string& mail) {
  size_t size = 0;
  entity::Mail read;
  read.meta = std::make_shared<entity::MailMeta>();
  mime::MessageHeader header;
  header.Parse(mail);
  header.FillMailMeta(read.meta.get());
  mime::FillMailFromStructure(
      mime::ParseStructure(mail), entity::kPop, &read, [&](const mime::Part& part, auto*, auto*) {
        const std::string_view text = std::string_view(mail).substr(part.body, part.end - part.body);
        size += mime::DecodeTransfer(text, part.encoding).size();
      });
  return size;
}

}  // namespace bench
