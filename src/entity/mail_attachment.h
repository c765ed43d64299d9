#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "entity/mail_address.h"
#include "shared/json.h"

namespace entity {

// Which server part holds a webmail attachment. JSON: "RemoteId", "RemoteOffset".
struct RoravAttachmentOwnedInfo : shared::JsonSeriable {
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  int64_t RemoteId = 0, RemoteOffset = 0;
};

// A part of another webmail mail that this attachment refers to. JSON: "MailId", "RemoteOffset" (a decimal text).
struct RoravAttachmentReferenceInfo : shared::JsonSeriable {
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  std::string MailId;
  int64_t RemoteOffset = 0;
};

// Made shared, as the class of its account kind.
struct MailAttachment {
  virtual ~MailAttachment() = default;
  virtual std::shared_ptr<MailAttachment> Clone() const = 0;
  bool IsComplete() const { return !LocalPath.empty() && Size != 0 && Size == TransferredSize; }
  bool IsHuge() const { return AttachmentType == 3; }

  int64_t LocalId = 0, MailId = 0, account_id = 0;
  int32_t AttachmentType = 2;  // 1 inline, 2 listed, 3 huge: a link to a file on a server
  uint64_t Size = 0, TransferredSize = 0;
  std::string Name, ContentType, ContentId;
  std::string LocalPath;      // "" until it is here
  std::string download_path;  // file that the parser or a download left in the receive folder; stays when it is stored
  int32_t upload_state = 0;   // 1 to upload, 2 uploaded
};
using MailAttachmentPtr = std::shared_ptr<MailAttachment>;    // of a mail under construction
using AttachmentPtr = std::shared_ptr<const MailAttachment>;  // published

struct IMFMailAttachment : MailAttachment {  // IMAP, POP3
  MailAttachmentPtr Clone() const override;

  std::string RemoteId;  // MIME section, or the part's path in a POP3 mail
  std::string TransferEncoding, DispositionFileName;
};

struct RoravMailAttachment : MailAttachment {
  MailAttachmentPtr Clone() const override;

  int32_t RoravType = 0;  // who holds the part: 0, 1 the message, 2 the draft on the server
  std::shared_ptr<const RoravAttachmentOwnedInfo> RoravOwnedInfo;
  std::shared_ptr<const RoravAttachmentReferenceInfo> RoravReferenceInfo;
};

struct ActiveSyncMailAttachment : MailAttachment {
  MailAttachmentPtr Clone() const override;

  std::string TransferEncoding, DispositionFileName, ASOid, ASFileReference;
};

// Shared with the uploader, which reports in it. UI thread.
struct HugeUpload {
  bool uploaded = false, failed = false;
  std::string file_id;
  int64_t expires = 0;  // seconds
};

struct HugeMailAttachment : MailAttachment {
  HugeMailAttachment();  // AttachmentType 3, "application/octet-stream"
  MailAttachmentPtr Clone() const override;

  std::string HudgeAttachUrl;
  int64_t HudgeAttachExpiredDate = 0;  // seconds; -1 unknown
  int32_t huge_type = 1;               // 1 block of the own webmail, 2 block of another one, 3 editor; not stored
  std::shared_ptr<HugeUpload> upload;
};

// Empty; null for an unknown kind.
MailAttachmentPtr CreateMailAttachmentForAccountType(AccountKind account_kind);

}  // namespace entity
