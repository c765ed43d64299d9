#pragma once

namespace ui {

// A further base of a control that looks like an edit and is none: its window gives it the focus ring of a field.
class FieldLook {
 protected:
  ~FieldLook() = default;
};

}  // namespace ui
