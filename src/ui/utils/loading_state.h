#pragma once

#include <string_view>

#include "ui/framework/box.h"

namespace ui {

// The button that fetches mail, and turns into a spinner until it has come.
class LoadingState final : public Box {
 public:
  enum Style { kOnRail = 0, kWhite, kGray };
  void SetStyle(Style style);
  void SetIconSet(bool themed);  // in the colour of the skin
  void SetTooltip(std::string_view text);

  void StartRefreshing();
  void StopRefreshing();  // the turn that it is in goes on to its end
  bool IsRefreshing() const { return refreshing_; }

 private:
  void DoInit() override;
  void Stop();

  Control *button_ = nullptr, *spinner_ = nullptr;
  bool refreshing_ = false, stop_pending_ = false;
};

}  // namespace ui
