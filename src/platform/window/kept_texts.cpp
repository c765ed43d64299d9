#include "platform/window/kept_texts.h"

#include <QColor>
#include <QImage>
#include <QPainter>
#include <cmath>

#include "platform/base/exit_manager.h"

namespace platform {
namespace {

constexpr int64_t kMostBytes = 8 << 20;
constexpr int64_t kEntryBytes = 200;  // an entry without its text and its pixels

// Gives each pixel its new alpha, and the colours with it. Answers the part that has ink.
QRect ApplyCurve(QImage* picture, const std::array<uint8_t, 256>& curve) {
  int left = picture->width(), right = -1, top = picture->height(), bottom = -1;
  for (int y = 0; y < picture->height(); ++y) {
    auto* const line = reinterpret_cast<QRgb*>(picture->scanLine(y));
    for (int x = 0; x < picture->width(); ++x) {
      const QRgb old = line[x];
      const int old_alpha = qAlpha(old), alpha = curve[old_alpha];
      if (old_alpha == 0) continue;
      const auto part = [&](int value) { return (value * alpha + old_alpha / 2) / old_alpha; };
      line[x] = qRgba(part(qRed(old)), part(qGreen(old)), part(qBlue(old)), alpha);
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

void KeptTexts::Add(const Key& key, const QImage& picture, const QPoint& place) {
  QImage curved = picture;
  const QRect ink = ApplyCurve(&curved, GetCurve(key.color));
  entries_.push_front({key, std::string(key.text), ink.isValid() ? curved.copy(ink) : QImage(), place + ink.topLeft()});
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

// Light is not linear: drawn directly, the edges of letters are mixed with their ground as the eye sees it. A picture
// does not know its ground yet, so it takes the one that such a text mostly has, white or rather dark. Without this
// letters would be up to a third bolder than those of web pages.
const KeptTexts::Curve& KeptTexts::GetCurve(uint32_t color) {
  constexpr double kGamma = 1.7;  // the painter's own
  const int brightness = qGray(color);
  const auto [found, is_new] = curves_.try_emplace(brightness);
  if (!is_new) return found->second;
  const double letter = brightness / 255.0, ground = letter < 0.6 ? 1 : 0.1;
  for (int i = 0; i < 256; ++i) {
    const double alpha = i / 255.0;
    const double mixed = std::pow(letter, kGamma) * alpha + std::pow(ground, kGamma) * (1 - alpha);
    const double seen = (std::pow(mixed, 1 / kGamma) - ground) / (letter - ground);
    found->second[i] = static_cast<uint8_t>(std::clamp(std::lround(seen * 255), 0L, 255L));
  }
  return found->second;
}

}  // namespace platform
