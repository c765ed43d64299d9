/*
 * Keeps the shared colours, classes, fonts and texts in one `tables` object, filled by the Add and
 * Load functions and read by name or number. Lookups that find nothing return a fallback instead
 * of failing. Several getters return references into the tables, so these hold only until the
 * entry is changed or the tables are cleared. There is no locking.
 */
#include "ui/framework/global_resources.h"

#include <charconv>
#include <functional>
#include <unordered_map>
#include <vector>

#include "ui/framework/resource_package.h"
#include "ui/framework/string_util.h"

namespace ui {
namespace {

constexpr uint32_t kUnknownColor = 0xFF000000;

// Together with std::equal_to<>, is_transparent lets find() take a string_view without building a
// std::string.
struct Hash {
  using is_transparent = void;
  size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};
template <class T>
using Table = std::unordered_map<std::string, T, Hash, std::equal_to<>>;

struct Tables {
  Table<uint32_t> colors;
  Table<std::string> classes, texts;
  std::vector<FontDescription> fonts;
  std::string text_color = "textdefaultcolor", disabled_text_color = "textdefaultdisablecolor";
};
Tables tables;

void AddTextLine(std::string_view line) {
  // The first '=' divides the line, so the text itself may contain more of them. Lines without an
  // id or a text, and those that start with ';', are skipped.
  const size_t equals = line.find('=');
  if (equals == line.npos) return;
  const std::string_view id = Trim(line.substr(0, equals)), text = Trim(line.substr(equals + 1));
  if (id.empty() || id.starts_with(';') || text.empty()) return;
  std::string value(text);
  // A backslash followed by a letter in the file becomes the real control character, so one line
  // can hold a text of several lines.
  ReplaceAll("\\r", "\r", &value);
  ReplaceAll("\\n", "\n", &value);
  tables.texts.try_emplace(std::string(id), std::move(value));
}

}  // namespace

void AddTextColor(const std::string& name, std::string_view value) {
  if (name.empty() || !value.starts_with('#')) return;
  uint32_t color = 0;
  const char* const end = value.data() + value.size();
  // Digits are read up to the first character that isn't hexadecimal; if there are none, nothing
  // is stored. A later colour of the same name replaces the earlier one.
  if (std::from_chars(value.data() + 1, end, color, 16).ptr == value.data() + 1) return;
  tables.colors[name] = color;
}

uint32_t GetColorByName(std::string_view name) {
  const auto found = tables.colors.find(name);
  return found == tables.colors.end() ? kUnknownColor : found->second;
}

void AddClass(const std::string& name, const std::string& attributes) {
  if (!name.empty()) tables.classes[name] = attributes;
}

const std::string& GetClassAttributes(std::string_view name) {
  static const std::string none;
  const auto found = tables.classes.find(name);
  return found == tables.classes.end() ? none : found->second;
}

void AddFont(const FontDescription& font) {
  tables.fonts.push_back(font);
  // The name is replaced in the stored copy, as `font` belongs to the caller.
  if (font.face == "system") tables.fonts.back().face = GetSystemFontName();
}

// The reference may dangle after the next AddFont, because the vector can move. A wrong index
// gives an empty face and size 12.
const FontDescription& GetFontDescription(int index) {
  static const FontDescription plain;
  return index >= 0 && index < static_cast<int>(tables.fonts.size()) ? tables.fonts[index] : plain;
}

platform::FontPtr GetFont(const FontDescription& font) {
  return platform::GetFont({font.face, font.size, font.bold, font.italic, font.underline});
}

// The system's own font, which has Chinese.
std::string GetSystemFontName() {
  return {};
}

std::string GetDefaultFontName() {
  // The font added first is the default; without fonts the name is empty.
  return GetFontDescription(0).face;
}

void SetDefaultTextColorName(const std::string& name) {
  tables.text_color = name;
}

const std::string& GetDefaultTextColorName() {
  return tables.text_color;
}

void SetDefaultDisabledTextColorName(const std::string& name) {
  tables.disabled_text_color = name;
}

const std::string& GetDefaultDisabledTextColorName() {
  return tables.disabled_text_color;
}

bool LoadLanguageFromFile(const std::string& path) {
  // Cleared before reading, so a file that can't be read leaves the table empty.
  tables.texts.clear();
  const std::optional<std::string> text = ReadResource(path);
  return text && LoadLanguageFromMemory(*text);
}

bool LoadLanguageFromMemory(std::string_view text) {
  // The byte order mark would otherwise become part of the first id.
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  for (size_t begin = 0; begin < text.size();) {
    // The last line may lack a line break: `end` is then the size of the text, and `begin` goes
    // past it, which ends the loop.
    const size_t end = std::min(text.find('\n', begin), text.size());
    AddTextLine(text.substr(begin, end - begin));
    begin = end + 1;
  }
  return true;
}

std::string GetStringById(std::string_view id) {
  const auto found = tables.texts.find(id);
  if (found != tables.texts.end()) return found->second;
  // An empty id is no fault and gives an empty text silently.
  if (!id.empty()) ReportFault("No text " + std::string(id));
  return {};
}

void ClearGlobalResources() {
  // A fresh object also brings back the two default names of the text colours.
  tables = {};
}

}  // namespace ui
