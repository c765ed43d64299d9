/*
 * Translates between the names of menu items and the charsets they stand for, out of one constant
 * table that also holds the ids of the labels. Both lookups go through Find, which searches one
 * column and returns another of the same row, so the two directions cannot disagree. The table
 * lives as long as the program, and so do the span and the views handed out.
 */
#include "shared/encoding_menu.h"

#include <algorithm>

namespace shared {
namespace {

// The order here is the order that GetEncodingMenu hands out. Each name and each charset stands
// here once; of a repeated one Find would see only the first row.
constexpr EncodingMenuItem kItems[] = {
    {"menu_encoding_utf8", "UTF-8", "STRID_ENCODING_UTF8"},
    {"menu_encoding_gbk", "GBK", "STRID_ENCODING_GBK"},
    {"menu_encoding_gb18030", "gb18030", "STRID_ENCODING_GB18030"},
    {"menu_encoding_big5", "Big5", "STRID_ENCODING_BIG5"},
    {"menu_encoding_utf16le", "UTF-16LE", "STRID_ENCODING_UTF16LE"},
    {"menu_encoding_windows1256", "windows-1256", "STRID_ENCODING_WINDOWS1256"},
    {"menu_encoding_iso88596", "ISO-8859-6", "STRID_ENCODING_ISO88596"},
    {"menu_encoding_korean", "EUC-KR", "STRID_ENCODING_KOREAN"},
    {"menu_encoding_shiftjis", "Shift_JIS", "STRID_ENCODING_SHIFTJIS"},
    {"menu_encoding_eucjp", "EUC-JP", "STRID_ENCODING_EUCJP"},
    {"menu_encoding_iso2022jp", "ISO-2022-JP", "STRID_ENCODING_ISO2022JP"},
    {"menu_encoding_thai", "windows-874", "STRID_ENCODING_THAI"},
    {"menu_encoding_windows1254", "windows-1254", "STRID_ENCODING_WINDOWS1254"},
    {"menu_encoding_windows1258", "windows-1258", "STRID_ENCODING_WINDOWS1258"},
    {"menu_encoding_windows1252", "windows-1252", "STRID_ENCODING_WINDOWS1252"},
    {"menu_encoding_iso885915", "ISO-8859-15", "STRID_ENCODING_ISO885915"},
    {"menu_encoding_macintosh", "macintosh", "STRID_ENCODING_MACINTOSH"},
    {"menu_encoding_iso88592", "ISO-8859-2", "STRID_ENCODING_ISO88592"},
    {"menu_encoding_windows1250", "windows-1250", "STRID_ENCODING_WINDOWS1250"},
    {"menu_encoding_iso88595", "ISO-8859-5", "STRID_ENCODING_ISO88595"},
    {"menu_encoding_windows1251", "windows-1251", "STRID_ENCODING_WINDOWS1251"},
    {"menu_encoding_koi8r", "KOI8-R", "STRID_ENCODING_KOI8R"},
    {"menu_encoding_koi8u", "KOI8-U", "STRID_ENCODING_KOI8U"},
    {"menu_encoding_ibm866", "IBM866", "STRID_ENCODING_IBM866"},
    {"menu_encoding_iso88597", "ISO-8859-7", "STRID_ENCODING_ISO88597"},
    {"menu_encoding_windows1253", "windows-1253", "STRID_ENCODING_WINDOWS1253"},
    {"menu_encoding_windows1255", "windows-1255", "STRID_ENCODING_WINDOWS1255"},
    {"menu_encoding_iso88598i", "ISO-8859-8-I", "STRID_ENCODING_ISO88598I"},
    {"menu_encoding_iso88598", "ISO-8859-8", "STRID_ENCODING_ISO88598"},
    {"menu_encoding_iso88594", "ISO-8859-4", "STRID_ENCODING_ISO88594"},
    {"menu_encoding_iso885913", "ISO-8859-13", "STRID_ENCODING_ISO885913"},
    {"menu_encoding_windows1257", "windows-1257", "STRID_ENCODING_WINDOWS1257"},
    {"menu_encoding_iso88593", "ISO-8859-3", "STRID_ENCODING_ISO88593"},
    {"menu_encoding_iso885910", "ISO-8859-10", "STRID_ENCODING_ISO885910"},
    {"menu_encoding_iso885914", "ISO-8859-14", "STRID_ENCODING_ISO885914"},
    {"menu_encoding_iso885916", "ISO-8859-16", "STRID_ENCODING_ISO885916"},
};

// The member pointers pick the columns: with name as key and charset as value,
// "menu_encoding_thai" gives "windows-874".
std::optional<std::string_view> Find(std::string_view EncodingMenuItem::*key, std::string_view text,
                                     std::string_view EncodingMenuItem::*value) {
  const auto* item = std::ranges::find(kItems, text, key);
  // The end is no row, so it must be ruled out before item is read.
  if (item == std::end(kItems)) return std::nullopt;
  return item->*value;
}

}  // namespace

// A view of the table itself; nothing is copied.
std::span<const EncodingMenuItem> GetEncodingMenu() {
  return kItems;
}

std::optional<std::string_view> GetCharsetOfEncodingMenu(std::string_view name) {
  return Find(&EncodingMenuItem::name, name, &EncodingMenuItem::charset);
}

// The spelling must be that of the table: "UTF-8" gives "menu_encoding_utf8", but "utf-8" and
// "utf8" give none.
std::optional<std::string_view> GetEncodingMenuOfCharset(std::string_view charset) {
  return Find(&EncodingMenuItem::charset, charset, &EncodingMenuItem::name);
}

}  // namespace shared
