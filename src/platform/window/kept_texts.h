#pragma once

#include <array>
#include <cstdint>
#include <list>
#include <map>
#include <string>
#include <string_view>
#include <unordered_map>

class QImage;
class QPainter;
class QPoint;

namespace platform {

class Font;

// Drawing letters takes many times longer than copying a picture of them, and windows paint the same texts again and
// again: so the pictures of the last ones are kept. UI thread.
class KeptTexts {
 public:
  struct Key {
    const Font* font;
    uint32_t color;  // opaque
    uint32_t flags;
    int width, height;
    std::string_view text;
    bool operator==(const Key&) const = default;
  };

  KeptTexts();
  ~KeptTexts();
  static KeptTexts* GetInstance();

  // Paints the text whose rectangle has this corner. False: it is not kept.
  bool Draw(QPainter* painter, const QPoint& corner, int alpha, const Key& key);

  // `picture`: the text on a transparent ground; `place`: where its corner lies from that of the rectangle.
  void Add(const Key& key, QImage picture, const QPoint& place);

 private:
  struct Entry;
  struct Hash {
    size_t operator()(const Key& key) const;
  };
  using Shades = std::array<uint32_t, 256>;
  const Shades& GetShades(uint32_t color);
  void DropOldest();

  std::list<Entry> entries_;                                          // the last used first
  std::unordered_map<Key, std::list<Entry>::iterator, Hash> by_key_;  // the texts of the keys lie in the entries
  int64_t bytes_ = 0;
  std::map<uint32_t, Shades> shades_;  // by colour
};

}  // namespace platform
