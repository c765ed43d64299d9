/*
 * Walks the header text from left to right, collects words, and turns them into addresses when a
 * separator ends the entry. Run repeats Step, which moves position_ on whatever it meets, so
 * broken input cannot stall it. Words before an angle address are its name; without angles, words
 * with an @ are the addresses and those before them the names. An entry without an address is
 * carried over one comma, as it may be the first half of a name. Run moves the result out, so a
 * parser serves once.
 */
#include "entity/address_parser.h"

#include "shared/utf8.h"

namespace entity {
namespace {

constexpr size_t kLongest = 1 << 20;  // 10,000 recipients with their names
constexpr std::string_view kBlanks = " \t\r\n";

bool IsBlank(char c) {
  return kBlanks.find(c) != kBlanks.npos;
}

// "root", as programs on the server itself address their mail.
bool IsLocalPart(std::string_view text) {
  constexpr size_t kLongest = 64;
  return !text.empty() && text.size() <= kLongest && std::ranges::all_of(text, [](char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '.' || c == '_' ||
           c == '+' || c == '-';
  });
}

// john@example.com(at work)
void RemoveComments(std::string* address) {
  std::string rest;
  size_t begin = 0;  // of the comment
  int depth = 0;
  for (size_t i = 0; i < address->size(); ++i) {
    const char c = (*address)[i];
    if (c == '(' && depth++ == 0) begin = i;
    if (depth == 0) rest += c;
    if (c == ')' && depth > 0) --depth;
  }
  if (depth > 0) rest += address->substr(begin);  // it is none
  *address = std::move(rest);
}

}  // namespace

// The text is kept as a view and has to outlive Run. is_utf8_ looks at all of it, because the cut
// could split a character.
AddressParser::AddressParser(std::string_view text, size_t most, bool takes_local_parts)
    : text_(text.substr(0, kLongest)),
      most_(most),
      takes_local_parts_(takes_local_parts),
      is_utf8_(shared::IsUtf8(text)),
      is_cut_(text.size() > kLongest) {}

std::vector<MailAddress> AddressParser::Run() {
  while (position_ < text_.size() && addresses_.size() < most_) Step();
  if (!is_cut_) EndEntry(';');  // else of an address perhaps half is left
  DropFalseLocalParts();
  return std::move(addresses_);
}

void AddressParser::Step() {
  const char c = text_[position_];
  // A quote or parenthesis that is never closed falls through to the blanks below and is skipped
  // like one.
  if (c == '"' && TakeQuoted()) return;
  if (c == '(' && TakeComment()) return;
  if (c == '<') return TakeAngle();
  if (c == ':') return TakeColon();
  // Taken as a whole, so that the comma in =?utf-8?Q?Smith,_John?= does not end the entry.
  if (const size_t size = GetEncodedWordSize()) return TakeLiteral(size);
  if (c == ',' || c == ';') {
    EndEntry(c);
    ++position_;
  } else if (IsBlank(c) || c == '"' || c == '(' || c == ')' || c == '>') {
    in_word_ = false;
    ++position_;
  } else {
    if (c == '@') GetWord().is_address = has_bare_address_ = true;
    TakeLiteral(1);
  }
}

AddressParser::Word& AddressParser::GetWord() {
  // Pieces that touch form one word: "john doe"@example.com has its quotes in written, but not in
  // text.
  if (!in_word_) words_.emplace_back();
  in_word_ = true;
  return words_.back();
}

void AddressParser::TakeLiteral(size_t count) {
  Word& word = GetWord();
  word.text += text_.substr(position_, count);
  word.written += text_.substr(position_, count);
  position_ += count;
}

bool AddressParser::TakeQuoted() {
  std::string content;
  size_t at = position_ + 1;
  for (; quotes_close_ && at < text_.size() && text_[at] != '"'; ++at) {
    const bool has_next = at + 1 < text_.size();
    if (text_[at] == '\r' || text_[at] == '\n') continue;
    if (text_[at] == '\\' && has_next) {
      ++at;
    } else if (!is_utf8_ && (text_[at] & 0x80) && has_next && text_[at + 1] == '\\') {
      content += text_[at++];  // in the Chinese charsets a backslash may be the second half of a character
    }
    content += text_[at];
  }
  quotes_close_ = quotes_close_ && at < text_.size();
  if (!quotes_close_) return false;

  Word& word = GetWord();
  word.is_quoted_address = content.find('@') != content.npos && std::ranges::none_of(content, IsBlank);
  word.text += content;
  word.written += text_.substr(position_, at + 1 - position_);
  position_ = at + 1;
  return true;
}

bool AddressParser::TakeComment() {
  std::string content;
  size_t at = position_ + 1;
  for (int depth = 1; comments_close_ && at < text_.size(); ++at) {
    if (text_[at] == '(') ++depth;
    if (text_[at] == ')' && --depth == 0) break;
    if (text_[at] == '\\' && at + 1 < text_.size()) ++at;
    content += IsBlank(text_[at]) ? ' ' : text_[at];
  }
  comments_close_ = comments_close_ && at < text_.size();
  if (!comments_close_) return false;

  comment_ = content;
  position_ = at + 1;
  return true;
}

void AddressParser::TakeAngle() {
  if (has_angle_) AddAngleAddress(name_words_);  // the separator is missing; what stood between is the next one's name
  in_word_ = false;
  name_words_ = words_.size();
  while (position_ < text_.size() && (text_[position_] == '<' || IsBlank(text_[position_]))) ++position_;
  size_t begin = position_, search = position_;
  if (text_.substr(begin, 1) == "@") {  // <@relay,@other:user@example.com>, from the time when senders chose the way
    const size_t colon = text_.find_first_of(":<>", begin);
    if (colon != text_.npos && text_[colon] == ':') begin = search = colon + 1;
  }
  // A quoted local part may hold commas and angles, so the search for the end begins at its
  // closing quote. Its blanks are kept, too, as the cleaning below is only for unquoted ones.
  if (text_.substr(begin, 1) == "\"") search = std::min(text_.find('"', begin + 1), text_.size());

  const size_t end = std::min(text_.find_first_of("<>,;", search), text_.size());
  angle_ = text_.substr(begin, end - begin);
  if (search == begin) {
    std::erase_if(angle_, IsBlank);
    RemoveComments(&angle_);
  }
  has_angle_ = true;
  position_ = end < text_.size() && text_[end] == '>' ? end + 1 : end;
}

void AddressParser::TakeColon() {
  if (has_angle_ || has_bare_address_) return TakeLiteral(1);  // user@[IPv6:::1]
  AddLocalPart(0, carried_);
  words_.clear();  // the name of a group, whose members follow
  comment_.clear();
  carried_ = 0;
  in_word_ = false;
  ++position_;
}

size_t AddressParser::GetEncodedWordSize() const {
  const std::string_view rest = text_.substr(position_, 1000);
  if (!rest.starts_with("=?")) return 0;
  const size_t charset_end = rest.find('?', 2);
  if (charset_end == rest.npos || rest.size() < charset_end + 3 || rest[charset_end + 2] != '?') return 0;
  // The search begins behind the encoding's question mark, because in =?utf-8?Q?=41?= that mark
  // and the next character already look like the end. An angle or a quote before the end means a
  // broken word, which must not swallow the address behind it.
  const size_t end = rest.find("?=", charset_end + 3);
  return end == rest.npos || rest.find_first_of("<>\"") < end ? 0 : end + 2;
}

void AddressParser::EndEntry(char separator) {
  const size_t before = addresses_.size();
  if (has_angle_) {
    AddAngleAddress(name_words_ > 0 ? name_words_ : words_.size());
    words_.clear();
  } else {
    AddBareAddresses();
  }
  const bool found = addresses_.size() > before;
  const bool carry = separator == ',' && !found && words_.size() > carried_;
  if (!found) AddLocalPart(0, carried_);
  if (carry) {
    words_.erase(words_.begin(), words_.begin() + carried_);
    words_.back().text += ',';
  } else {
    if (!found) AddLocalPart(carried_, words_.size());
    words_.clear();
  }
  carried_ = words_.size();
  in_word_ = has_bare_address_ = false;
  comment_.clear();
}

void AddressParser::AddAngleAddress(size_t name_words) {
  const std::string name = JoinWords(0, name_words);
  Add(name.empty() ? comment_ : name, angle_);
  words_.erase(words_.begin(), words_.begin() + name_words);
  carried_ = 0;
  comment_.clear();
  has_angle_ = false;
}

void AddressParser::AddBareAddresses() {
  const auto kind = has_bare_address_ ? &Word::is_address : &Word::is_quoted_address;
  size_t name_begin = carried_;
  for (size_t i = carried_; i < words_.size(); ++i) {
    const Word& word = words_[i];
    if (!(word.*kind)) continue;
    // True for the first address only. What was carried over the comma is not the name of a bare
    // address, and becomes an entry of its own.
    if (name_begin == carried_) AddLocalPart(0, std::exchange(carried_, 0));
    // written keeps the quotes that "john doe"@example.com needs; an address wholly in quotes goes
    // without them.
    std::string mail = word.is_address ? word.written : word.text;
    if (mail.size() > 2 && mail.front() == '\'' && mail.back() == '\'') mail = mail.substr(1, mail.size() - 2);
    Add(name_begin == i ? comment_ : JoinWords(name_begin, i), std::move(mail));
    name_begin = i + 1;
  }
}

// An entry that is no address with a domain.
void AddressParser::AddLocalPart(size_t begin, size_t end) {
  if (begin == end || !takes_local_parts_) return;
  const std::string mail = words_[begin].written;
  if (end - begin > 1 || !IsLocalPart(mail)) {
    has_lone_name_ = true;
    return;
  }
  local_parts_.push_back(addresses_.size());
  Add("", mail);
}

// Among names that have no address the single words are names, too.
void AddressParser::DropFalseLocalParts() {
  if (!has_lone_name_) return;
  // From the back, so that erasing does not shift the places still to come. In John Smith, root
  // the lone name takes root out again. A place may lie past the end, because it is noted even
  // when most_ keeps Add from adding.
  while (!local_parts_.empty()) {
    if (local_parts_.back() < addresses_.size()) addresses_.erase(addresses_.begin() + local_parts_.back());
    local_parts_.pop_back();
  }
}

std::string AddressParser::JoinWords(size_t begin, size_t end) const {
  std::string text;
  for (size_t i = begin; i < end; ++i) text += (text.empty() ? "" : " ") + words_[i].text;
  return text;
}

void AddressParser::Add(std::string name, std::string mail) {
  if (!mail.empty() && addresses_.size() < most_) addresses_.emplace_back(std::move(name), std::move(mail));
}

}  // namespace entity
