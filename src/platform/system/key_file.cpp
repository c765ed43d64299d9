/*
 * Keeps a file as a plain vector of lines and searches it anew for each lookup, so blank lines,
 * comments and spacing survive a Load and Save. Reading goes through Find and GetRaw to the
 * unescaping in Get or GetList. Writing goes through Escape to SetRaw, which asks Find for the
 * line to replace or the place to insert at. Changes stay in memory until Save writes them.
 */
#include "platform/system/key_file.h"

#include "platform/files/files.h"

namespace platform {
namespace {

constexpr int64_t kLongestFile = 16 << 20;
// The two strings pair up by index: a tab, at 1 in kPlain, is written as a backslash and the "t"
// at 1 in kEscaped. Escape and Unescape both rely on this order.
constexpr std::string_view kPlain = "\n\t\r\\", kEscaped = "ntr\\";

// In a list "a;b" becomes "a\;b", or GetList would split it. Only a blank at the very start is
// replaced, since Trim stops at the backslash that then stands there.
std::string Escape(std::string_view text, bool in_list) {
  std::string result;
  for (char c : text) {
    const size_t special = kPlain.find(c);
    if (special != std::string_view::npos) {
      result += {'\\', kEscaped[special]};
    } else if (c == ' ' && result.empty()) {
      result += "\\s";  // a blank behind "=" is none of the value's
    } else if (c == ';' && in_list) {
      result += "\\;";
    } else {
      result += c;
    }
  }
  return result;
}

// A character without a meaning of its own stands for itself, which is how "\;" gives ";" again.
char Unescape(char c) {
  const size_t special = kEscaped.find(c);
  return c == 's' ? ' ' : special == std::string_view::npos ? c : kPlain[special];
}

// The result is a view into the given text and must not outlive it.
std::string_view Trim(std::string_view text) {
  const size_t begin = text.find_first_not_of(" \t\r");
  return begin == std::string_view::npos ? "" : text.substr(begin, text.find_last_not_of(" \t\r") + 1 - begin);
}

}  // namespace

bool KeyFile::Load(const std::string& path) {
  lines_.clear();
  if (!PathExists(path)) return false;
  const std::optional<std::string> text = ReadFile(path, kLongestFile);
  if (!text) return false;
  for (size_t begin = 0; begin < text->size();) {
    const size_t end = std::min(text->find('\n', begin), text->size());
    lines_.push_back(text->substr(begin, end - begin));
    begin = end + 1;
  }
  return true;
}

bool KeyFile::Save(const std::string& path) const {
  std::string text;
  // The last line gets its line break even if the loaded file had none.
  for (const std::string& line : lines_) text += line + "\n";
  return WriteFile(path, text);
}

KeyFile::Place KeyFile::Find(std::string_view group, std::string_view key) const {
  Place place{.line = lines_.size()};
  bool inside = false;
  for (size_t i = 0; i < lines_.size(); ++i) {
    const std::string_view line = Trim(lines_[i]);
    if (line.starts_with('[')) {
      // For a lone "[" the length wraps round to a huge count, which substr cuts at the end of the
      // text; ends_with then turns the line down.
      inside = !place.group && line.substr(1, line.size() - 2) == group && line.ends_with(']');
      place.group |= inside;
      if (inside) place.line = i + 1;
    } else if (inside && !line.empty()) {
      place.line = i + 1;
      if (!line.starts_with('#') && Trim(line.substr(0, line.find('='))) == key) return {i, true, true};
    }
  }
  return place;
}

// The view points into lines_ and is void as soon as that line changes.
std::string_view KeyFile::GetRaw(std::string_view group, std::string_view key) const {
  const Place place = Find(group, key);
  if (!place.key) return {};
  const std::string_view line = lines_[place.line];
  const size_t equals = line.find('=');
  return equals == std::string_view::npos ? "" : Trim(line.substr(equals + 1));
}

std::string KeyFile::Get(std::string_view group, std::string_view key) const {
  const std::string_view raw = GetRaw(group, key);
  std::string value;
  for (size_t i = 0; i < raw.size(); ++i) {
    // A backslash at the very end has nothing behind it and is kept as it is.
    value += raw[i] == '\\' && i + 1 < raw.size() ? Unescape(raw[++i]) : raw[i];
  }
  return value;
}

std::vector<std::string> KeyFile::GetList(std::string_view group, std::string_view key) const {
  const std::string_view raw = GetRaw(group, key);
  std::vector<std::string> values;
  std::string value;
  for (size_t i = 0; i <= raw.size(); ++i) {
    // The extra round at raw.size() stores a last value that has no ";" behind it. Empty values
    // are dropped.
    if (i == raw.size() || raw[i] == ';') {
      if (!value.empty()) values.push_back(std::exchange(value, {}));
    } else {
      value += raw[i] == '\\' && i + 1 < raw.size() ? Unescape(raw[++i]) : raw[i];
    }
  }
  return values;
}

void KeyFile::SetRaw(std::string_view group, std::string_view key, std::string_view value) {
  const Place place = Find(group, key);
  std::string line = std::string(key) + "=" + std::string(value);
  if (place.key) {
    lines_[place.line] = std::move(line);
    return;
  }
  if (!place.group) lines_.push_back("[" + std::string(group) + "]");
  // Without the group, its header has just been appended, so the key goes to the very end.
  lines_.insert(place.group ? lines_.begin() + static_cast<ptrdiff_t>(place.line) : lines_.end(), std::move(line));
}

void KeyFile::Set(std::string_view group, std::string_view key, std::string_view value) {
  SetRaw(group, key, Escape(value, false));
}

void KeyFile::SetList(std::string_view group, std::string_view key, const std::vector<std::string>& values) {
  std::string list;
  for (const std::string& value : values) list += Escape(value, true) + ";";
  SetRaw(group, key, list);
}

std::vector<std::string> KeyFile::GetKeys(std::string_view group) const {
  std::vector<std::string> keys;
  bool inside = false;
  for (const std::string& text : lines_) {
    const std::string_view line = Trim(text);
    if (line.starts_with('[')) {
      inside = line.ends_with(']') && line.substr(1, line.size() - 2) == group;
    } else if (inside && !line.starts_with('#') && line.find('=') != std::string_view::npos) {
      keys.emplace_back(Trim(line.substr(0, line.find('='))));
    }
  }
  return keys;
}

// A comment line counts as content here, so a file with one is not empty.
bool KeyFile::HoldsNothing() const {
  return std::ranges::all_of(lines_,
                             [](const std::string& line) { return Trim(line).empty() || Trim(line)[0] == '['; });
}

void KeyFile::Remove(std::string_view group, std::string_view key) {
  if (const Place place = Find(group, key); place.key)
    lines_.erase(lines_.begin() + static_cast<ptrdiff_t>(place.line));
}

}  // namespace platform
