/*
 * Turns each call from a window into a short text that tests compare letter by letter. The
 * handlers build their words and pass them to Hear, which stores them, runs the listener and gives
 * back the prepared answer. As the listener may delete the recorder, handlers read no member after
 * Hear. The wording is a contract with the tables in the tests: a changed space or order breaks
 * them.
 */
#include "tests/platform/window/window_test_support.h"

#include "platform/window/offered_data.h"

namespace test {
namespace {

using namespace platform;

std::string ToText(Point point) {
  return std::to_string(point.x) + "," + std::to_string(point.y);
}

std::string ToText(const Modifiers& modifiers) {
  // Each word brings its own leading space, so the result can be appended as it is, and without
  // modifiers it adds nothing.
  return std::string(modifiers.ctrl ? " ctrl" : "") + (modifiers.shift ? " shift" : "") + (modifiers.alt ? " alt" : "");
}

std::string OnOff(const char* name, bool on) {
  return std::string(name) + (on ? "+" : "-");
}

}  // namespace

std::string Recorder::Take() {
  std::string result;
  // The list is moved out before it is read, which leaves the recorder empty for the next Take.
  for (const std::string& call : std::exchange(calls, {})) result += (result.empty() ? "" : ", ") + call;
  return result;
}

// Whoever listens may destroy this recorder's window, and the recorder with it.
bool Recorder::Hear(const std::string& call) {
  calls.push_back(call);
  // Read before the listener runs, as the member may be gone afterwards.
  const bool answer = taken;
  // Called through a copy: deleting the recorder destroys heard, and a function must not be
  // destroyed while it runs. An unset listener is skipped.
  if (const auto listener = heard) listener(call);
  return answer;
}

void Recorder::OnPaint(Canvas* canvas, const Rect& dirty) {
  // Painting comes first, while the recorder and its colour surely still exist.
  canvas->FillRect(dirty, color);
  Hear("paint " + ToText(Point{dirty.left, dirty.top}) + " " + std::to_string(dirty.width()) + "x" +
       std::to_string(dirty.height()));
}

HitArea Recorder::HitTest(Point position) {
  return area ? area(position) : HitArea::kClient;
}

bool Recorder::OnPointer(const PointerEvent& event) {
  // Moves are left out unless asked for, but they still get the same answer as other events.
  if (event.type == PointerEvent::kMove && !with_moves) return taken;
  // Both lists are indexed by the values of the enums, so their order has to follow them.
  constexpr const char* kTypes[] = {"move", "down", "up", "double", "leave"};
  constexpr const char* kButtons[] = {"", " left", " right", " middle"};
  std::string text = kTypes[event.type];
  text += kButtons[int(event.button)];
  if (event.type != PointerEvent::kLeave) text += " " + ToText(event.position);
  // An area other than the client's is written as its number.
  if (event.area != HitArea::kClient) text += " area " + std::to_string(int(event.area));
  return Hear(text + ToText(event.modifiers));
}

bool Recorder::OnWheel(const WheelEvent& event) {
  return Hear("wheel " + std::to_string(event.delta));
}

bool Recorder::OnPan(const PanEvent& event) {
  return Hear("pan " + ToText(event.movement));
}

bool Recorder::OnKey(const KeyEvent& event) {
  return Hear(OnOff("key", event.down) + std::to_string(event.key) + ToText(event.modifiers));
}

bool Recorder::OnText(const TextEvent& event) {
  return Hear("text " + event.text);
}

bool Recorder::OnComposition(const CompositionEvent& event) {
  return Hear("composition " + event.text + "|" + std::to_string(event.caret));
}

void Recorder::OnCaptureLost() {
  Hear("capture lost");
}

void Recorder::OnActivate(bool active) {
  Hear(OnOff("active", active));
}

void Recorder::OnFocus(bool focused) {
  Hear(OnOff("focus", focused));
}

void Recorder::OnShow(bool shown) {
  Hear(OnOff("show", shown));
}

void Recorder::OnMove(Point screen) {
  Hear("moved " + ToText(screen));
}

void Recorder::OnSize(Size size, WindowState state) {
  // Indexed by the state; the first one, without a word, gives just the size.
  constexpr const char* kStates[] = {"", " minimized", " maximized"};
  Hear("size " + std::to_string(size.width) + "x" + std::to_string(size.height) + kStates[int(state)]);
}

void Recorder::OnScale(int dpi, const Rect& proposed) {
  // The proposed rectangle is written down but not applied. A window of 200x100 told 144 hears of
  // 300x150 and stays at 200x100.
  Hear("scale " + std::to_string(dpi) + " " + std::to_string(proposed.width()) + "x" +
       std::to_string(proposed.height()));
}

void Recorder::OnClose() {
  Hear("close");
}

void Recorder::OnDestroy() {
  Hear("destroy");
}

DropEffect Recorder::OnDragOver(const DragEvent& event) {
  // Kept aside for the same reason as the answer in Hear.
  const DropEffect effect = drop;
  Hear("over " + event.data->GetText());
  return effect;
}

void Recorder::OnDragLeave() {
  Hear("drag left");
}

DropEffect Recorder::OnDrop(const DragEvent& event) {
  const DropEffect effect = drop;
  Hear("drop " + event.data->GetText());
  return effect;
}

}  // namespace test
