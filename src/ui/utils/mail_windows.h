#pragma once

#include <functional>
#include <memory>
#include <string>

namespace entity {
struct MailMeta;
}

namespace ui {

class WindowEx;

// The window of this class and id, in front. One that is not there yet is made, in the middle of the main window's
// monitor. Null: there is none to be had.
WindowEx* ShowWindowOnce(const std::string& class_name, const std::string& id, bool maximized,
                         const std::function<WindowEx*()>& make);

WindowEx* ShowMailTranslationWindow(const std::shared_ptr<const entity::MailMeta>& mail, bool external);

}  // namespace ui
