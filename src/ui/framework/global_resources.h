#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/window/font.h"

namespace ui {

// What all windows share: colours, classes and fonts from global.xml, texts from the language table. UI thread.

void AddTextColor(const std::string& name, std::string_view value);  // "#AARRGGBB"; others are ignored
uint32_t GetColorByName(std::string_view name);                      // opaque black for an unknown one
void AddClass(const std::string& name, const std::string& attributes);
const std::string& GetClassAttributes(std::string_view name);  // "" for an unknown one

struct FontDescription {
  std::string face;
  int size = 12;  // pixels at 96 DPI
  bool bold = false, underline = false, italic = false;
};
void AddFont(const FontDescription& font);               // numbered in the order of adding
const FontDescription& GetFontDescription(int index);    // the default one for a number that is not there
platform::FontPtr GetFont(const FontDescription& font);  // its size as given
std::string GetSystemFontName();
std::string GetDefaultFontName();

// Controls take these names when they are made.
void SetDefaultTextColorName(const std::string& name);
const std::string& GetDefaultTextColorName();
void SetDefaultDisabledTextColorName(const std::string& name);
const std::string& GetDefaultDisabledTextColorName();

bool LoadLanguageFromFile(const std::string& path);  // replaces the table
bool LoadLanguageFromMemory(std::string_view text);  // adds "id=text" lines; the first one of an id counts
std::string GetStringById(std::string_view id);      // "" for an unknown one

void ClearGlobalResources();

}  // namespace ui
