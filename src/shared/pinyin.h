#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace platform {
class MappedFile;
}

namespace shared {

// Chinese characters to the Latin letters by which people type, find and sort them. Any thread.
class PinyinTranslator {
 public:
  static PinyinTranslator* GetInstance();
  static std::string GetDataPath();
  // Without a sound table every character stands for itself.
  explicit PinyinTranslator(const std::string& table_path = GetDataPath());

  // "张B" gives "zhangB", "zB" and "Z". False: no character was translated, and of the results only `index_letter` is
  // set: "A" to "Z", or "#" for what begins otherwise.
  bool Translate(std::string_view text, std::string* full, std::string* initials, std::string* index_letter) const;
  // To sort by: character for character its sound, then itself. So 李娜 and 李小龙 stand together, and 林建国 behind
  // them.
  std::string GetSortKey(std::string_view text) const;

  // Whether the pinyin of the name begins so, when blanks may stand between its characters: "li n" for "李娜". A blank
  // at the end wants another character behind it. False for names without Chinese characters.
  bool BeginsWithSyllables(std::string_view name, std::string_view typed) const;

 private:
  bool Load(const std::string& path);
  std::string_view Lookup(char32_t character) const;  // "" for none
  // Of the character that ends before `end`; "" for none.
  std::string_view GetSound(std::string_view text, size_t start, char32_t character) const;

  // Little-endian: count, pool size, for each character from U+4E00 on an offset into the pool; the pool of
  // NUL-terminated texts.
  std::shared_ptr<const platform::MappedFile> file_;
  std::string_view offsets_, pool_;
};

// The capital by which a portrait stands for somebody: "B" for "'Bob Smith' via Team". Who has no letter and no digit
// gets what his name begins with; "": there is no name.
std::string GetInitial(std::string_view name);
std::string RemoveAccents(std::string_view text);  // "Jürgen Groß" → "Jurgen Gross"; other scripts stay

// What people type to find a name: its pinyin and initials, or both times the name without accents and capitals. "":
// the name itself.
struct NameSpelling {
  std::string full, initials, index_letter;
};
NameSpelling SpellName(std::string_view name);

}  // namespace shared
