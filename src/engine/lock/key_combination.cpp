/*
 * Packs a key number and the Alt, Shift and Ctrl flags into one integer and takes them apart
 * again. The low byte holds the key and the three bits above it the modifiers. The checks and the
 * text take both parts from KeyOf and ModifiersOf. Nothing here keeps state.
 */
#include "engine/lock/key_combination.h"

#include <map>
#include <string_view>

namespace qx {
namespace {

constexpr int kKeyMask = 0xFF, kAlt = 0x100, kShift = 0x200, kCtrl = 0x400;
constexpr int kNum0 = 0x60, kNum9 = 0x69, kF1 = 0x70, kF12 = 0x7B;

std::string GetKeyName(int key) {
  // The numbers of letters and digits are their ASCII codes, so the number itself gives the name.
  if ((key >= 'A' && key <= 'Z') || (key >= '0' && key <= '9')) return std::string(1, static_cast<char>(key));
  if (key >= kNum0 && key <= kNum9) return "Num " + std::to_string(key - kNum0);
  if (key >= kF1 && key <= kF12) return "F" + std::to_string(key - kF1 + 1);
  static const std::map<int, const char*> names = {
      {0x08, "BackSpace"}, {0x09, "Tab"},       {0x0C, "Clear"},     {0x0D, "Enter"},  {0x10, "Shift"},
      {0x11, "Ctrl"},      {0x12, "Alt"},       {0x14, "Caps Lock"}, {0x1B, "Esc"},    {0x20, "Space"},
      {0x21, "Page Up"},   {0x22, "Page Down"}, {0x23, "End"},       {0x24, "Home"},   {0x25, "Left"},
      {0x26, "Up"},        {0x27, "Right"},     {0x28, "Down"},      {0x2D, "Insert"}, {0x2E, "Delete"},
      {0x6A, "Num *"},     {0x6B, "Num +"},     {0x6C, "Enter"},     {0x6D, "Num -"},  {0x6E, "Num ."},
      {0x6F, "Num /"},     {0x90, "Num Lock"},  {0xBA, ";"},         {0xBB, "="},      {0xBC, ","},
      {0xBD, "-"},         {0xBE, "."},         {0xBF, "/"},         {0xC0, "`"},      {0xDB, "["},
      {0xDC, "|"},         {0xDD, "]"},         {0xDE, "'"},
  };
  const auto found = names.find(key);
  return found == names.end() ? "" : found->second;
}

}  // namespace

KeyCombination MakeKeyCombination(int key, platform::Modifiers modifiers) {
  // A larger number would spill into the modifier bits, so it counts as no combination at all.
  if (key <= 0 || key > kKeyMask) return 0;
  // O is 0x4F, so Ctrl+Shift+O becomes 0x4F | 0x200 | 0x400 = 0x64F.
  return key | (modifiers.alt ? kAlt : 0) | (modifiers.shift ? kShift : 0) | (modifiers.ctrl ? kCtrl : 0);
}

int KeyOf(KeyCombination combination) {
  return combination & kKeyMask;
}

platform::Modifiers ModifiersOf(KeyCombination combination) {
  return {.ctrl = (combination & kCtrl) != 0, .shift = (combination & kShift) != 0, .alt = (combination & kAlt) != 0};
}

bool CanBeShortcut(KeyCombination combination) {
  const int key = KeyOf(combination);
  // The shortcut manager marks a lost combination with the sign bit. Its key and modifiers can
  // still be read, so the sign has to be tested here.
  if (combination <= 0 || key == 0) return false;
  const platform::Modifiers modifiers = ModifiersOf(combination);
  if (modifiers == platform::Modifiers{}) return key >= kF1 && key <= kF12;
  // Only Ctrl by itself is barred with these letters: Ctrl+C is refused, while Ctrl+Shift+C and
  // Ctrl+Z pass.
  return modifiers != platform::Modifiers{.ctrl = true} || !std::string_view("ALFCVX").contains(static_cast<char>(key));
}

bool IsTyped(KeyCombination combination) {
  constexpr int kSpace = 0x20, kNumDivide = 0x6F, kFirstSign = 0xBA, kLastSign = 0xE2;
  const int key = KeyOf(combination);
  const platform::Modifiers modifiers = ModifiersOf(combination);
  const bool writes = key == kSpace || (key >= '0' && key <= '9') || (key >= 'A' && key <= 'Z') ||
                      (key >= kNum0 && key <= kNumDivide) || (key >= kFirstSign && key <= kLastSign);
  // Shift does not count, because Shift+A still writes a letter.
  return writes && !modifiers.ctrl && !modifiers.alt;
}

std::string GetKeyCombinationText(KeyCombination combination) {
  const platform::Modifiers modifiers = ModifiersOf(combination);
  return std::string(modifiers.ctrl ? "Ctrl+" : "") + (modifiers.shift ? "Shift+" : "") +
         (modifiers.alt ? "Alt+" : "") + GetKeyName(KeyOf(combination));
}

}  // namespace qx
