#pragma once

#include "engine/import/migration_context.h"

// The states that the machine itself has, in the order in which they run.
namespace migration {

// A state that does its work in Run, with the context at hand.
template <MigrationState::Type kType>
class StateOf : public MigrationState {
 public:
  Type GetType() const final { return kType; }
  void Migrate(const ContextPtr& context) final {
    context_ = context;
    Run();
  }

 protected:
  virtual void Run() = 0;
  ContextPtr context_;
};

// Stops the machine and tells the user why. What is stored says where the next start goes on.
class ErrorState final : public StateOf<MigrationState::kError> {
 public:
  explicit ErrorState(shared::ErrorPtr error) : error_(std::move(error)) {}

 private:
  void Run() override;
  shared::ErrorPtr error_;
};

}  // namespace migration
