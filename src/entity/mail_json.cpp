/*
 * Turns mail records into the JSON that pages read, with names, dates and addresses ready to show.
 * MailToJson takes the fields from MailMetaToJson and adds one list of ordinary and huge
 * attachments. The names of that list are assigned for all entries together, because numbering
 * depends on how many lack a name; each name then goes into both the entry and its URL. Several
 * keys are left out when there is nothing to tell, so a reader has to cope with a missing key.
 * ReceivedDate is in milliseconds, while FormatDateTime and FormatUtcTime take seconds.
 */
#include "entity/mail_json.h"

#include <algorithm>
#include <cstdio>

#include "entity/attachment_file.h"
#include "entity/part_kinds.h"
#include "entity/visible_text.h"
#include "platform/base/ascii.h"
#include "platform/base/time.h"
#include "platform/files/path.h"
#include "platform/system/shell.h"
#include "shared/file_name.h"
#include "shared/scheme_url.h"
#include "shared/visible_text.h"

namespace shared {
namespace {

std::string Format(const platform::CalendarTime& time) {
  char text[64];
  std::snprintf(text, sizeof text, "%d-%02d-%02d %02d:%02d:%02d", time.year, time.month, time.day, time.hour,
                time.minute, time.second);
  return text;
}

entity::MailAddress KeepVisible(const entity::MailAddress& address) {
  return {KeepVisibleLine(address.name), KeepVisibleLine(address.mail)};
}

// An empty list sets no key at all, rather than an empty array.
void SetAddresses(std::string_view key, const entity::AddressList& addresses, Json* json) {
  std::vector<entity::MailAddress> visible;
  for (const entity::MailAddress& address : addresses) visible.push_back(KeepVisible(address));
  if (!visible.empty()) json->Set(key, visible);
}

void SetAddress(std::string_view key, const entity::MailAddress& address, Json* json) {
  if (!address.empty()) json->Set(key, KeepVisible(address));
}

void AddAttachment(int64_t account_id, const entity::MailAttachment& attachment, const std::string& name, Json* list) {
  Json json;
  json.Set("id", attachment.LocalId);
  json.Set("size", Json::Number(static_cast<int64_t>(attachment.Size)));
  json.Set("transferredSize", Json::Number(static_cast<int64_t>(attachment.TransferredSize)));
  // Equal byte counts are not enough: the file itself must be there as well.
  json.Set("transferred", attachment.Size == attachment.TransferredSize && HasWholeFile(attachment));
  if (const auto* huge = dynamic_cast<const entity::HugeMailAttachment*>(&attachment)) {
    const int64_t end = huge->HudgeAttachExpiredDate;
    json.Set("hugeExpiredDate", end);
    // The raw date is given in any case, the readable one only for a date above 0.
    if (end > 0) json.Set("hugeExpiredClock", FormatDateTime(end));
    json.Set("hugeLink", huge->HudgeAttachUrl);
    json.Set("hugeType", huge->huge_type);
  }
  const bool has_id = !attachment.ContentId.empty();
  if (has_id) json.Set("cid", attachment.ContentId);
  // Nothing in the body can refer to an inline part without an id: the list must show it.
  const bool must_show = attachment.AttachmentType == entity::kInlineFile && !has_id;
  // Only the JSON says kListedFile here; the record keeps its own type.
  json.Set("type", must_show ? int32_t{entity::kListedFile} : attachment.AttachmentType);
  json.Set("name", name);
  json.Set("contentType", attachment.ContentType);
  json.Set("url", MakeAttachmentUrl(account_id, attachment, name));
  list->Add(std::move(json));
}

}  // namespace

Json MailMetaToJson(const entity::MailMeta& meta, bool with_content, bool translated) {
  Json json;
  // A page can order mails by comparing this text alone, see MakeMailSortKey.
  json.Set("order", MakeMailSortKey(meta));
  // Milliseconds to seconds: 1714527000500 becomes 1714527000, and the fraction is dropped.
  json.Set("date", FormatDateTime(meta.ReceivedDate / 1000));
  json.Set("now", FormatDateTime(platform::NowSeconds()));
  json.Set("subject", KeepVisibleLine(meta.Subject));
  json.Set("starred", meta.Starred);
  json.Set("atMe", meta.IsAtMe());
  if (meta.account_kind == entity::kWebmail && meta.HasAttachments) json.Set("hasRoravAttachment", true);
  json.Set("requestReadReceipt", meta.WantsReadReceipt());
  json.Set("readReceiptStatus", meta.DispositionNotifycationSent);
  json.Set("accountId", meta.account_id);
  json.Set("mailId", meta.LocalId);
  json.Set("unread", meta.Unread);
  json.Set("hasAttachment", meta.HasAttachments);
  // No key means that no summary has been made yet; an empty one is still sent.
  if (meta.Summary) json.Set("summary", KeepVisible(*meta.Summary));
  SetAddress("from", meta.Froms, &json);
  SetAddress("sender", meta.Sender, &json);
  SetAddresses("to", meta.Tos, &json);
  SetAddresses("cc", meta.Ccs, &json);
  SetAddresses("bcc", meta.Bccs, &json);
  if (!meta.ViduduzeTag.empty()) {
    // The tags may also be stored as a dictionary. Only a list is passed on; for anything else the
    // key is left out.
    if (Json tags = JsonRead(meta.ViduduzeTag); tags.IsArray()) json.Set("viduduzeTag", std::move(tags));
  }
  json.Set("closeSysFake", meta.IsCloseSysFake());
  if (with_content) {
    // The kind of address is the only thing that `translated` changes, so it has no effect without
    // with_content.
    const auto kind = translated ? qx::SchemeUrlKind::kTranslatedContent : qx::SchemeUrlKind::kMailContent;
    json.Set("content", qx::MakeSchemeResourceUrl(kind, meta.account_id, meta.LocalId));
  }
  return json;
}

Json MailToJson(const entity::Mail& mail, bool translated) {
  if (!mail.meta) return {};
  Json json = MailMetaToJson(*mail.meta, true, translated);
  if (Json attachments = MailAttachmentsToJson(mail); !attachments.IsNull()) {
    json.Set("attachment", std::move(attachments));
  }
  return json;
}

// Below 0 it is a file that a mail being written refers to.
std::string MakeAttachmentUrl(int64_t account_id, const entity::MailAttachment& attachment, const std::string& name) {
  // 0 counts as stored. An attachment with LocalId -3 gets a kVirtualPart address with account 0,
  // whatever account was passed in.
  const bool stored = attachment.LocalId >= 0;
  return qx::MakeSchemeResourceUrl(stored ? qx::SchemeUrlKind::kMailPart : qx::SchemeUrlKind::kVirtualPart,
                                   stored ? account_id : 0, attachment.LocalId, name);
}

Json AttachmentListToJson(int64_t account_id, const std::vector<entity::MailAttachmentPtr>& attachments) {
  Json list = Json::MakeArray();
  // names[i] belongs to attachments[i], so neither list may be reordered or filtered between here
  // and the loop.
  const std::vector<std::string> names = AssignAttachmentFileNames(attachments);
  for (size_t i = 0; i < attachments.size(); ++i) AddAttachment(account_id, *attachments[i], names[i], &list);
  return list;
}

Json MailAttachmentsToJson(const entity::Mail& mail) {
  std::vector<entity::MailAttachmentPtr> all = mail.attachments;
  // Huge attachments follow the ordinary ones, so the numbers of unnamed files run on through
  // both.
  all.insert(all.end(), mail.huge_attachments.begin(), mail.huge_attachments.end());
  // The account id comes from the meta record, so a mail without one gives null even if it has
  // attachments.
  return mail.meta && !all.empty() ? AttachmentListToJson(mail.meta->account_id, all) : Json();
}

bool MailAttachmentsToJsonText(const entity::Mail& mail, std::string* text) {
  return JsonWrite(MailAttachmentsToJson(mail), text);
}

std::string MakeMailSortKey(const entity::MailMeta& meta) {
  const platform::CalendarTime time = platform::ToLocal(meta.ReceivedDate);
  char text[256];
  // Zeros fill the ids up to 64 digits, so that text order is number order: unpadded, "10" would
  // come before "9". Mails of the same second are ordered by LocalId, then by account. With a year
  // of four digits the key has 149 characters, well within the buffer.
  std::snprintf(text, sizeof text, "%d-%02d-%02d-%02d-%02d-%02d-%064lld-%064lld", time.year, time.month, time.day,
                time.hour, time.minute, time.second, static_cast<long long>(meta.LocalId),
                static_cast<long long>(meta.account_id));
  return text;
}

bool IsMailContentReady(const std::vector<entity::MailContentPtr>& contents) {
  // all_of holds for an empty range, so the first test keeps a mail without contents from counting
  // as ready. An empty body counts as present; only a null one is missing.
  return !contents.empty() && std::ranges::all_of(entity::GetShownForms(contents),
                                                  [](const auto& text) { return text->OrigBody != nullptr; });
}

std::vector<std::string> AssignAttachmentFileNames(const std::vector<entity::MailAttachmentPtr>& attachments) {
  const std::string unnamed = "未命名";
  std::vector<std::string> names;
  for (const auto& attachment : attachments) names.push_back(KeepVisibleLine(CutFolders(attachment->Name)));
  // Counted before the loop fills the gaps. One unnamed file gets the bare word; of two, the first
  // gets " 1" and the second " 2". Files with names use up no number.
  const bool several = std::ranges::count(names, "") > 1;
  int number = 0;
  for (size_t i = 0; i < names.size(); ++i) {
    if (!names[i].empty()) continue;
    names[i] = several ? unnamed + ' ' + std::to_string(++number) : unnamed;
    // Only made-up names get an extension from the MIME type; a given name stays without one if it
    // had none.
    const std::string extension = GetFileExtensionForMimeType(attachments[i]->ContentType);
    if (!extension.empty()) names[i] += '.' + extension;
  }
  return names;
}

std::string GetFileExtensionForMimeType(std::string_view mime_type) {
  // MIME types ignore letter case, so "Application/Octet-Stream" must match below, too.
  const std::string type = platform::ToLowerAscii(mime_type);
  if (type == "application/octet-stream") return "bin";
  const std::string extension = platform::GetExtension(type);
  // Callers add the dot themselves, so ".pdf" is returned as "pdf".
  return extension.starts_with('.') ? extension.substr(1) : extension;
}

std::string FormatDateTime(int64_t seconds) {
  return Format(platform::ToLocal(seconds * 1000));
}

std::string FormatUtcTime(int64_t seconds) {
  // Anything below 0 is raised to 0 first: -5 gives "1970-01-01 00:00:00".
  return Format(platform::ToUtc(std::max<int64_t>(seconds, 0) * 1000));
}

}  // namespace shared
