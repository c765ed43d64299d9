#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "entity/mail_address.h"

namespace entity {

// What a text is among those of its mail. As stored; 0 in a row of an earlier version.
enum TextForm : uint8_t {
  kFormNotKnown = 0,
  kShownForm = 1,  // a reader sees it
  kOtherForm = 2,  // another form of one that he sees
};

// One body part. Made shared, as the class of its account kind.
struct MailContent {
  virtual ~MailContent() = default;
  virtual std::shared_ptr<MailContent> Clone() const = 0;  // same class, body copied

  // The body of a record that is to be stored, and of one that was read. plain_text, when given, receives the text
  // that was replaced. Short bodies stay plain; after a failure the record is as it was.
  void CompressBody(std::string* plain_text);
  void UncompressBody();

  int64_t LocalId = 0, MailId = 0;
  uint8_t ContentType = 1;                // 0 plain text, 1 HTML, 2 iCalendar
  std::shared_ptr<std::string> OrigBody;  // null: not fetched
  TextForm Form = kFormNotKnown;
  uint8_t CompressType = 0;   // 0 plain, 1 zlib; a record handed out is plain
  uint8_t calendar_kind = 0;  // 0 unknown, 1 request, 2 reply, 3 cancel; not stored
};
using MailContentPtr = std::shared_ptr<MailContent>;

struct RoravMailContent : MailContent {
  MailContentPtr Clone() const override;
};

struct IMFMailContent : MailContent {  // IMAP, POP3
  MailContentPtr Clone() const override;

  std::string RemoteId;  // part id on the server
  std::string Charset, TransferEncoding;
};

struct ActiveSyncMailContent : IMFMailContent {
  MailContentPtr Clone() const override;
};

// Empty, "utf-8", "7bit"; null for an unknown kind.
MailContentPtr CreateMailContentForAccountType(AccountKind account_kind);
std::shared_ptr<ActiveSyncMailContent> MakeActiveSyncMailContent();

}  // namespace entity
