#pragma once

#include <memory>

#include "engine/pages/js_module.h"
#include "ui/framework/weak_callback.h"

namespace ui {

class MailWriteController;
class MailWriteWindow;

// Module "writer" of the page in which a mail is written: opens one of its files. UI thread.
class JsUIWriterModule final : public qx::JsModule {
 public:
  JsUIWriterModule(MailWriteWindow* window, std::shared_ptr<const MailWriteController> mail);

 private:
  void PreviewAttachment(int64_t id) const;

  const WeakReference<MailWriteWindow> window_;
  const std::shared_ptr<const MailWriteController> mail_;
};

}  // namespace ui
