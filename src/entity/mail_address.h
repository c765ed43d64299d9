#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "entity/lazy_list.h"
#include "shared/json.h"

namespace entity {

// As stored.
enum AccountKind : uint8_t { kNoAccountKind = 0, kWebmail = 1, kImap = 2, kPop = 3, kActiveSync = 4 };

struct AccountKey {
  int64_t id = 0;
  AccountKind kind = kNoAccountKind;
};
std::string LogAccountKey(AccountKey account);  // "IMAP 7"

// Names one stored mail in the whole program.
struct MailKey {
  int64_t account_id = 0;
  int64_t mail_id = 0;
  friend auto operator<=>(const MailKey&, const MailKey&) = default;
};

// JSON: "mail", "name".
struct MailAddress : shared::JsonSeriable {
  MailAddress() = default;
  MailAddress(std::string name, std::string mail) : name(std::move(name)), mail(std::move(mail)) {}

  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  std::string Format() const;  // for a header: "Li, Wei" <li@example.com>
  bool empty() const { return name.empty() && mail.empty(); }

  std::string name, mail;
};

// The first address; none: name = the whole text.
MailAddress ParseMailAddress(std::string_view text);
// A header's text in any bytes. Between addresses stands "," or ";"; groups give their members.
std::vector<MailAddress> ParseMailAddressList(std::string_view text);

// An address column holds the JSON of one address, an address-list column a JSON array of texts, each the JSON of one
// address, an id-list column a JSON array of texts.
using AddressList = LazyList<MailAddress>;
using TextList = LazyList<std::string>;

}  // namespace entity

namespace cache {
using MailId = entity::MailKey;
}
