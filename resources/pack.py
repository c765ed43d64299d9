#!/usr/bin/env python3
"""pack.py ARCHIVE NAME=PATH...    packs files, and what stands below folders; a later folder may add to an earlier one."""
import os
import pathlib
import sys
import zipfile

archive, files = pathlib.Path(sys.argv[1]), {}
for argument in sys.argv[2:]:
    name, _, folder = argument.partition("=")
    if pathlib.Path(folder).is_file():
        files[name] = pathlib.Path(folder)
    for path in pathlib.Path(folder).rglob("*"):
        if path.is_file():
            files[f"{name}/{path.relative_to(folder).as_posix()}"] = path

# The client looks for the folder of a skin by its own entry.
folders = {f"{parent.as_posix()}/" for name in files for parent in pathlib.PurePosixPath(name).parents if parent.name}
new = archive.with_suffix(".new")
with zipfile.ZipFile(new, "w", zipfile.ZIP_DEFLATED, compresslevel=6) as package:
    for name in sorted(folders | files.keys()):
        entry = zipfile.ZipInfo(name)
        entry.compress_type = zipfile.ZIP_DEFLATED if name in files else zipfile.ZIP_STORED
        package.writestr(entry, files[name].read_bytes() if name in files else b"")
os.replace(new, archive)
