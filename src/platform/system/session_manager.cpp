#include "platform/system/session_manager.h"

#include <QtCore>

namespace platform {
namespace {

// The signal belongs to the application object of programs with windows, whose library this folder does not link: it
// is found by its name.
constexpr char kSignal[] = "commitDataRequest(QSessionManager&)";

class SaveReceiver final : public QObject {
  Q_OBJECT
 public:
  SaveReceiver(QObject* application, std::function<void()> save) : QObject(application), save_(std::move(save)) {}
  Q_SLOT void Save() { save_(); }

 private:
  const std::function<void()> save_;
};

}  // namespace

void WatchSessionManager(std::function<void()> save) {
  QCoreApplication* const application = QCoreApplication::instance();
  if (!application || application->metaObject()->indexOfSignal(kSignal) < 0) return;
  if (application->findChild<SaveReceiver*>(QString(), Qt::FindDirectChildrenOnly)) return;
  QObject::connect(application, SIGNAL(commitDataRequest(QSessionManager&)),
                   new SaveReceiver(application, std::move(save)), SLOT(Save()), Qt::DirectConnection);
}

}  // namespace platform

#include "session_manager.moc"
