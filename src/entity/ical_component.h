#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The text form of calendars: lines with parameters, and components that hold lines and components. What is read is
// written back as it came, whether anybody understands it or not.
namespace ical {

// NAME;PARAMETER=value:VALUE, unfolded.
class ContentLine {
 public:
  explicit ContentLine(std::string text);
  ContentLine(std::string name, std::string_view value);  // value: as it stands in the line
  static ContentLine FromText(std::string name, std::string_view text);

  const std::string& text() const { return text_; }
  bool Is(std::string_view name) const;  // names in upper case
  std::string_view value() const;
  std::string GetText() const;  // unescaped

  std::string GetParameter(std::string_view name) const;             // "" when missing
  void SetParameter(std::string_view name, std::string_view value);  // "" removes it

 private:
  struct Parameter {
    size_t begin = 0, end = 0;  // from its semicolon on
  };
  Parameter FindParameter(std::string_view name) const;
  void FindValue();

  std::string text_;
  size_t name_end_ = 0, value_ = 0;
};

// BEGIN:NAME to END:NAME.
struct Component {
  const ContentLine* Find(std::string_view line) const;  // the first one, or null
  std::string GetText(std::string_view line) const;
  // In the place of the first line of that name; the others go.
  void Replace(std::string_view name, std::vector<ContentLine> with);
  std::string Write() const;  // folded at 75 bytes between characters

  std::string name;  // upper case
  std::vector<ContentLine> lines;
  std::vector<Component> components;
  std::string_view source;  // the text from which it was read
};

// The outermost components. None: nested too deeply. A component that does not end is left out.
std::optional<std::vector<Component>> ParseComponents(std::string_view text);

}  // namespace ical
