#include "platform/window/kept_texts.h"

#include <QColor>
#include <QImage>
#include <QPainter>
#include <cmath>

#include "platform/base/exit_manager.h"

namespace platform {
namespace {

constexpr int64_t kMostBytes = 3 << 20;  // a window full of texts takes less than one
constexpr int64_t kEntryBytes = 200;     // an entry without its text and its pixels

constexpr size_t kMostColors = 256;
constexpr double kGamma = 1.7;  // the painter's own

// What the painter makes of a letter that covers a part of a pixel: mixed as the eye sees it, not as it is stored.
double Mix(double letter, double ground, double part) {
  return std::pow(std::pow(letter, kGamma) * part + std::pow(ground, kGamma) * (1 - part), 1 / kGamma);
}

bool IsNear(QRgb a, QRgb b) {
  return std::abs(qRed(a) - qRed(b)) <= 2 && std::abs(qGreen(a) - qGreen(b)) <= 2 && std::abs(qBlue(a) - qBlue(b)) <= 2;
}

// Gives each pixel of a letter its shade. Answers the part that has ink.
QRect ApplyShades(QImage* picture, QRgb color, const std::array<uint32_t, 256>& shades) {
  int left = picture->width(), right = -1, top = picture->height(), bottom = -1;
  for (int y = 0; y < picture->height(); ++y) {
    auto* const line = reinterpret_cast<QRgb*>(picture->scanLine(y));
    for (int x = 0; x < picture->width(); ++x) {
      const int alpha = qAlpha(line[x]);
      if (alpha == 0) continue;
      // Pictures among the letters keep their colours.
      if (IsNear(line[x], qPremultiply(qRgba(qRed(color), qGreen(color), qBlue(color), alpha))))
        line[x] = shades[alpha];
      left = std::min(left, x);
      right = std::max(right, x);
      top = std::min(top, y);
      bottom = y;
    }
  }
  return {QPoint(left, top), QPoint(right, bottom)};
}

}  // namespace

struct KeptTexts::Entry {
  int64_t bytes() const { return kEntryBytes + static_cast<int64_t>(text.size()) + picture.sizeInBytes(); }
  Key key;
  std::string text;
  QImage picture;  // null: nothing of it shows
  QPoint place;
};

KeptTexts::KeptTexts() = default;
KeptTexts::~KeptTexts() = default;
KeptTexts* KeptTexts::GetInstance() {
  return Lazy<KeptTexts>::Get();
}

size_t KeptTexts::Hash::operator()(const Key& key) const {
  return qHashMulti(std::hash<std::string_view>()(key.text), key.font, key.color, key.flags, key.width, key.height);
}

bool KeptTexts::Draw(QPainter* painter, const QPoint& corner, int alpha, const Key& key) {
  const auto found = by_key_.find(key);
  if (found == by_key_.end()) return false;
  const Entry& entry = *found->second;
  entries_.splice(entries_.begin(), entries_, found->second);
  if (entry.picture.isNull()) return true;
  if (alpha < 255) painter->setOpacity(alpha / 255.0);
  painter->drawImage(corner + entry.place, entry.picture);
  if (alpha < 255) painter->setOpacity(1);
  return true;
}

void KeptTexts::Add(const Key& key, QImage picture, const QPoint& place) {
  const QRect ink = ApplyShades(&picture, key.color, GetShades(key.color));
  entries_.push_front(
      {key, std::string(key.text), ink.isValid() ? picture.copy(ink) : QImage(), place + ink.topLeft()});
  Entry& entry = entries_.front();
  entry.key.text = entry.text;
  by_key_[entry.key] = entries_.begin();
  bytes_ += entry.bytes();
  while (bytes_ > kMostBytes && entries_.size() > 1) DropOldest();
}

void KeptTexts::DropOldest() {
  bytes_ -= entries_.back().bytes();
  by_key_.erase(entries_.back().key);
  entries_.pop_back();
}

// Drawn directly, the edges of letters are mixed with their ground in linear light; a plain alpha would make letters up
// to a third bolder than those of web pages. A picture does not know its ground yet, so it takes the one that such a
// colour mostly has, white or rather dark, and is exact there: the alpha follows the channel that differs most from the
// ground, the others get what is missing.
const KeptTexts::Shades& KeptTexts::GetShades(uint32_t color) {
  if (shades_.size() >= kMostColors) shades_.clear();
  const auto [found, is_new] = shades_.try_emplace(color);
  if (!is_new) return found->second;
  const double channels[] = {qRed(color) / 255.0, qGreen(color) / 255.0, qBlue(color) / 255.0};
  const bool is_dark = qGray(color) < 0.6 * 255;
  const double ground = is_dark ? 1 : 0.1;
  const double leading = is_dark ? *std::ranges::min_element(channels) : *std::ranges::max_element(channels);
  for (int i = 0; i < 256; ++i) {
    const double part = i / 255.0;
    const double alpha = (Mix(leading, ground, part) - ground) / (leading - ground);
    const auto shade = [&](double channel) {
      return qRound(255 * std::clamp(Mix(channel, ground, part) - ground * (1 - alpha), 0.0, alpha));
    };
    found->second[i] = qRgba(shade(channels[0]), shade(channels[1]), shade(channels[2]), qRound(255 * alpha));
  }
  return found->second;
}

}  // namespace platform
