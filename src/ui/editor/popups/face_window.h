#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "ui/base/window_ex.h"

namespace ui {

// The faces that can stand in a mail: packages of pictures in folders beside the program. Reads them when it is made.
class InsertFaceController {
 public:
  InsertFaceController();

  std::vector<std::string> GetPackageTags() const;
  std::vector<std::string> GetFaceNamesWithPackageTag(const std::string& tag) const;
  std::vector<std::string> GetFacePaths(const std::string& tag) const;            // of the still pictures
  std::map<std::string, std::string> GetTooltips(const std::string& tag) const;   // by path
  std::string GetGifPath(const std::string& tag, const std::string& path) const;  // of the one that moves; "": none

 private:
  struct Package {
    std::vector<std::string> names;
    std::map<std::string, std::string> tooltips;
  };
  const std::string root_;
  std::map<std::string, Package> packages_;
};

// Answers the path of the chosen picture, and closes.
class InsertFaceWindow final : public WindowEx {
 public:
  InsertFaceWindow() { SetWindowId("InsertFaceWindow"); }
  void SetFaceController(std::shared_ptr<const InsertFaceController> faces) { faces_ = std::move(faces); }
  void SetFaceSelectedCallback(std::function<void(const std::string& path)> selected) {
    selected_ = std::move(selected);
  }
  bool ShowAt(WindowId owner, Point screen);  // false: use it no more

  std::string GetWindowClassName() const override { return "InsertFaceWindow"; }
  std::string GetSkinFolder() const override { return "insert_face_window"; }
  std::string GetSkinFile() const override { return "insert_face_window.xml"; }
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;
  void OnFocus(bool focused) override;

 private:
  void ShowPackage(const std::string& tag);
  void Choose(const std::string& path);

  std::shared_ptr<const InsertFaceController> faces_;
  std::function<void(const std::string&)> selected_;
};

}  // namespace ui
