/*
 * Reads calendar text into a tree of components and writes it back. The parser joins folded lines,
 * makes a ContentLine of each, and keeps a stack of open components until their END comes. A
 * ContentLine holds its full text and two offsets into it, and edits replace just the piece
 * concerned, so unknown properties and parameters survive. The source of a component is a view of
 * the parsed text, which must outlive its use.
 */
#include "entity/ical_component.h"

#include "platform/base/ascii.h"

namespace ical {
namespace {

// Ten components may be open inside each other; an eleventh makes the parse fail.
constexpr size_t kMostLevels = 10;
constexpr size_t kMostBytesInLine = 75;
constexpr size_t kMostBytesBeforeValue = 4 << 10;  // are looked at: some programs keep a whole text in a parameter

// The name of a component in BEGIN or END.
std::string ToName(std::string_view text) {
  // For blank text the search gives npos, and adding 1 wraps it to 0, which leaves an empty name.
  std::string upper(text.substr(0, text.find_last_not_of(" \t") + 1));
  for (char& c : upper) c = c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
  return upper;
}

// The next line with its continuations; moves behind it.
std::string ReadLine(std::string_view text, size_t* position) {
  std::string line;
  while (*position < text.size()) {
    const size_t end = std::min(text.find('\n', *position), text.size());
    line += text.substr(*position, end - *position);
    if (line.ends_with('\r')) line.pop_back();
    *position = std::min(end + 1, text.size());
    // A line that starts with a space or tab continues the one before. Just that one character is
    // dropped: "ab", then " cd", gives "abcd".
    if (*position == text.size() || (text[*position] != ' ' && text[*position] != '\t')) break;
    ++*position;
  }
  return line;
}

void WriteLine(std::string_view line, std::string* text) {
  size_t room = kMostBytesInLine;
  while (line.size() > room) {
    // The cut moves back while it would fall on a UTF-8 continuation byte, so no character is
    // split. It stops at 1, so that even broken text moves on.
    size_t end = room;
    while (end > 1 && (line[end] & 0xC0) == 0x80) --end;
    text->append(line.substr(0, end)).append("\r\n ");
    line.remove_prefix(end);
    // The space in front of a continuation counts too. A line of 100 ASCII bytes becomes 75, then
    // a space and 25.
    room = kMostBytesInLine - 1;
  }
  text->append(line).append("\r\n");
}

// "TZID=GMT+05:30" comes from large services, without the quotes that its colon needs. In a time there is none.
void QuoteZone(std::string* line) {
  constexpr std::string_view kZone = ";TZID=";
  const size_t colon = line->find(':'), zone = std::string_view(*line).substr(0, colon).find(kZone);
  if (zone == line->npos) return;
  const size_t last = line->rfind(':');
  // A single colon is the one before the value, so the zone holds none.
  if (colon == last) return;
  const size_t begin = zone + kZone.size(), end = std::min(line->find(';', begin), last);
  // The rear quote goes in first, as the front one would shift its place. ";TZID=GMT+05:30:2024"
  // becomes ";TZID="GMT+05:30":2024"; a zone already in quotes is left alone.
  if ((*line)[begin] != '"') line->insert(end, 1, '"').insert(begin, 1, '"');
}

}  // namespace

ContentLine::ContentLine(std::string text) : text_(std::move(text)) {
  // A line break inside the text would start a new line when written, so it becomes a space.
  std::ranges::replace_if(
      text_, [](char c) { return c == '\r' || c == '\n'; }, ' ');
  // Must come before FindValue, because the added quotes move the value.
  QuoteZone(&text_);
  FindValue();
}

ContentLine::ContentLine(std::string name, std::string_view value) : ContentLine(name.append(":").append(value)) {}

ContentLine ContentLine::FromText(std::string name, std::string_view text) {
  std::string value;
  for (const char c : text) {
    // Backslash, semicolon and comma get a backslash in front, and a line break becomes a
    // backslash and n. GetText undoes this, except that carriage returns are lost.
    if (c == '\\' || c == ';' || c == ',') value += '\\';
    if (c == '\n') {
      value += "\\n";
    } else if (c != '\r') {
      value += c;
    }
  }
  return ContentLine(std::move(name), value);
}

void ContentLine::FindValue() {
  name_end_ = std::min(text_.find_first_of(":;"), text_.size());
  bool quoted = false;
  // A colon within quotes belongs to a parameter and does not start the value.
  for (value_ = name_end_; value_ < text_.size() && (quoted || text_[value_] != ':'); ++value_) {
    quoted ^= text_[value_] == '"';
  }
  if (value_ == text_.size()) value_ = std::min(text_.find(':', name_end_), text_.size());  // a quote without its end
  // Steps over the colon. A line without one has an empty value.
  if (value_ < text_.size()) ++value_;
}

bool ContentLine::Is(std::string_view name) const {
  return platform::EqualsIgnoringCase(std::string_view(text_).substr(0, name_end_), name);
}

std::string_view ContentLine::value() const {
  return std::string_view(text_).substr(value_);
}

std::string ContentLine::GetText() const {
  std::string text;
  const std::string_view escaped = value();
  for (size_t i = 0; i < escaped.size(); ++i) {
    // A lone backslash at the very end is kept.
    if (escaped[i] != '\\' || i + 1 == escaped.size()) {
      text += escaped[i];
      continue;
    }
    const char next = escaped[++i];
    text += next == 'n' || next == 'N' ? '\n' : next;
  }
  return text;
}

ContentLine::Parameter ContentLine::FindParameter(std::string_view name) const {
  size_t begin = name_end_;
  // Looking no further than this bounds the work on very long parameters.
  const size_t last = std::min(begin + kMostBytesBeforeValue, text_.size());
  while (begin < last && text_[begin] == ';') {
    bool quoted = false;
    size_t end = begin + 1;
    for (; end < last && (quoted || (text_[end] != ';' && text_[end] != ':')); ++end) {
      quoted ^= text_[end] == '"';
    }
    // The limit cuts this parameter off, so its name is not compared. The result is the empty
    // range in front of it.
    if (end == last && last < text_.size()) break;  // it stays as it is
    const std::string_view parameter = std::string_view(text_).substr(begin + 1, end - begin - 1);
    if (platform::EqualsIgnoringCase(parameter.substr(0, parameter.find('=')), name)) return {begin, end};
    begin = end;
  }
  // Not found: an empty range where the search stopped, which is where SetParameter puts a new
  // one.
  return {begin, begin};
}

std::string ContentLine::GetParameter(std::string_view name) const {
  const Parameter found = FindParameter(name);
  const std::string_view parameter = std::string_view(text_).substr(found.begin, found.end - found.begin);
  const size_t equals = parameter.find('=');
  std::string value(equals == parameter.npos ? "" : parameter.substr(equals + 1));
  std::erase(value, '"');
  return value;
}

void ContentLine::SetParameter(std::string_view name, std::string_view value) {
  std::string text(value);
  // Quotes cannot be escaped inside a quoted parameter, so they are removed, along with control
  // characters.
  std::erase_if(text, [](char c) { return c == '"' || static_cast<unsigned char>(c) < ' '; });
  if (text.find_first_of(",;:") != text.npos) text = '"' + text + '"';
  const Parameter old = FindParameter(name);
  // One replacement serves three cases: an empty range inserts, a found one is overwritten, and
  // empty text deletes it.
  text_.replace(old.begin, old.end - old.begin, text.empty() ? "" : ";" + std::string(name) + "=" + text);
  // The value has moved with the change in length, so its offset is found anew.
  FindValue();
}

// The pointer leads into the list of lines and is void once lines are added or removed.
const ContentLine* Component::Find(std::string_view line) const {
  const auto found = std::ranges::find_if(lines, [line](const ContentLine& mine) { return mine.Is(line); });
  return found == lines.end() ? nullptr : &*found;
}

std::string Component::GetText(std::string_view line) const {
  const ContentLine* found = Find(line);
  return found ? found->GetText() : "";
}

void Component::Replace(std::string_view name, std::vector<ContentLine> with) {
  const ContentLine* first = Find(name);
  // Still right after the removal, since no line before the first match goes. With A, B, C, B and
  // the name B it is 1. An empty replacement just deletes.
  const size_t place = first ? first - lines.data() : lines.size();
  std::erase_if(lines, [name](const ContentLine& line) { return line.Is(name); });
  lines.insert(lines.begin() + place, std::make_move_iterator(with.begin()), std::make_move_iterator(with.end()));
}

std::string Component::Write() const {
  std::string text;
  WriteLine("BEGIN:" + name, &text);
  // Lines are written before inner components, even if they were mixed in the source.
  for (const ContentLine& line : lines) WriteLine(line.text(), &text);
  for (const Component& component : components) text += component.Write();
  WriteLine("END:" + name, &text);
  return text;
}

std::optional<std::vector<Component>> ParseComponents(std::string_view text) {
  std::vector<Component> open(1);  // the first one holds the outermost
  size_t position = 0;
  while (position < text.size()) {
    const size_t begin = position;
    std::string content = ReadLine(text, &position);
    if (content.empty()) continue;
    ContentLine line(std::move(content));
    if (line.Is("BEGIN")) {
      if (open.size() > kMostLevels) return std::nullopt;
      // The end is not known yet, so the source runs to the end of the text until END cuts it.
      open.push_back({.name = ToName(line.value()), .source = text.substr(begin)});
    } else if (!line.Is("END")) {
      // Lines outside any component land in the outer holder and are dropped with it.
      open.back().lines.push_back(std::move(line));
    } else if (open.size() > 1 && open.back().name == ToName(line.value())) {
      Component done = std::move(open.back());
      open.pop_back();
      // The position is already behind the END line, so the source includes it with its line
      // break.
      done.source = done.source.substr(0, text.data() + position - done.source.data());
      open.back().components.push_back(std::move(done));
    }
  }
  // Components still open are dropped here, together with finished ones inside them.
  return std::move(open.front().components);
}

}  // namespace ical
