#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace shared::xml {

// Of a server's answer; names are without their prefix.
struct Element {
  std::string name;
  std::string text;  // what stands before the first child
  std::vector<Element> children;
  std::vector<std::pair<std::string, std::string>> attributes;
};

// Where a text has more than anybody means to say: a tag of more than 16 KB, a comment or a reference ("&#13;") of 4
// KB, for which the parser takes the square of its length; more than two million elements and attributes, which fill
// some 500 MB (a list of 150,000 cards has up to 1.4 million); or declarations, which may give each element a thousand
// attributes. npos: nowhere.
size_t FindExcess(std::string_view text);

// None: it is broken, nests deeper than 256 or has too much. kWhatCanBeRead: up to the first fault, and on where that
// can be guessed.
enum Strictness { kWhole, kWhatCanBeRead };
std::optional<Element> ParseDocument(std::string_view text, Strictness strictness = kWhole);
// "result/value": each step the first child of that name, beginning below `root`. Null: one is missing.
const Element* FindElement(const Element& root, std::string_view path);
std::string GetElementText(const Element* element);                       // "" for none
std::string GetAttribute(const Element& element, std::string_view name);  // likewise

}  // namespace shared::xml
