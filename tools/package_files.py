#!/usr/bin/env python3
"""package_files.py BUILD FOLDER VERSION    lays out below FOLDER what an installation consists of

That is the client of BUILD and, from Debian's own packages, all that a bare desktop lacks, with the terms under which it
is given. Prints the files: first those that setup itself needs, the last of them Installer/qt.rcc.
"""
import os
import pathlib
import re
import shutil
import subprocess
import sys
import tempfile

LIBRARIES = pathlib.Path("/usr/lib/x86_64-linux-gnu")
# What belongs to the computer: its C and C++ libraries, and what goes with its graphics card.
SYSTEM = set("""libc6 libgcc-s1 libstdc++6 libgl1 libglvnd0 libglx0 libegl1 libgbm1 libdrm2 libglapi-mesa libglx-mesa0
                libegl-mesa0 libva2 libva-drm2 libva-x11-2""".split())
# Loaded by name, so nothing links to them.
LOADED = ["libcurl.so.4", "libsoftokn3.so", "libfreebl3.so", "libfreeblpriv3.so", "libnssckbi.so", "libcups.so.2"]
LOGINS = ["plain", "login", "crammd5", "digestmd5", "scram", "ntlm"]
PLUGINS = ["iconengines/*", "imageformats/*", "networkinformation/*", "platforminputcontexts/*", "platforms/libqxcb.so",
           "platforms/libqoffscreen.so", "platformthemes/*", "printsupport/*", "tls/*", "xcbglintegrations/*"]
# The engine's own texts, as the client speaks; it has English for everybody else.
LANGUAGES = ["zh-CN", "zh-TW", "en-US", "en-GB"]
# Setup draws windows, opens a dialog for folders, and lets one type.
SETUP = ["platforms/libqxcb.so", "platforminputcontexts/*", "platformthemes/*"]
PATHS = "[Paths]\nPrefix={}\nPlugins=plugins\nLibraryExecutables=libexec\nData=.\nTranslations=translations\n"
PROGRAM = "libexec/QtWebEngineProcess"


def run(*command):
    return subprocess.run(command, check=True, capture_output=True, text=True).stdout


def copy(source, target):
    target.parent.mkdir(parents=True, exist_ok=True)
    shutil.copy2(source, target)  # what a link leads to
    target.chmod(0o755 if os.access(source, os.X_OK) or ".so" in source.name else 0o644)
    return target


def read_owners():
    """The package of each file. Debian lists some below /lib, which leads to the same place."""
    owners = {}
    for entry in pathlib.Path("/var/lib/dpkg/info").glob("*.list"):
        package = entry.name.removesuffix(".list").split(":")[0]
        for name in entry.read_text().splitlines():
            owners["/usr" + name if name.startswith("/lib") else name] = package
    return owners


def needed(programs):
    """The libraries that these link, and those that they link."""
    found = {}
    for line in run("ldd", *map(str, programs)).splitlines():
        if line.endswith("not found"):
            sys.exit(f"Missing:{line}")
        if match := re.match(r"\t(\S+) => (/.+) \(0x", line):
            found[match[1]] = pathlib.Path(match[2])
    return found


def write_paths(target, prefix):
    """Where Qt finds its files, from the program's folder, as the resource that it asks first."""
    target.parent.mkdir(exist_ok=True)
    with tempfile.TemporaryDirectory() as folder:
        (pathlib.Path(folder) / "qt.conf").write_text(PATHS.format(prefix))
        (pathlib.Path(folder) / "qt.qrc").write_text(
            '<RCC><qresource prefix="/qt/etc"><file>qt.conf</file></qresource></RCC>')
        run("/usr/lib/qt6/libexec/rcc", "--binary", "--output", str(target), f"{folder}/qt.qrc")


def main():
    build, folder, version = pathlib.Path(sys.argv[1]), pathlib.Path(sys.argv[2]), sys.argv[3]
    home = folder / version
    qt, libraries = home / "qt", home / "lib"
    copy(build / "quorvane", folder / "quorvane")
    own = [copy(build / name, home / name) for name in ("libquorvane.so", "libquorvane_web.so")]
    for name in ("package.zip", "webui.zip", "NOTICES.txt", "quorvane.png"):
        copy(build / name, home / name)
    for name in ("data", "res"):
        shutil.copytree(build / name, home / name)

    sources = []  # of Debian, by path
    def take(source, target):
        sources.append(source)
        return copy(source, target)

    programs = [take(pathlib.Path("/usr/lib/qt6") / PROGRAM, qt / PROGRAM)]
    for name in PLUGINS:
        for plugin in sorted((LIBRARIES / "qt6").glob(f"plugins/{name}")):
            programs.append(take(plugin, qt / plugin.relative_to(LIBRARIES / "qt6")))
    for name in LOGINS:
        programs.append(take(LIBRARIES / f"sasl2/lib{name}.so", libraries / f"sasl2/lib{name}.so"))
    for name in LOADED:
        programs.append(take(LIBRARIES / name, libraries / name))
    for source in pathlib.Path("/usr/share/qt6/resources").iterdir():
        if "devtools" not in source.name:
            take(source, qt / "resources" / source.name)
    texts = pathlib.Path("/usr/share/qt6/translations")
    for source in [*texts.glob("qtbase_*"), *(texts / f"qtwebengine_locales/{name}.pak" for name in LANGUAGES)]:
        take(source, qt / "translations" / source.relative_to(texts))
    take(pathlib.Path("/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc"), qt / "fonts/NotoSansCJK-Regular.ttc")
    # Those of Debian alone: this computer may trust others.
    authorities = sorted(pathlib.Path("/usr/share/ca-certificates/mozilla").iterdir())
    sources.append(authorities[0])
    (home / "data/ca-certificates.crt").write_text("".join(path.read_text() for path in authorities))

    owners = read_owners()

    def take_libraries(of):
        taken = []
        for name, source in needed(of).items():
            if source.is_relative_to(build.absolute()) or owners[os.path.realpath(source)] in SYSTEM:
                continue
            taken.append(libraries / name)
            take(source, taken[-1])
            run("patchelf", "--remove-rpath", str(taken[-1]))  # what it needs lies beside it
        return taken

    plugins = [path for name in SETUP for path in (qt / "plugins").glob(name)]
    first = take_libraries([build / "setup", *plugins]) + plugins
    first += [*(qt / "fonts").iterdir(), *(qt / "translations").glob("qtbase_zh*"), home / "Installer/qt.rcc"]
    take_libraries(programs + [build / path.name for path in own])

    # What is loaded by its path, as plugins are, finds its libraries through the program.
    for path, way in [(folder / "quorvane", f"$ORIGIN/{version}/lib"), (qt / PROGRAM, "$ORIGIN/../../lib"),
                      (own[0], "$ORIGIN/lib"), (own[1], "$ORIGIN:$ORIGIN/lib")]:
        run("patchelf", "--force-rpath", "--set-rpath", way, str(path))
    (qt / "libexec/qt.conf").write_text(PATHS.format(".."))
    write_paths(home / "qt.rcc", f"{version}/qt")  # from the launcher
    write_paths(home / "Installer/qt.rcc", "../qt")
    for package in sorted({owners[os.path.realpath(source)] for source in sources}):
        copy(pathlib.Path(f"/usr/share/doc/{package}/copyright"), home / f"licences/{package}.txt")
    rest = sorted((path for path in folder.rglob("*") if path.is_file() and path not in first),
                  key=lambda path: (path.suffix, path.name))  # alike beside alike
    print(*(path.relative_to(folder.parent) for path in [*first, *rest]), sep="\n")


main()
