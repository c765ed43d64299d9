/*
 * Finds handlers by dotted names down a tree of modules, while the question for the owner window
 * climbs up through parent_ until a module overrides it. A module shares ownership of its
 * children, which point back with a bare pointer.
 */
#include "engine/pages/js_module.h"

namespace qx {
namespace {

class FunctionHandler final : public JsMethodHandler {
 public:
  FunctionHandler(std::string name, JsModule::Method run) : JsMethodHandler(std::move(name)), run_(std::move(run)) {}
  void HandleMethod(const std::string& params, const JsQueryPtr& query) override { run_(params, query); }

 private:
  const JsModule::Method run_;
};

}  // namespace

JsModule::JsModule(std::string name) : name_(std::move(name)) {}

JsModule::~JsModule() {
  // A child may be shared elsewhere and live on; GetOwnerWindow would then follow a dangling
  // parent.
  for (const auto& [name, child] : modules_) child->parent_ = nullptr;
}

void JsModule::RegisterMethodHandler(std::unique_ptr<JsMethodHandler> handler) {
  const std::string name = handler->name();
  methods_[name] = std::move(handler);
}

void JsModule::RegisterMethod(std::string name, Method run) {
  RegisterMethodHandler(std::make_unique<FunctionHandler>(std::move(name), std::move(run)));
}

void JsModule::RegisterModule(std::shared_ptr<JsModule> child) {
  child->parent_ = this;
  std::shared_ptr<JsModule>& place = modules_[child->name()];
  // The replaced child loses its parent. One registered twice must keep it, as it was set just
  // above.
  if (place && place != child) place->parent_ = nullptr;
  place = std::move(child);
}

// For "writer.previewAttachment" the child "writer" is asked for "previewAttachment", which has no
// dot and is looked up among its methods.
std::shared_ptr<JsMethodHandler> JsModule::FindMethod(std::string_view path) const {
  const size_t dot = path.find('.');
  if (dot == std::string_view::npos) {
    const auto method = methods_.find(path);
    return method == methods_.end() ? nullptr : method->second;
  }
  const auto module = modules_.find(path.substr(0, dot));
  return module == modules_.end() ? nullptr : module->second->FindMethod(path.substr(dot + 1));
}

platform::WindowId JsModule::GetOwnerWindow() const {
  return parent_ ? parent_->GetOwnerWindow() : 0;
}

}  // namespace qx
