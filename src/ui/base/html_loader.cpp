/*
 * Reads the pages into an array once per Pages object, in the background or for the first who
 * asks.
 */
#include "ui/base/html_loader.h"

#include <array>
#include <mutex>

#include "engine/pages/web_ui_data_loader.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"

namespace ui {

// Any thread.
class HtmlLoader::Pages {
 public:
  using Texts = std::array<std::string, static_cast<size_t>(Type::kMailTemplateFunny) + 1>;

  const Texts& Get() {
    // Later callers block here until the first has finished, then read texts that no longer
    // change.
    std::call_once(read_, [this] { Read(); });
    return texts_;
  }

 private:
  void Read() {
    for (size_t type = 0; type < texts_.size(); ++type) {
      const char* const path = qx::GetWebUiPagePath(static_cast<Type>(type));
      if (auto text = qx::WebUIDataLoader::GetInstance()->LoadFile(path)) {
        texts_[type] = std::move(*text);
      } else {
        LOG(ERROR) << "Get file data fail: " << path;
      }
    }
  }

  std::once_flag read_;
  Texts texts_;
};

void HtmlLoader::Reload() {
  // A fresh object, not a cleared one: a running task keeps the old one alive through its own
  // pointer.
  pages_ = std::make_shared<Pages>();
  shared::PostTaskToMisc([pages = pages_] { pages->Get(); });
}

std::string HtmlLoader::GetPage(Type type) const {
  const Pages::Texts& texts = pages_->Get();
  const auto index = static_cast<size_t>(type);
  // A page numbered after kMailTemplateFunny has no slot and gives "".
  return index < texts.size() ? texts[index] : "";
}

}  // namespace ui
