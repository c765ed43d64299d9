#pragma once

#include <functional>
#include <memory>
#include <utility>

namespace ui {

// The rows of a list, each with a key, and a controller that ties them to the control which shows them. The lists of
// mails, the folder tree and the mails exchanged with somebody are made so. UI thread.
template <class Key>
class Model {
 public:
  using QueryCallback = std::function<bool(const Key& key, int index)>;

  virtual ~Model() = default;
  virtual int GetCount() const = 0;
  virtual Key GetKey(int index) const = 0;
  virtual int IndexOf(const Key& key) const { return -1; }  // -1: no such row
  virtual bool NotifyQuery(const Key& key, int index) { return query_callback_ && query_callback_(key, index); }

  void SetQueryCallback(QueryCallback query) { query_callback_ = std::move(query); }

 private:
  QueryCallback query_callback_;
};

// The view belongs to its window and outlives the controller's work with it.
template <class View, class ModelType, class Key>
class Controller {
 public:
  Controller(View* view, std::shared_ptr<ModelType> model) : view_(view), model_(std::move(model)) {
    model_->SetQueryCallback([this](const Key& key, int index) { return OnModelQuery(key, index); });
  }
  // Others may still hold the model.
  virtual ~Controller() { model_->SetQueryCallback({}); }
  Controller(const Controller&) = delete;

  const std::shared_ptr<ModelType>& GetModel() const { return model_; }

 protected:
  virtual bool OnModelQuery(const Key& key, int index) { return true; }

  View* const view_;
  const std::shared_ptr<ModelType> model_;
};

}  // namespace ui
