#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "entity/mail_address.h"

namespace entity {

// JSON: "atMe", "closeSysFake", "scheduleDelivery", "merchid", "ats"; writes only what is set, null for nothing.
struct MailExtraInfo : shared::JsonSeriable {
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  bool at_me = false, close_sys_fake = false, schedule_delivery = false;
  std::string merchid;
  std::optional<std::vector<std::string>> ats;  // the mentioned addresses
};

// The mail that a webmail mail answers or replaces. JSON: "MailId", "Type".
struct RoravMailReferenceInfo : shared::JsonSeriable {
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  std::string MailId;
  int32_t Type = 0;  // 1 reply, 2 forward, 3 restore, 4 re-edit; 10502, 10503, 10505, 10599 meetings
};

// What MailMeta::RemoteId says of a mail whose id on the server is not known; see storage/mail/server_ids.h.
inline constexpr char kIdOnItsWay[] = "-1";    // the server has it or is getting it
inline constexpr char kToBeUploaded[] = "-2";  // only here, to be uploaded or sent
inline constexpr char kIdLost[] = "-3";        // belongs to a server folder, but its id was never known or is void
inline constexpr char kOnlyHere[] = "-4";      // on purpose: a backup, an imported file

// Of mails that came from the earlier product or outlived their server. As stored. 1 is a mail of the server, too.
enum ImportState : int32_t { kNotImported = 0, kQueuedForUpload = 1, kNotReconciled = 2, kNothingToUpload = 3 };

// One row of MailMeta. What the account's kind has no column for keeps its default.
struct MailMeta {
  int64_t LocalId = 0;                        // 0: not stored yet
  std::string RemoteId;                       // see storage/mail/server_ids.h
  int64_t account_id = 0;                     // filled by the provider
  AccountKind account_kind = kNoAccountKind;  // likewise
  int64_t OrigDate = 0;                       // Date header
  int64_t ReceivedDate = 0;                   // lists show it and sort by it
  int64_t DeleteDate = 0;                     // when it came into the deleted-items folder, else 0
  int64_t Size = 0;
  int32_t DispositionNotifycationSent = 0;  // 0 open, 1 sent, 2 failed, 3 declined, 4 already read when listed
  bool HasAttachments = false;
  bool has_calendar = false;
  bool HugeAttachmentChecked = false;  // its bodies have been examined for links and inline parts
  bool Starred = false, Unread = false, Deleted = false, Replied = false, Forwarded = false;
  bool ShowOneRcpt = false, IsPromotion = false;
  std::string Mailbox, Subject;
  std::shared_ptr<const std::string> Summary;  // null: none made yet, which differs from ""
  MailAddress Froms, Sender;
  AddressList Tos, Ccs, Bccs, ReplyTos, DispositionNotifycationTos;
  std::string MessageId;  // these three without angle brackets
  TextList ReferenceIds, InReplyTos;
  std::string Topicid;  // conversation; "" for none
  std::string PreferredCharset;
  std::shared_ptr<const RoravMailReferenceInfo> RoravReferenceInfo;
  std::string ASMessageClass;
  ImportState Imported = kNotImported;
  std::string ViduduzeTag;  // JSON: a dictionary or a list of tag names
  std::shared_ptr<const MailExtraInfo> ExtraInfos;
  std::string SentId;
  int64_t LocalReceivedDate = 0;

  MailKey key() const { return {account_id, LocalId}; }
  // False: it is only here, and exempt from every comparison with the server.
  bool BelongsToServer() const { return Imported <= kQueuedForUpload; }

  // The extra information. The setters replace the record, so a copy of a mail never changes its source.
  bool IsAtMe() const { return ExtraInfos && ExtraInfos->at_me; }
  bool IsScheduleDelivery() const { return ExtraInfos && ExtraInfos->schedule_delivery; }
  bool IsCloseSysFake() const { return ExtraInfos && ExtraInfos->close_sys_fake; }
  void SetAtMe(bool on);
  void SetScheduleDelivery(bool on);
  std::string GetMerchId() const;                    // "" for none; a stored "-1" is none, too
  bool GetAts(std::vector<std::string>* ats) const;  // ats may be null; true when there are any
  bool HasNoAts() const { return !ExtraInfos || !ExtraInfos->ats; }
  void SetAts(std::vector<std::string> ats);
  void ClearAts();                            // also clears the at-me mark
  void UpdateAtMe(std::string_view address);  // letter case does not count; nothing without extra information
  bool HasSysFakeTag() const;                 // ViduduzeTag lists "%st_sys_fake%"
  bool WantsReadReceipt() const;              // somebody asked, and no such tag
};
using MailMetaPtr = std::shared_ptr<const MailMeta>;
using MailMetas = std::vector<MailMetaPtr>;

// Columns for search results and for the counting of space.
struct MailSearchFlags {
  int64_t LocalId = 0;
  std::string Mailbox;
  bool HasAttachments = false, Unread = false, Starred = false;
};
struct MailSizeMeta {
  int64_t LocalId = 0;
  std::string RemoteId, Mailbox;
  int64_t Size = 0;
};
using MailSizeMetaPtr = std::shared_ptr<const MailSizeMeta>;

}  // namespace entity
