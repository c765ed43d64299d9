#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "entity/mail_address.h"
#include "shared/json.h"

namespace entity {

// In place of a text that an account has on its server: a card that the service of the maker draws.
inline constexpr char kClientSignature[] = "#QX_DefaultSignature#";

// JSON: "kind", "id", "version", "created", "saved", "content".
struct SignatureData : shared::JsonSeriable {
  virtual ~SignatureData() = default;
  virtual int kind() const { return 0; }  // 1 HTML, 2 card
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;
  static constexpr char kFromWebmail[] = "webmail_";  // begins its id

  std::string id, version = "1.0", content;
  int64_t created = 0;  // seconds
  bool saved = false;
};

struct SignatureHtml : SignatureData {
  int kind() const override { return 1; }
};

// JSON: besides, its member names.
struct SignatureAvatar : SignatureData {
  int kind() const override { return 2; }
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  std::string tid, uid, name, mobile, email, company, title, avatar, address, postcode, faxnumber;
  std::vector<std::string> notes;
};

std::shared_ptr<SignatureData> MakeHtmlSignature(std::string html);    // new GUID, created now, saved
std::shared_ptr<SignatureData> ParseSignature(std::string_view json);  // the class that "kind" names; null: unreadable

// JSON: "name", "timestamp", "tos", "ccs", "bccs", "subject", "showOneRcpt".
struct MailTemplate : shared::JsonSeriable {
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  std::string uid, name;
  int64_t timestamp = 0;  // seconds
  std::vector<MailAddress> tos, ccs, bccs;
  std::string subject;
  bool showOneRcpt = false;
  std::string content;  // HTML
};

// A row of MailTemplateCustom or MailTemplateCommon, with the JSON in Meta and the HTML in Content, or of Signature,
// with the whole JSON in Content.
struct CloudRow {
  std::string UID, Etag;
  int32_t Status = 0;         // 1 to 3 settled, 4 changed here, 5 deleted here
  std::string Meta, Content;  // Signature has no Meta
};

}  // namespace entity

namespace cloud {
using Signature = entity::SignatureData;
using MailTemplate = entity::MailTemplate;
}  // namespace cloud
