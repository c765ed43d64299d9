#pragma once

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <optional>
#include <vector>

#include "platform/window/geometry.h"

struct xcb_connection_t;

// What Qt does not say about the display. Inside `platform/window` only.
namespace platform::x11 {

struct Free {
  void operator()(void* reply) const { free(reply); }
};
template <class T>
std::unique_ptr<T, Free> Own(T* reply) {
  return std::unique_ptr<T, Free>(reply);
}

xcb_connection_t* GetConnection();  // null: the display is another one
uint32_t GetRoot();
bool IsWithinWayland();  // other windows' keys and pixels stay unknown
uint32_t GetAtom(const char* name);
std::vector<uint32_t> GetNumbers(uint32_t window, const char* property);
bool IsOurs(uint32_t window);
void Focus(uint32_t window);
void TellPlace(uint32_t window, Point known);  // to Qt, when it is another one

struct Pointer {
  Point position;
  uint32_t mask = 0;  // modifiers and buttons
};
std::optional<Pointer> GetPointer();
bool IsKeyDown(uint32_t code);

}  // namespace platform::x11
