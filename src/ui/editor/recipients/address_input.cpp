/*
 * Cuts typed and pasted text into recipients and writes them back as text. Typed text ends at each
 * separator, blanks included. A pasted list is first cut at the other separators outside quotes,
 * and each piece then becomes either one name with its address or a row of words that is parted at
 * its addresses. Whether words before a bare address are its name is decided by IsNameOfUser. All
 * offsets here count bytes of UTF-8.
 */
#include "ui/editor/recipients/address_input.h"

#include <algorithm>
#include <set>

#include "platform/base/ascii.h"
#include "shared/address_text.h"
#include "shared/pinyin.h"
#include "shared/utf8.h"
#include "ui/framework/string_util.h"

namespace ui {
namespace {

bool IsBlank(char32_t character) {
  return character == U' ' || character == U'\t' || character == 0xA0 || character == 0x3000;
}

bool IsValid(std::string_view address) {
  return !shared::GetMailUser(address).empty();
}

// Without empty pieces and without blanks around them.
template <class IsSeparator>
std::vector<std::string> Split(std::string_view text, IsSeparator is_separator) {
  std::vector<std::string> pieces;
  const auto add = [&](size_t from, size_t to) {
    const std::string_view piece = Trim(text.substr(from, to - from));
    if (!piece.empty()) pieces.emplace_back(piece);
  };
  size_t begin = 0;
  // NextCharacter moves position past the character, so its start is kept in `at`: the piece ends
  // there and the next one begins at position.
  for (size_t position = 0; position < text.size();) {
    const size_t at = position;
    if (!is_separator(shared::NextCharacter(text, &position), at)) continue;
    add(begin, at);
    begin = position;
  }
  add(begin, text.size());
  return pieces;
}

// Several that are better than the one they came from: all of them are addresses.
bool AreAddresses(const std::vector<std::string>& pieces) {
  // The check for emptiness is needed, as all_of is true of an empty list.
  return !pieces.empty() && std::ranges::all_of(pieces, IsValid);
}

std::string GetAddressIn(const std::string& piece) {
  const size_t open = piece.find('<'), close = piece.find('>');
  if (open == std::string::npos || close == std::string::npos || close < open) return piece;
  return std::string(Trim(std::string_view(piece).substr(open + 1, close - open - 1)));
}

// Some programs write backslashes as they are: one that comes before the last quote of a name does not hold it open.
// npos: nobody closes it on its line.
size_t FindClosingQuote(std::string_view text, size_t open) {
  for (size_t at = open + 1; at < text.size() && text[at] != '\n'; ++at) {
    const bool escaped = text[at] == '\\' && at + 1 < text.size() && text[at + 1] != '\n';
    if (escaped) ++at;
    if (text[at] != '"') continue;
    const size_t next = escaped ? text.find_first_not_of(" \t", at + 1) : at;
    if (!escaped || (next != std::string_view::npos && text[next] == '<')) return at;
  }
  return std::string_view::npos;
}

// With its quotes.
std::string ReadQuotedName(std::string_view text) {
  // The closing quote goes first. A backslash before it is then the last character, escapes
  // nothing and stays in the name.
  if (text.size() > 1 && text.ends_with('"')) text.remove_suffix(1);
  std::string name;
  for (size_t at = 0; at < text.size(); ++at) {
    if (text[at] == '\\' && at + 1 < text.size()) {
      name += text[++at];
    } else if (text[at] != '"') {
      name += text[at];
    }
  }
  return name;
}

// The last '<' counts, since a name may hold one itself. A piece that has none, or does not end
// with '>', becomes an address without a name.
PastedAddress ReadNameAndAddress(const std::string& piece) {
  const size_t open = piece.rfind('<');
  if (open == std::string::npos || !piece.ends_with('>')) return {{}, piece};
  std::string name(Trim(std::string_view(piece).substr(0, open)));
  if (name.starts_with('"')) name = ReadQuotedName(name);
  const std::string_view address = std::string_view(piece).substr(open + 1, piece.size() - open - 2);
  return {std::string(Trim(name)), std::string(Trim(address))};
}

std::vector<PastedAddress> PartAtAddresses(const std::vector<std::string>& words) {
  std::vector<PastedAddress> people;
  std::string name;
  const auto end_name = [&] {
    if (!name.empty()) people.push_back({{}, std::exchange(name, {})});
  };
  for (const std::string& word : words) {
    const std::string user = shared::GetMailUser(word);
    if (user.empty()) {
      name += (name.empty() ? "" : " ") + word;
      continue;
    }
    if (!IsNameOfUser(name, user)) end_name();
    people.push_back({std::exchange(name, {}), word});
  }
  end_name();
  return people;
}

}  // namespace

// Strikes the words of the name out of the user's letters; what remains must be initials. "Bob Li"
// and "bobl": "bob" is struck out, "li" is not found, and the "l" left over is an initial, so they
// match. An empty name matches nobody.
bool IsNameOfUser(std::string_view name, std::string_view user) {
  const std::string spelling = shared::SpellName(name).full;
  auto words = Split(platform::ToLowerAscii(spelling.empty() ? name : spelling),
                     [](char32_t c, size_t) { return IsBlank(c) || c == U'.' || c == U'-'; });
  // Longest first, or a short word would break a longer one: in "annaan", striking out "an" before
  // "anna" would leave "naan", where "anna" is no longer found.
  std::ranges::sort(words, std::ranges::greater(), &std::string::size);
  std::string letters = platform::ToLowerAscii(user);
  std::erase_if(letters, [](char c) { return c < 'a' || c > 'z'; });
  bool has_word = false;
  for (const std::string& word : words) {
    const size_t at = letters.find(word);
    if (at == std::string::npos) continue;
    letters.erase(at, word.size());
    // A single letter found is too little to tell a name by; at least one longer word must occur.
    has_word |= word.size() > 1;
  }
  const auto is_initial = [&](char letter) {
    return std::ranges::any_of(words, [letter](const std::string& word) { return word[0] == letter; });
  };
  return has_word && std::ranges::all_of(letters, is_initial);
}

bool IsAddressSeparator(char32_t character) {
  constexpr std::u32string_view kMarks = U",;\n\r\uFF0C\uFF1B\u3001";
  return IsBlank(character) || kMarks.find(character) != std::u32string_view::npos;
}

std::vector<std::string> SplitTypedAddresses(std::string_view text) {
  std::vector<std::string> addresses;
  for (const std::string& piece : Split(text, [](char32_t c, size_t) { return IsAddressSeparator(c); })) {
    const std::string address = GetAddressIn(piece);
    const auto parts = Split(address, [](char32_t c, size_t) { return c == U'\''; });
    // An apostrophe parts the text only if the whole is no address and each part is one, so
    // "Bob's" stays together.
    if (!IsValid(address) && AreAddresses(parts)) {
      addresses.insert(addresses.end(), parts.begin(), parts.end());
    } else {
      // What is no address is kept as it was typed, brackets included.
      addresses.push_back(IsValid(address) ? address : piece);
    }
  }
  return addresses;
}

std::vector<PastedAddress> ParseAddressList(std::string_view text, bool was_one) {
  // A quote that nobody closes on its line is a letter like others.
  size_t quoted_until = 0;
  const auto is_separator = [&](char32_t character, size_t at) {
    if (at < quoted_until) return false;
    if (character == U'"') {
      const size_t close = FindClosingQuote(text, at);
      if (close != std::string_view::npos) quoted_until = close + 1;
    }
    return IsAddressSeparator(character) && !IsBlank(character);
  };
  std::vector<PastedAddress> addresses;
  std::set<std::string> seen;
  const auto add = [&](PastedAddress address) {
    // Compared letter by letter. The first one wins, together with its name or lack of one.
    if (!address.address.empty() && seen.insert(address.address).second) addresses.push_back(std::move(address));
  };
  for (const std::string& piece : Split(text, is_separator)) {
    const auto words = Split(piece, [](char32_t c, size_t) { return IsBlank(c); });
    const bool is_plain = piece.find_first_of("<\"") == std::string::npos;
    // Words that are all addresses come apart in any case. A mixed row does so only without
    // brackets and quotes, and not while a single recipient is edited.
    if (AreAddresses(words) || (is_plain && !was_one && std::ranges::any_of(words, IsValid))) {
      for (PastedAddress& person : PartAtAddresses(words)) add(std::move(person));
    } else {
      add(ReadNameAndAddress(piece));
    }
  }
  return addresses;
}

std::string FormatContact(std::string_view name, std::string_view address) {
  std::string text = "\"";
  for (const char c : name) {
    // The backslash is doubled and quotes are left out, so that ReadQuotedName gives the name back
    // without its quotes.
    if (c == '\\') text += c;
    if (c != '"') text += c;
  }
  return text + "\"<" + std::string(address) + ">";
}

}  // namespace ui
