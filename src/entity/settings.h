#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "entity/mail_address.h"
#include "shared/json.h"

namespace entity {

// JSON: "ssl", "host", "path", "ctag"; empty texts are left out.
struct ContactConfig : shared::JsonSeriable {
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  bool ssl = false;
  std::string host, path, ctag;
};

// JSON: "https", "host", "path"; empty texts are left out.
struct CalendarConfig : shared::JsonSeriable {
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  bool https = false;
  std::string host, path;
};

// The session of the enterprise mail. JSON: "sealedCookies", the cookies under the machine key. An earlier version
// wrote them as an array of texts, "cookies".
struct VelmarkConfig : shared::JsonSeriable {
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  std::vector<std::string> cookies;
};

// JSON: "id", "content", "name", "default", "html".
struct WebSignature : shared::JsonSeriable {
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  int32_t id = 0;
  std::string content, name;
  bool is_default = false, html = false;
};

// A sender address of a webmail account.
struct SenderEntry {
  std::string ToJsonText() const;
  bool FromJsonText(std::string_view text);  // false, and unchanged, without an object "address"

  int32_t id = 0;
  int32_t type = 0;       // 1 primary, 2 delegated, 3 pop, 4 mobile, 0 other
  bool modified = false;  // the user changed the name; still to be uploaded
  MailAddress address;
};

// JSON: the member names. "senders" is one text: a JSON list of texts, each the JSON of one entry.
struct WebMailSettings : shared::JsonSeriable {
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  bool useSignature = true, useContactName = false, useRemoteSignature = false;
  bool firstTimeSync = true;
  std::vector<WebSignature> signature;
  std::vector<SenderEntry> senders;
  std::string defaultAddress, mobileAddress, enterpriseSettings, localSignature;
  int32_t status2 = 0;
  bool supportsVelmarkHugeAttachment = false;
};

std::shared_ptr<ContactConfig> MakeBrellinContactConfig();    // the maker's host, as the service settings have it
std::shared_ptr<CalendarConfig> MakeBrellinCalendarConfig();  // likewise, by https
std::shared_ptr<CalendarConfig> MakeGoogleCalendarConfig();

}  // namespace entity

namespace rorav {
using SenderEntry = entity::SenderEntry;
// text: a JSON list whose elements are JSON texts. Not a list: false, entries untouched.
bool ParseSenderEntries(std::string_view text, std::vector<SenderEntry>* entries);
}  // namespace rorav
