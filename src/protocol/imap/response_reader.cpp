/*
 * Turns the bytes of an IMAP server into one response at a time, as a tree of values. ReadValues
 * walks the bytes with a stack of open lists and hands other values to the readers of atoms,
 * quoted strings and literals; status and SEARCH lines take ways of their own. Texts of a body go
 * to body_sink and found numbers to search_result, so both must be set before Next is called. A
 * false from a reader ends the response, and once malformed_ is set, Next reads nothing more.
 */
#include "protocol/imap/response_reader.h"

#include <algorithm>
#include <charconv>

#include "platform/base/ascii.h"

namespace mail {
namespace {

// Lists inside lists are destroyed by recursion, and written to the log by it too, so their depth
// needs a limit as well as their memory.
constexpr size_t kMostMemory = 64 << 20, kMostLevels = 1000;

bool IsDigit(int c) {
  return c >= '0' && c <= '9';
}

// Only these names hold brackets with anything in them; in others, as of flags, "[" is a letter like any.
bool TakesSection(std::string_view name) {
  return platform::EqualsIgnoringCase(name, "BODY") || platform::EqualsIgnoringCase(name, "BINARY");
}

// Asked before the new value is added, so that back() is the name in front of it. BODY[TEXT]
// counts, a bare BODY does not: a structure follows that, not a text.
bool IsBodyName(const std::vector<IMAPValue>& list) {
  if (list.empty() || list.back().kind != IMAPValue::Atom) return false;
  const std::string_view name = list.back().text;
  return TakesSection(name.substr(0, name.find('['))) && name.find('[') != name.npos;
}

// What follows it is meant for people, but for a code in brackets.
bool IsStatus(const std::vector<IMAPValue>& response) {
  if (response.size() == 1) return response[0].text == "+";
  if (response.size() != 2) return false;
  return std::ranges::any_of(std::initializer_list<const char*>{"OK", "NO", "BAD", "BYE", "PREAUTH"},
                             [&](const char* name) { return response[1].Is(name); });
}

}  // namespace

bool IMAPValue::Is(std::string_view atom) const {
  return kind == Atom && platform::EqualsIgnoringCase(text, atom);
}

uint64_t IMAPValue::Number() const {
  uint64_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  // The digits must reach to the very end: "12a" gives 0, and so does a number too large for 64
  // bits.
  return error == std::errc() && end == text.data() + text.size() ? number : 0;
}

shared::IndexSet ParseIndexSet(std::string_view text) {
  std::vector<shared::Range> ranges;
  const char* at = text.data();
  const char* const end = at + text.size();
  const auto read = [&](uint64_t* number) {
    if (at < end && *at == '*') {
      *number = shared::Range::kOpen;
      ++at;
      return true;
    }
    const auto [next, error] = std::from_chars(at, end, *number);
    at = next;
    return error == std::errc();
  };
  for (uint64_t first = 0, last = 0; read(&first);) {
    last = first;
    // The comma operator steps over ":" before the second number is read. If there is none, the
    // range is dropped whole.
    if (at < end && *at == ':' && !read(&(++at, last))) break;
    if (first > last) std::swap(first, last);
    // A lone "*" names no certain number and is left out. A range holds its start and the distance
    // to its last number: "7:4" is turned round and becomes {4, 3}.
    if (first != shared::Range::kOpen) {
      ranges.push_back({first, last == shared::Range::kOpen ? shared::Range::kOpen : last - first});
    }
    if (at == end || *at++ != ',') break;
  }
  // In order, so that a set of any length is made in one go.
  std::ranges::sort(ranges, {}, &shared::Range::location);
  shared::IndexSet set;
  for (const shared::Range& range : ranges) set.AddRange(range);
  return set;
}

bool ResponseReader::Next(std::vector<IMAPValue>* response) {
  response->clear();
  memory_ = body_size_ = 0;
  return !malformed_ && ReadValues(response);
}

bool ResponseReader::ReadValues(std::vector<IMAPValue>* response) {
  std::vector<std::vector<IMAPValue>*> open{response};  // the lists that are not closed, the outermost first
  for (;;) {
    // Checked before anything behind the status word is read, since that text may hold quotes and
    // brackets that match nothing.
    if (open.size() == 1 && IsStatus(*response)) {
      response->push_back({.kind = IMAPValue::String});
      return ReadRestOfLine(&response->back().text);
    }
    if (search_result && response->size() == 2 && (*response)[1].Is("SEARCH")) return ReadSearchResult();
    switch (const int next = bytes_.LookAtByte()) {
      case -1:
        return false;
      case ' ':
      case '\t':
      case '\r':
        bytes_.Skip(1);
        break;
      case '\n':
        bytes_.Skip(1);
        if (open.size() > 1) return Malformed();
        if (response->empty()) break;  // a line too many
        // In "* ESEARCH (TAG "a1") UID ALL 1:5,9" the set is the value behind ALL, here at index
        // 5. Without ALL nothing is added.
        if (search_result && response->size() > 2 && (*response)[1].Is("ESEARCH")) {
          for (size_t i = 3; i < response->size(); ++i) {
            if (!(*response)[i - 1].Is("ALL")) continue;
            const std::string& set = (*response)[i].text;
            if (set.find_first_not_of("0123456789:,") != set.npos) return Malformed();
            search_result->AddIndexSet(ParseIndexSet(set));
          }
        }
        return true;
      case '(':
        bytes_.Skip(1);
        if (open.size() > kMostLevels || !Charge(sizeof(IMAPValue))) return Malformed();
        open.back()->push_back({.kind = IMAPValue::List});
        // These pointers stay good because only the innermost list grows: an outer one gets its
        // next value, and may move its values, only after the inner one is closed.
        open.push_back(&open.back()->back().list);
        break;
      case ')':
        bytes_.Skip(1);
        if (open.size() == 1) return Malformed();
        open.pop_back();
        break;
      default:
        if (next < ' ') return Malformed();
        if (!ReadValue(open.back())) return false;
    }
  }
}

bool ResponseReader::ReadValue(std::vector<IMAPValue>* list) {
  if (!Charge(sizeof(IMAPValue))) return false;
  const bool is_body = body_sink && IsBodyName(*list);
  IMAPValue& value = list->emplace_back();
  value.kind = IMAPValue::String;
  int next = bytes_.LookAtByte();
  if (next == '~') {  // before a literal that holds zero bytes
    bytes_.Skip(1);
    next = bytes_.LookAtByte();
  }
  if (next == '{') return ReadLiteral(&value.text, is_body);
  if (next == '"') {
    if (!ReadQuoted(&value.text)) return false;
  } else {
    if (!ReadAtom(&value.text)) return false;
    const bool nil = platform::EqualsIgnoringCase(value.text, "NIL");
    value.kind = nil ? IMAPValue::Nil : IMAPValue::Atom;
    if (nil) value.text.clear();
  }
  if (!is_body || value.kind == IMAPValue::Atom) return true;
  // A quoted body goes to the sink in one piece, and NIL as an empty one. The value stays in the
  // list without its text.
  const std::string body = std::exchange(value.text, {});
  body_size_ = body.size();
  return body_sink(body, body.size());
}

bool ResponseReader::ReadAtom(std::string* text) {
  for (bool in_section = false;;) {
    const std::string_view here = bytes_.Look();
    if (here.empty()) return false;
    // Outside a section the search stops at "[" so that TakesSection can judge the name before it.
    // Inside one, blanks and round brackets belong to the atom, up to "]".
    const size_t size =
        std::min(in_section ? here.find_first_of("]\r\n") : here.find_first_of(" ()[\r\n"), here.size());
    if (!Charge(size)) return false;
    text->append(here.substr(0, size));
    bytes_.Skip(size);
    if (size == here.size()) continue;
    if (here[size] == '[') {
      in_section = TakesSection(*text);
    } else if (here[size] == ']') {
      in_section = false;
    } else {
      return true;
    }
    *text += here[size];
    bytes_.Skip(1);
  }
}

bool ResponseReader::ReadQuoted(std::string* text) {
  bytes_.Skip(1);
  for (;;) {
    const std::string_view here = bytes_.Look();
    if (here.empty()) return false;
    const size_t size = std::min(here.find_first_of("\"\\\n"), here.size());
    if (!Charge(size)) return false;
    text->append(here.substr(0, size));
    bytes_.Skip(size);
    if (size == here.size()) continue;
    bytes_.Skip(1);
    if (here[size] == '"') return true;
    // Without this, a quote that is never closed would swallow the responses behind it.
    if (here[size] == '\n') return Malformed();
    const int escaped = bytes_.LookAtByte();
    if (escaped < 0) return false;
    *text += static_cast<char>(escaped);
    bytes_.Skip(1);
  }
}

bool ResponseReader::ReadLiteral(std::string* text, bool is_body) {
  bytes_.Skip(1);
  uint64_t total = 0;
  int digits = 0, next;
  for (; IsDigit(next = bytes_.LookAtByte()); ++digits) {
    total = total * 10 + (next - '0');
    // At most 16 digits pass, so total stays far below the limit of 64 bits.
    if (digits > 15) return Malformed();
    bytes_.Skip(1);
  }
  if (digits == 0) return Malformed();
  // "+" and "\r" may be missing, "}" and "\n" may not, so "{12}" and "{12+}" read alike.
  for (const char expected : {'+', '}', '\r', '\n'}) {
    if (bytes_.LookAtByte() == expected) {
      bytes_.Skip(1);
    } else if (expected == '}' || expected == '\n') {
      return bytes_.LookAtByte() < 0 ? false : Malformed();
    }
  }
  if (is_body) body_size_ = total;
  // The loop below would not run at all, but the sink is promised at least one piece.
  if (is_body && total == 0) return body_sink({}, 0);
  if (!is_body) {
    // Comes before reserve, so that a huge length in the braces claims no memory. A body is not
    // charged, since the sink takes it.
    if (!Charge(total)) return false;
    text->reserve(total);
  }
  for (uint64_t rest = total; rest > 0;) {
    std::string_view here = bytes_.Look();
    if (here.empty()) return false;
    here = here.substr(0, rest);
    if (!is_body) {
      text->append(here);
    } else if (!body_sink(here, total)) {
      return false;
    }
    bytes_.Skip(here.size());
    rest -= here.size();
  }
  return true;
}

bool ResponseReader::ReadRestOfLine(std::string* text) {
  if (bytes_.LookAtByte() == ' ') bytes_.Skip(1);
  for (;;) {
    const std::string_view here = bytes_.Look();
    if (here.empty()) return false;
    const size_t end = here.find('\n');
    if (!Charge(std::min(end, here.size()))) return false;
    text->append(here.substr(0, end));
    // With "\n" at 3 this skips 4 bytes, the line end included; without one it skips all of here.
    bytes_.Skip(std::min(end, here.size() - 1) + 1);
    if (end == here.npos) continue;
    // Done last, as "\r" and "\n" may come in different pieces.
    if (text->ends_with('\r')) text->pop_back();
    return true;
  }
}

// "2 3 6", maybe with "(MODSEQ 917162500)" behind it.
bool ResponseReader::ReadSearchResult() {
  std::string line;
  if (!ReadRestOfLine(&line) || !Charge(3 * line.size())) return false;
  line.resize(std::min(line.find('('), line.size()));
  // Half a result would look as if the other messages were gone.
  if (line.find_first_not_of("0123456789 ") != line.npos) return Malformed();
  // ParseIndexSet stops at an empty number: two blanks between 2 and 3 would become "2,,3" and
  // lose the 3. A leading blank would lose everything.
  const auto more_blanks = std::ranges::unique(line, [](char a, char b) { return a == ' ' && b == ' '; });
  line.erase(more_blanks.begin(), more_blanks.end());
  if (line.starts_with(' ')) line.erase(0, 1);
  std::ranges::replace(line, ' ', ',');
  search_result->AddIndexSet(ParseIndexSet(line));
  return true;
}

bool ResponseReader::Charge(size_t size) {
  // The cap keeps the sum from overflowing, as memory_ is at most kMostMemory before the addition.
  memory_ += std::min(size, kMostMemory + 1);
  return memory_ <= kMostMemory || Malformed();
}

bool ResponseReader::Malformed() {
  // After this nothing tells where the next response starts, so the flag is not cleared again.
  malformed_ = true;
  return false;
}

}  // namespace mail
