#pragma once

#include <memory>

namespace entity {
struct MailMeta;
}

// The windows that exist once for each mail: opened, or brought to the front. Null: there is no such window to be had.
namespace ui {

class WindowEx;

WindowEx* ShowMailReadWindow(const std::shared_ptr<const entity::MailMeta>& mail, bool reload_conversation,
                             bool external);
WindowEx* ShowMailTranslationWindow(const std::shared_ptr<const entity::MailMeta>& mail, bool external);

}  // namespace ui
