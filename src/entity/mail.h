#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "entity/mail_attachment.h"
#include "entity/mail_content.h"
#include "entity/mail_meta.h"

namespace entity {

// A whole mail. Moves cheaply; a copy shares everything, CopyFrom copies deeply.
struct Mail {
  void CopyFrom(const Mail& other);
  MailContentPtr FindContent(uint8_t content_type) const;  // the first one, or null
  std::vector<MailContentPtr> GetContentsOfType(uint8_t content_type) const;
  bool HasCalendarContent(bool with_body) const;
  MailContentPtr GetCalendarContent() const;
  std::vector<MailAttachmentPtr> GetAttachmentsOfType1() const;  // inline
  std::vector<MailAttachmentPtr> GetAttachmentsOfType2() const;  // listed
  std::string GetBodyAsHtml() const;                             // all that a reader sees, in UTF-8; "" for nothing
  void UpdateHasAttachments();                                   // a listed or a huge attachment exists

  std::shared_ptr<MailMeta> meta;  // this mail's own copy, so it may be changed
  std::vector<MailContentPtr> contents;
  std::vector<MailAttachmentPtr> attachments;       // types 1 and 2
  std::vector<MailAttachmentPtr> huge_attachments;  // type 3
  std::shared_ptr<const std::string> plain_text;    // visible text of all bodies, once it was made
};
using MailPtr = std::shared_ptr<const Mail>;  // published; who builds one holds a shared_ptr<Mail>

}  // namespace entity
