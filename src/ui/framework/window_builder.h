#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "ui/framework/framework.h"
#include "ui/framework/markup.h"

namespace ui {

class Box;
class Control;
class Window;

// Makes controls from a skin, and reads from it what concerns its window. The file stays parsed for the next time.
class WindowBuilder {
 public:
  // `skin`: markup that begins with "<", or the name of a resource. Answers the first control, or `box` when one is to
  // be filled; null: nothing was made.
  Control* Create(std::string_view skin, const CreateControlCallback& callback, Window* window,
                  Control* parent = nullptr, Box* box = nullptr);
  Control* CreateFromMarkup(const CreateControlCallback& callback, Window* window, Control* parent = nullptr,
                            Box* box = nullptr);

 private:
  friend class SkinReader;
  bool Load(std::string_view skin);

  MarkupDocument document_;
  std::vector<std::string> sources_;  // this skin, and those that include it
};

// Fill a box from a skin, whose first element gives the box its attributes.
bool BuildBoxFromXml(Box* box, std::string_view skin, const CreateControlCallback& callback = {});
bool BuildBoxFromXmlCached(Box* box, const std::string& skin, const CreateControlCallback& callback = {});

}  // namespace ui
