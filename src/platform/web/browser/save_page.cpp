#include "platform/web/browser/save_page.h"

#include <QBuffer>
#include <QDeadlineTimer>
#include <QPainter>
#include <QPdfDocument>
#include <QPrintDialog>
#include <QPrinter>
#include <QRegularExpression>
#include <QTimer>
#include <QWebEngineDownloadRequest>
#include <QWebEngineProfile>
#include <QWebEngineScript>
#include <QWebEngineView>

#include "platform/base/log.h"
#include "platform/base/worker_pool.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/files/saved_files.h"
#include "platform/window/show_gate.h"

namespace platform::web::internal {

namespace {

constexpr QMarginsF kMargins(10, 10, 10, 10);  // millimetres
constexpr int kPrintDpi = 300;                 // pages are printed as pictures
constexpr int kMostPrintMs = 30000, kLookMs = 20;
constexpr int kRestMs = 300;  // what may go on after a renderer has died

// What is being printed: pages, and what is painted of them.
std::map<int64_t, std::shared_ptr<void>>& GetPrints() {
  static auto* prints = new std::map<int64_t, std::shared_ptr<void>>;
  return *prints;
}

// Later: the engine is still at work in the page, above all when its renderer has died.
void EndPrint(int64_t id, int ms = 0) {
  QTimer::singleShot(ms, qApp, [id] { GetPrints().erase(id); });
}

int64_t AddPrint(std::shared_ptr<void> held) {
  static int64_t last_id = 0;
  GetPrints().emplace(++last_id, std::move(held));
  return last_id;
}

int64_t BeginPrint(const PagePtr& page) {
  const int64_t id = AddPrint(page);
  QObject::connect(page.get(), &QWebEnginePage::renderProcessTerminated, page.get(), [=] { EndPrint(id, kRestMs); });
  return id;
}

// The dialog takes a print's name for a path, and what follows its last dot for an ending.
QString MakePrintName(const QString& title) {
  constexpr qsizetype kMostLetters = 80;  // of any script
  static const QRegularExpression unfit(QStringLiteral(R"([\x00-\x1F"*/:<>?\\|])"));
  static const QRegularExpression hidden(QStringLiteral(R"(^[.\s]+)"));  // a file of that name would be
  QString name = QString(title).remove(hidden).left(kMostLetters).replace(unfit, QStringLiteral("-"));
  if (!name.isEmpty() && name.back().isHighSurrogate()) name.chop(1);
  return name.isEmpty() ? name : name + QStringLiteral(".pdf");
}

// Tells the page how many of its pixels lie between the margins, for those of ours that fit what they hold to that. A
// renderer that ends before it has begun to print takes our process along. So one that hangs is not asked to.
void AskRenderer(const PagePtr& page, const QPageLayout& layout, std::function<void(const PagePtr&)> print) {
  constexpr int kPixelsPerInch = 96;
  const int room = static_cast<int>(layout.paintRect(QPageLayout::Inch).width() * kPixelsPerInch);
  page->runJavaScript(QStringLiteral("document.documentElement.dataset.sheet = %1").arg(room),
                      QWebEngineScript::ApplicationWorld,
                      [weak = std::weak_ptr(page), print = std::move(print)](const QVariant& answer) {
                        const PagePtr page = weak.lock();
                        if (page && answer.isValid()) print(page);
                      });
}

// `use` runs on the worker pool. A client that ends waits for it.
void MakePdf(const PagePtr& page, const QPageLayout& layout, const QPageRanges& pages, std::function<bool()> may_print,
             std::function<bool(const QByteArray& pdf)> use, std::function<void(bool)> done) {
  AskRenderer(page, layout, [=](const PagePtr& page) {
    // Asked for two at once, the engine forgets one.
    if (std::ranges::any_of(GetPrints(), [&](const auto& print) { return print.second == page; })) {
      return QTimer::singleShot(kLookMs, page.get(), [=, weak = std::weak_ptr(page)] {
        if (const PagePtr page = weak.lock()) MakePdf(page, layout, pages, may_print, use, done);
      });
    }
    if (!may_print()) return done(false);
    const int64_t print = BeginPrint(page);
    page->printToPdf(
        [=](const QByteArray& pdf) {
          EndPrint(print);
          if (pdf.isEmpty()) return done(false);
          const int64_t painting = AddPrint(nullptr);
          WorkerPool::PostForResult(
              [=] {
                const bool ok = use(pdf);
                QMetaObject::invokeMethod(
                    qApp, [painting] { GetPrints().erase(painting); }, Qt::QueuedConnection);
                return ok;
              },
              done);
        },
        layout, pages);
  });
}

bool StorePdf(const std::string& path, const QByteArray& pdf) {
  return SaveForUser(path, [&] { return WriteFile(path, {pdf.data(), static_cast<size_t>(pdf.size())}); });
}

// The engine's own printing cuts off what its margins take from each page. These pages have theirs within.
bool PaintPdf(const QByteArray& pdf, QPrinter* printer) {
  QBuffer buffer;
  buffer.setData(pdf);
  buffer.open(QIODevice::ReadOnly);
  QPdfDocument document;
  document.load(&buffer);
  printer->setFullPage(true);
  QPainter painter;
  if (document.pageCount() == 0 || !painter.begin(printer)) return false;
  QImage sheet(printer->pageLayout().fullRectPixels(printer->resolution()).size(), QImage::Format_RGB32);
  const int copies = printer->supportsMultipleCopies() ? 1 : printer->copyCount();
  for (int i = 0; i < copies * document.pageCount(); ++i) {
    if (i > 0 && !printer->newPage()) return false;
    sheet.fill(Qt::white);
    QPainter(&sheet).drawImage(QPoint(), document.render(i % document.pageCount(), sheet.size()));
    painter.drawImage(QPoint(), sheet);
  }
  return painter.end();
}

void Receive(QWebEngineDownloadRequest* download, const std::string& part, const std::string& path,
             std::function<void(bool)> done) {
  download->setDownloadDirectory(QString::fromStdString(FolderOf(part)));
  download->setDownloadFileName(QString::fromStdString(NameOf(part)));
  QObject::connect(download, &QWebEngineDownloadRequest::stateChanged, download,
                   [=](QWebEngineDownloadRequest::DownloadState state) {
                     if (state == QWebEngineDownloadRequest::DownloadInProgress) return;
                     if (state == QWebEngineDownloadRequest::DownloadInterrupted) return download->cancel();
                     const bool complete = state == QWebEngineDownloadRequest::DownloadCompleted;
                     if (!complete) {
                       LOG(WARNING) << "Download failed: " << download->interruptReasonString().toStdString();
                     }
                     const bool saved = complete && SaveForUser(path, [&] { return MovePath(part, path); });
                     if (!saved) DeletePath(part, false);
                     done(saved);
                   });
  // When the peer breaks off, the engine begins anew, and if that fails, too, it never says so.
  QObject::connect(download, &QWebEngineDownloadRequest::receivedBytesChanged, download,
                   [download, most = qint64(0)]() mutable {
                     if (download->receivedBytes() < most) download->cancel();
                     most = download->receivedBytes();
                   });
  download->accept();
}

}  // namespace

void PrintPage(const PageViewPtr& view, std::function<bool()> may_print, std::function<void()> failed,
               std::function<void(bool)> done) {
  if (!MayShowDialog()) return QTimer::singleShot(0, view->widget(), [done] { done(false); });
  auto printer = std::make_shared<QPrinter>(QPrinter::HighResolution);
  printer->setResolution(kPrintDpi);
  printer->setPageMargins(kMargins, QPageLayout::Millimeter);
  printer->setDocName(MakePrintName(view->page()->title()));
  auto* dialog = new QPrintDialog(printer.get(), view->widget()->window());
  dialog->setAttribute(Qt::WA_DeleteOnClose);
  QObject::connect(view->widget(), &QObject::destroyed, dialog, &QObject::deleteLater);
  QObject::connect(dialog, &QObject::destroyed, qApp, [printer] {});  // which it uses to the end
  QObject::connect(dialog, &QDialog::finished, view->widget(), [=, weak = std::weak_ptr(view)](int result) {
    const PageViewPtr view = weak.lock();
    if (!view || result != QDialog::Accepted) return done(false);
    const bool to_file = printer->outputFormat() == QPrinter::PdfFormat;
    const std::string path = printer->outputFileName().toStdString();
    const QPageRanges pages = printer->printRange() == QPrinter::PageRange ? printer->pageRanges() : QPageRanges();
    MakePdf(
        view->page(), printer->pageLayout(), pages, may_print,
        [=](const QByteArray& pdf) { return to_file ? StorePdf(path, pdf) : PaintPdf(pdf, printer.get()); },
        [=](bool printed) {
          if (!printed) failed();
          done(printed);
        });
  });
  dialog->open();
}

void SavePageAsPdf(const PagePtr& page, const std::string& path, std::function<void(bool)> done) {
  const QPageLayout layout(QPageSize(QPageSize::A4), QPageLayout::Portrait, kMargins, QPageLayout::Millimeter);
  MakePdf(
      page, layout, {}, [] { return true; }, [path](const QByteArray& pdf) { return StorePdf(path, pdf); }, done);
}

void EndPrints() {
  const QDeadlineTimer end(kMostPrintMs);
  while (!GetPrints().empty() && !end.hasExpired()) {
    QEventLoop loop;
    QTimer::singleShot(kLookMs, &loop, &QEventLoop::quit);
    loop.exec();
  }
}

void DownloadTo(QWebEnginePage* page, const std::string& url, const std::string& path, std::function<void(bool)> done) {
  const QUrl address(QString::fromStdString(url));
  const QString scheme = address.scheme();
  // Asked for others the engine says nothing, or stumbles.
  const bool known =
      scheme == QStringLiteral("http") || scheme == QStringLiteral("https") || scheme == QStringLiteral("data");
  const std::string part = known ? CreateTemporaryFile(FolderOf(path), "download-", ".part") : std::string();
  if (part.empty()) {
    QTimer::singleShot(0, page, [done] { done(false); });
    return;
  }
  // Its name tells this download from those that the page begins by itself: they are refused.
  const QString name = QString::fromStdString(NameOf(part));
  auto* waiting = new QObject(page);
  QObject::connect(page->profile(), &QWebEngineProfile::downloadRequested, waiting,
                   [=](QWebEngineDownloadRequest* download) {
                     if (download->page() != page || download->suggestedFileName() != name) return;
                     waiting->deleteLater();
                     Receive(download, part, path, done);
                   });
  page->download(address, name);
}

}  // namespace platform::web::internal
