/*
 * Moves addresses between JSON, header text and MailAddress. Format writes one for a header, and
 * the two parse functions leave the reading to AddressParser.
 */
#include "entity/mail_address.h"

#include "entity/address_parser.h"
#include "shared/quoted_text.h"

namespace entity {

std::string LogAccountKey(AccountKey account) {
  static constexpr const char* kKinds[] = {"Unknown ", "RORAV ", "IMAP ", "POP3 ", "Exchange "};
  // A kind beyond the table becomes "Unknown ": kind 9 with id 7 gives "Unknown 7".
  return kKinds[account.kind < std::size(kKinds) ? account.kind : 0] + std::to_string(account.id);
}

shared::Json MailAddress::ToJson() const {
  shared::Json result = shared::Json::MakeObject();
  result.Set("mail", mail);
  result.Set("name", name);
  return result;
}

bool MailAddress::FromJson(const shared::Json& value) {
  value.Get("mail", &mail);
  value.Get("name", &name);
  // True tells only that the value was an object, not that it had both fields.
  return value.IsObject();
}

std::string MailAddress::Format() const {
  const auto is_control = [](char c) { return static_cast<unsigned char>(c) < ' ' || c == 0x7F; };
  std::string display = name, address = mail;
  // A line break in a name or address would end the header line, so control characters become
  // blanks.
  std::ranges::replace_if(display, is_control, ' ');
  std::ranges::replace_if(address, is_control, ' ');
  if (display.empty()) return address;

  // These characters have a meaning in headers, and blanks at the ends would get lost: Li, Wei
  // must be quoted, or the comma would split it into two addresses.
  if (display.find_first_of("()<>[]:;@\\,.\"") != display.npos || display.front() == ' ' || display.back() == ' ') {
    display = shared::Quote(display);
  }
  return address.empty() ? display : display + " <" + address + ">";
}

MailAddress ParseMailAddress(std::string_view text) {
  std::vector<MailAddress> addresses = AddressParser(text, 1, false).Run();
  return addresses.empty() ? MailAddress(std::string(text), "") : std::move(addresses.front());
}

std::vector<MailAddress> ParseMailAddressList(std::string_view text) {
  return AddressParser(text, 10000, true).Run();
}

}  // namespace entity
