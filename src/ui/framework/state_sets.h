#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ui/framework/geometry.h"
#include "ui/framework/image.h"

namespace platform {
class Canvas;
}

namespace ui {

class Control;

// Where a picture is painted, in place of what its attribute says.
struct ImageArea {
  std::optional<Rect> destination;  // pixels from the control's corner
  std::optional<Rect> source;       // pixels of the picture
};

enum ControlState : int { kStateNormal = 0, kStateHot = 1, kStatePushed = 2, kStateDisabled = 3 };
// The state in the name of an attribute: of "selectedhotimage" between "selected" and "image".
std::optional<ControlState> FindState(std::string_view name, std::string_view before, std::string_view after);

// A colour name for each state. Pushed falls back to hot; hot and disabled fall back to normal.
class StateColorMap {
 public:
  void SetStateColor(ControlState state, std::string_view name);
  const std::string& GetStateColor(ControlState state) const;
  bool HasColor(ControlState state) const { return !GetStateColor(state).empty(); }
  const std::string& GetShownColor(ControlState state) const;  // after the fall backs
  void PaintStatusColor(platform::Canvas* canvas, const Control& owner, const Rect& rect) const;

 private:
  std::array<std::string, 4> names_;
};

enum StateImageSet : int { kImageBack = 0, kImageFore = 1, kImageSelected = 2, kImageSelectedFore = 3 };

// The pictures that a control shows in its states.
class StateImageMap {
 public:
  void SetStateImage(StateImageSet set, ControlState state, std::string_view value);
  Image* GetStateImage(StateImageSet set, ControlState state);  // null: none
  Image* GetEstimateImage(StateImageSet set);                   // the first one that has a file
  bool PaintStatusImage(platform::Canvas* canvas, Control* owner, StateImageSet set, const ImageArea& area = {});

 private:
  struct Entry {
    StateImageSet set;
    ControlState state;
    Image image;
  };
  std::vector<std::unique_ptr<Entry>> entries_;  // few controls have any
};

}  // namespace ui
