#include "entity/address_parser.h"

#include "shared/utf8.h"

namespace entity {
namespace {

constexpr std::string_view kBlanks = " \t\r\n";

bool IsBlank(char c) {
  return kBlanks.find(c) != kBlanks.npos;
}

}  // namespace

AddressParser::AddressParser(std::string_view text, size_t most)
    : text_(text), most_(most), is_utf8_(shared::IsUtf8(text)) {}

std::vector<MailAddress> AddressParser::Run() {
  while (position_ < text_.size() && addresses_.size() < most_) Step();
  EndEntry(';');
  return std::move(addresses_);
}

void AddressParser::Step() {
  const char c = text_[position_];
  if (c == '"' && TakeQuoted()) return;
  if (c == '(' && TakeComment()) return;
  if (c == '<') return TakeAngle();
  if (c == ':') return TakeColon();
  if (const size_t size = GetEncodedWordSize()) return TakeLiteral(size);
  if (c == ',' || c == ';') {
    EndEntry(c);
    ++position_;
  } else if (IsBlank(c) || c == '"' || c == '(' || c == ')' || c == '>') {
    in_word_ = false;
    ++position_;
  } else {
    if (c == '@') GetWord().is_address = true;
    TakeLiteral(1);
  }
}

AddressParser::Word& AddressParser::GetWord() {
  if (!in_word_) words_.push_back({.begin = position_});
  in_word_ = true;
  return words_.back();
}

void AddressParser::TakeLiteral(size_t count) {
  Word& word = GetWord();
  word.text += text_.substr(position_, count);
  position_ += count;
  word.end = position_;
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
  position_ = word.end = at + 1;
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
  if (text_.substr(begin, 1) == "\"") search = std::min(text_.find('"', begin + 1), text_.size());

  const size_t end = std::min(text_.find_first_of("<>,;", search), text_.size());
  angle_ = text_.substr(begin, end - begin);
  if (search == begin) std::erase_if(angle_, IsBlank);
  has_angle_ = true;
  position_ = end < text_.size() && text_[end] == '>' ? end + 1 : end;
}

void AddressParser::TakeColon() {
  const bool has_address = has_angle_ || std::ranges::any_of(words_, &Word::is_address);
  if (has_address) return TakeLiteral(1);  // user@[IPv6:::1]
  words_.clear();                          // the name of a group, whose members follow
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
  const bool carry = separator == ',' && addresses_.size() == before && words_.size() > carried_;
  if (carry) {
    words_.erase(words_.begin(), words_.begin() + carried_);
    words_.back().text += ',';
  } else {
    words_.clear();
  }
  carried_ = words_.size();
  in_word_ = false;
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
  const auto kind = std::ranges::any_of(words_, &Word::is_address) ? &Word::is_address : &Word::is_quoted_address;
  size_t name_begin = carried_;
  for (size_t i = carried_; i < words_.size(); ++i) {
    const Word& word = words_[i];
    if (!(word.*kind)) continue;
    std::string mail = word.is_address ? std::string(text_.substr(word.begin, word.end - word.begin)) : word.text;
    if (mail.size() > 2 && mail.front() == '\'' && mail.back() == '\'') mail = mail.substr(1, mail.size() - 2);
    Add(name_begin == i ? comment_ : JoinWords(name_begin, i), std::move(mail));
    name_begin = i + 1;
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
