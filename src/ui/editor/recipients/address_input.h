#pragma once

#include <string>
#include <string_view>
#include <vector>

// What people type and paste as recipients.
namespace ui {

bool IsAddressSeparator(char32_t character);  // blanks and line ends, commas and semicolons of both scripts

// Of typed text, in its order. An apostrophe parts addresses, too, but never one that holds it.
std::vector<std::string> SplitTypedAddresses(std::string_view text);

struct PastedAddress {
  std::string name, address;  // the address of a broken one is the whole piece
  friend bool operator==(const PastedAddress&, const PastedAddress&) = default;
};
// Of a list as other programs copy it: "Anna Berg" <anna@example.org>; … A name may hold blanks, and a quoted one
// commas. Each address comes once. Words before a bare address are another recipient, unless they are its name: "bob
// eve@example.org", "Bob Li bob@example.org". `was_one`: somebody edits a single recipient, where they are never
// parted.
std::vector<PastedAddress> ParseAddressList(std::string_view text, bool was_one = false);

// "Bob Li", "B. Li" and "李波" of "bo.li": its letters are words of the name, or their initials beside a whole word.
bool IsNameOfUser(std::string_view name, std::string_view user);

std::string FormatContact(std::string_view name, std::string_view address);  // as the list above is read

}  // namespace ui
