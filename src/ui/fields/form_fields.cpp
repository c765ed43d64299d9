#include "ui/fields/form_fields.h"

#include "ui/fields/combo_box.h"
#include "ui/fields/date_box.h"
#include "ui/fields/time_box.h"

namespace ui {

Control* CreateFormField(const std::string& element) {
  if (element == "ComboBox") return new ComboBox;
  if (element == "DateBox") return new DateBox;
  return element == "TimeBox" ? new TimeBox : nullptr;
}

}  // namespace ui
