/*
 * Turns a mailto link into a draft mail and, separately, lists the local files that it names.
 * ParseMailTo reads the part before the question mark and then the fields, and passes recipients
 * through one shared counter. GetFields splits the query before anything is decoded, so an escaped
 * '&' or '=' stays inside its value. GetLinkedFiles reads the same fields but only reports paths;
 * ParseMailTo leaves those fields out of the draft.
 */
#include "engine/pages/mailto.h"

#include <algorithm>

#include "entity/part_kinds.h"
#include "platform/base/ascii.h"
#include "shared/text.h"
#include "shared/url_text.h"
#include "shared/utf8.h"
#include "shared/visible_text.h"

namespace qx {
namespace {

constexpr std::string_view kScheme = "mailto:";
constexpr size_t kLongest = 64 << 10, kMostRecipients = 100;

std::string Decode(std::string_view text) {
  return shared::ToValidUtf8(shared::PercentDecode(text));
}

// Of all three fields together: one link reaches no more people.
class Recipients {
 public:
  void Add(std::string_view list, std::vector<entity::MailAddress>* addresses) {
    for (const std::string_view piece : shared::SplitAndTrim(list, ',')) {
      if (count_ == kMostRecipients) return;
      entity::MailAddress address = entity::ParseMailAddress(shared::KeepVisible(Decode(piece)));
      if (address.empty()) continue;
      // A piece read as a name alone becomes the address, since the name is erased next and
      // nothing would be left of it.
      if (address.mail.empty()) std::swap(address.mail, address.name);
      address.name.clear();  // links have none, but for those that hide to whom the mail would go
      addresses->push_back(std::move(address));
      ++count_;
    }
  }

 private:
  size_t count_ = 0;
};

// What stands behind the question mark: names in small letters, values as they are.
std::vector<std::pair<std::string, std::string_view>> GetFields(std::string_view url) {
  // The values are views into url and hold only as long as the caller's text.
  url = url.substr(0, url.find('#'));
  std::vector<std::pair<std::string, std::string_view>> fields;
  const size_t mark = std::min(url.find('?'), url.size());
  for (const std::string_view field : shared::SplitAndTrim(url.substr(std::min(mark + 1, url.size())), '&')) {
    const size_t sign = std::min(field.find('='), field.size());
    fields.emplace_back(platform::ToLowerAscii(shared::PercentDecode(field.substr(0, sign))),
                        field.substr(std::min(sign + 1, field.size())));
  }
  return fields;
}

entity::MailContentPtr MakeBody(const std::string& text, uint8_t account_kind) {
  entity::MailContentPtr body = entity::CreateMailContentForAccountType(static_cast<entity::AccountKind>(account_kind));
  if (!body) body = std::make_shared<entity::IMFMailContent>();
  body->ContentType = entity::kPlainBody;
  body->OrigBody = std::make_shared<std::string>(text);
  if (auto* mime = dynamic_cast<entity::IMFMailContent*>(body.get())) mime->Charset = "utf-8";
  return body;
}

}  // namespace

std::shared_ptr<entity::Mail> ParseMailTo(std::string_view url, uint8_t account_kind) {
  url = shared::TrimAscii(url);
  if (url.size() > kLongest || !platform::EqualsIgnoringCase(url.substr(0, kScheme.size()), kScheme)) return nullptr;
  url.remove_prefix(kScheme.size());
  std::vector<entity::MailAddress> to, cc, bcc;
  std::optional<std::string> subject, body;
  Recipients recipients;
  recipients.Add(url.substr(0, url.find_first_of("?#")), &to);
  for (const auto& [name, value] : GetFields(url)) {
    if (name == "to") recipients.Add(value, &to);
    if (name == "cc") recipients.Add(value, &cc);
    if (name == "bcc") recipients.Add(value, &bcc);
    // The first subject wins; repeated bodies below are joined, so "body=a&body=b" gives two
    // lines.
    if (name == "subject" && !subject) subject = shared::KeepVisible(Decode(value));
    if (name == "body") body = body ? *body + "\n" + Decode(value) : Decode(value);
  }
  auto mail = std::make_shared<entity::Mail>();
  mail->meta = std::make_shared<entity::MailMeta>();
  mail->meta->account_kind = static_cast<entity::AccountKind>(account_kind);
  mail->meta->Tos = std::move(to);
  mail->meta->Ccs = std::move(cc);
  mail->meta->Bccs = std::move(bcc);
  mail->meta->Subject = subject.value_or("");
  // Without a body field the mail has no content at all; "body=" gives an empty one.
  if (body) mail->contents.push_back(MakeBody(*body, account_kind));
  return mail;
}

std::vector<std::string> GetLinkedFiles(std::string_view url) {
  std::vector<std::string> files;
  // A link that is too long is cut here, not refused as in ParseMailTo.
  for (const auto& [name, value] : GetFields(url.substr(0, kLongest))) {
    if (name != "attach" && name != "attachment") continue;
    const std::string file = GetPathOfAddress(shared::PercentDecode(value));
    if (file.starts_with('/') && !std::ranges::count(files, file)) files.push_back(file);
  }
  return files;
}

std::string GetPathOfAddress(const std::string& address) {
  for (const std::string_view start : {"file:///", "file://localhost/"}) {
    if (!platform::EqualsIgnoringCase(std::string_view(address).substr(0, start.size()), start)) continue;
    return shared::PercentDecode(std::string_view(address).substr(start.size() - 1));
  }
  return address;
}

}  // namespace qx
