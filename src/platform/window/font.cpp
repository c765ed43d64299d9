/*
 * Answers requests for fonts from one shared table: GetFont asks the single Fonts object, which
 * finds the FontSpec in its map or builds a QFont for it and wraps that in a Font. The metrics are
 * measured while the Font is constructed, so the getters below read constant members and take no
 * lock. The map, the system face and the list of faces are filled at first use under one mutex.
 */
#include "platform/window/font.h"

#include <QFont>
#include <QFontDatabase>
#include <QFontMetrics>

#include <cmath>
#include <map>
#include <mutex>

#include "platform/base/exit_manager.h"
#include "platform/window/narrow_marks.h"
#include "platform/window/qt_canvas.h"

namespace platform {

using namespace Qt::Literals::StringLiterals;

class Font {
 public:
  explicit Font(const QFont& qt_font)
      : font(qt_font),
        ascent(QFontMetrics(font).ascent()),
        line_height(static_cast<int>(std::ceil(QFontMetricsF(font).height()))),
        has_wide_marks(HasWideMarks(font)) {}
  // Must stay the first member: the others are measured from it, and members are initialised in
  // the order of their declaration.
  const QFont font;
  const int ascent, line_height;
  const bool has_wide_marks;
};

namespace {

bool HasChinese(const QString& face) {
  return QFontDatabase::writingSystems(face).contains(QFontDatabase::SimplifiedChinese);
}

// The desktop's own font when it has Chinese letters, or lines that mix both would jump.
QString FindSystemFace() {
  const QString desktop = QFontDatabase::systemFont(QFontDatabase::GeneralFont).family();
  if (HasChinese(desktop)) return desktop;
  for (const char* known : {"Noto Sans CJK SC", "Noto Sans SC", "Source Han Sans SC", "Source Han Sans CN",
                            "WenQuanYi Micro Hei", "WenQuanYi Zen Hei"}) {
    if (QFontDatabase::hasFamily(QString::fromLatin1(known))) return QString::fromLatin1(known);
  }
  // The last resort, as its first entry need not be a good face for a user interface. Without any
  // Chinese font the desktop's own stays.
  const QStringList chinese = QFontDatabase::families(QFontDatabase::SimplifiedChinese);
  return chinese.isEmpty() ? desktop : chinese.first();
}

class Fonts {
 public:
  static Fonts* GetInstance() { return Lazy<Fonts>::Get(); }

  FontPtr Get(const FontSpec& spec) {
    std::lock_guard guard(lock_);
    // A new spec gets an empty pointer here, which the next line fills under the same lock, so two
    // threads asking for one spec share one Font.
    FontPtr& font = fonts_[spec];
    if (!font) font = std::make_shared<const Font>(MakeFont(spec));
    return font;
  }

  const std::vector<std::string>& faces() {
    std::lock_guard guard(lock_);
    if (faces_.empty()) ReadFaces();
    // The reference outlives the lock. That works because a filled list is not changed again.
    return faces_;
  }

 private:
  QFont MakeFont(const FontSpec& spec) {
    if (system_face_.isEmpty()) system_face_ = FindSystemFace();
    const QString face = QString::fromStdString(spec.face);
    QFont font(!face.isEmpty() && QFontDatabase::hasFamily(face) ? face : system_face_);
    // Qt refuses sizes of zero or less: 0 becomes 1, and 5000 becomes 1000. The map still has the
    // spec as it was asked for.
    font.setPixelSize(std::clamp(spec.pixels, 1, 1000));
    font.setBold(spec.bold);
    font.setItalic(spec.italic);
    font.setUnderline(spec.underline);
    // Coloured edges would show on the transparent pictures that texts are kept in.
    font.setStyleStrategy(QFont::StyleStrategy(QFont::PreferAntialias | QFont::NoSubpixelAntialias));
    return font;
  }

  void ReadFaces() {
    for (const QString& face : QFontDatabase::families()) {
      const bool stands_for_others = face == "Sans Serif"_L1 || face == "Serif"_L1 || face == "Monospace"_L1;
      if (stands_for_others || QFontDatabase::isPrivateFamily(face) || IsNarrowMarks(face)) continue;
      const auto systems = QFontDatabase::writingSystems(face);
      if (systems.contains(QFontDatabase::Latin) || systems.contains(QFontDatabase::SimplifiedChinese)) {
        faces_.push_back(face.toStdString());
      }
    }
  }

  std::mutex lock_;
  std::map<FontSpec, FontPtr> fonts_;  // a skin has a few dozen: they stay
  QString system_face_;
  std::vector<std::string> faces_;
};

}  // namespace

const QFont& ToQFont(const Font& font) {
  return font.font;
}
int GetAscent(const Font& font) {
  return font.ascent;
}
bool HasWideMarks(const Font& font) {
  return font.has_wide_marks;
}

FontPtr GetFont(const FontSpec& spec) {
  return Fonts::GetInstance()->Get(spec);
}
int GetLineHeight(const FontPtr& font) {
  return font->line_height;
}
std::vector<std::string> GetFontFaces() {
  return Fonts::GetInstance()->faces();
}

}  // namespace platform
