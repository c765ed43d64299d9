/*
 * Swaps a refresh button for an animated spinner and back. StopRefreshing only notes the wish to
 * stop; the spinner's loop callback then runs Stop once the GIF has come round, so that the
 * animation is not cut off halfway.
 */
#include "ui/utils/loading_state.h"

#include "ui/framework/string_util.h"
#include "ui/framework/window.h"
#include "ui/framework/window_builder.h"

namespace ui {

void LoadingState::DoInit() {
  BuildBoxFromXmlCached(this, "main_window/controls/loading_state.xml");
  button_ = FindSubControl("btn_refresh");
  spinner_ = FindSubControl("refreshing");
  spinner_->SetGifLoopCallback([this] { Stop(); });
}

// The control must be in a window by now, as its scale picks the file: 1.25 and 1.4 take "125",
// 1.5 takes "150".
void LoadingState::SetStyle(Style style) {
  constexpr const char* kNames[] = {"receiving", "white_receiving", "gray_receiving"};
  const double scale = GetWindow()->GetScale();
  const char* const size = scale < 1.25 ? "100" : scale < 1.5 ? "125" : "150";
  spinner_->SetBkImage(FormatString("../main_window/%s.%s.gif", kNames[style], size));
}

void LoadingState::SetIconSet(bool themed) {
  for (const ControlState state : {kStateNormal, kStateHot, kStatePushed}) {
    const char* const format = "file='../main_window/%srefresh%d.svg' dest='8,8,24,24'";
    button_->SetForeStateImage(state, FormatString(format, themed ? "sk_" : "", static_cast<int>(state)));
  }
}

void LoadingState::SetTooltip(std::string_view text) {
  button_->SetToolTipText(text);
}

void LoadingState::StartRefreshing() {
  refreshing_ = true;
  // A start during the last turn takes back the stop, or the next loop callback would hide the
  // spinner.
  stop_pending_ = false;
  button_->SetVisible(false);
  spinner_->SetVisible(true);
}

void LoadingState::StopRefreshing() {
  stop_pending_ = true;
  // With no spinner in view there is no turn to wait for.
  if (!spinner_->IsVisible()) Stop();
}

void LoadingState::Stop() {
  // Runs after each turn, so a turn without a noted stop must change nothing.
  if (!stop_pending_) return;
  refreshing_ = stop_pending_ = false;
  spinner_->SetVisible(false);
  button_->SetVisible(true);
}

}  // namespace ui
