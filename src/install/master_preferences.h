#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "shared/json.h"

namespace platform {
class CommandLine;
}

namespace installer {

// The options of one run: from the file that the switch "installerdata" names, from other switches, which win, and from
// the windows, which write before the job starts and reads.
//   yes or no   disable_logging verbose_logging do_not_launch_quorvane make_quorvane_default auto_run delete_user_data
//               make_quorvane_default_for_user do_not_create_any_shortcuts do_not_create_desktop_shortcut
//               do_not_create_quick_launch_shortcut do_not_create_taskbar_shortcut
//   texts       product_dir log_file
class MasterPreferences {
 public:
  static MasterPreferences* ForThisProcess();
  explicit MasterPreferences(const platform::CommandLine& line);

  std::optional<bool> GetBool(std::string_view key) const;  // none: nobody said
  std::string GetString(std::string_view key) const;        // "": the same
  void SetBool(std::string_view key, bool value);
  void SetString(std::string_view key, const std::string& value);

 private:
  void ParseText(const std::string& text);

  shared::Json distribution_;
};

}  // namespace installer
