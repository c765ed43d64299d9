"""The files in which Zephyrine keeps its data, byte by byte."""
import base64
import pathlib
import sqlite3
import struct
import subprocess

BLOCK = 512
MAILBOX_NAMES = {1: "in", 2: "out", 3: "draft", 4: "sent", 5: "spam", 6: "deleted"}


def wide(text):
    return text.encode("utf-16-le")


def counted(text):
    return struct.pack("<i", len(wide(text)) // 2) + wide(text)


def write_config(path, values):
    path.parent.mkdir(parents=True, exist_ok=True)
    with sqlite3.connect(path) as database:
        database.execute("CREATE TABLE config (name TEXT, value TEXT)")
        database.executemany("INSERT INTO config VALUES (?,?)", values.items())
    database.close()


def encrypt_password(password, key):
    data = password.encode()
    data += bytes(-len(data) % 16)
    command = ["openssl", "enc", "-aes-128-cbc", "-nopad", "-K", key, "-iv", "0" * 32]
    return base64.b64encode(subprocess.run(command, input=data, capture_output=True, check=True).stdout).decode()


class Mailbox:
    """An index with an entry for each mail, and data files: the first one, then `_ext1` and so on."""

    def __init__(self, folder, number):
        name = MAILBOX_NAMES.get(number, f"custom_{number - 9}")
        self.data_path = folder / f"{name}.mbox"
        self.index = open(folder / f"{name}.indx", "wb")
        self.index.write(b"Index of a mailbox".ljust(128, b"\0"))
        self.files = [open(self.data_path, "wb")]

    def start_file(self):
        self.files.append(open(f"{self.data_path}_ext{len(self.files)}", "wb"))

    def leave_gap(self, size):
        """Nothing is written there, so a large one takes no room."""
        self.files[-1].seek(size, 1)

    def add(self, message, times, read=True, replied=False, forwarded=False, starred=False, uid="", **lies):
        """lies: what the entry says in place of the truth."""
        data = self.files[-1]
        position = data.tell() | len(self.files) - 1 << 56
        data.write(message)
        number = (self.index.tell() - 128) // BLOCK
        abstract = lies.get("abstract", message[:60])
        text = b"".join(wide(each) + b"\0\0" for each in ("subject", "from", lies.get("to", "to")))
        text += struct.pack("<i", lies.get("data_length", len(abstract))) + abstract
        if uid:
            text += wide(uid) + b"\0\0"
        needed = -(-(0x50 + len(text)) // BLOCK)
        flags = [read * 1 | replied * 2 | forwarded * 64, 0, lies.get("high_flags", 0)]
        entry = struct.pack(
            "<iiii?bBbBB QiIiIqIi BIB 12x", lies.get("id", number), 7, times[0], times[1], lies.get("deleted", False),
            lies.get("blocks", needed), 9, starred, 9, flags[0], lies.get("position", position),
            lies.get("size", len(message)), 0xffffffff, len(abstract), 0xffffffff,
            lies.get("stored", max(len(message), len(abstract))), 0xffffffff, lies.get("trailer", 1 if uid else 0),
            flags[2], 0xffffffff, flags[1])
        assert len(entry) == 0x50
        self.index.write((entry + text).ljust(needed * BLOCK, b"\0"))

    def close(self, index_cut=0, data_cut=0):
        for file, cut in (self.index, index_cut), (self.files[-1], data_cut):
            file.truncate(file.tell() - cut)
        for file in self.index, *self.files:
            file.close()


class AddressBook:
    """`Name: value` lines in a text file, and an index whose long items go on in further blocks."""
    MAGIC = bytes([0x10] * 7 + [0x11] * 6 + [0x53, 0x0D, 0x0A])

    def __init__(self, base):
        base.parent.mkdir(parents=True, exist_ok=True)
        self.index, self.text = open(f"{base}.indx", "wb"), open(f"{base}.mbox", "wb")
        self.index.write(b"Address book".ljust(BLOCK, b"\0"))

    def next_item(self):
        return self.index.tell() // BLOCK - 1

    def add(self, lines, name="", addresses="", flags=1, deleted=False, far_chain=None, **lies):
        """far_chain: contacts that lie between the item's first block and its others, each the arguments of `add`."""
        text = self.MAGIC + b"".join(f"{key}:{value}\r\n".encode("gbk") for key, value in lines)
        number, offset = self.next_item(), self.text.tell()
        self.text.write(text)
        texts = b"".join(wide(each) + b"\0\0" for each in (name, addresses, "third"))
        texts += lies.get("more", b"")
        room = BLOCK - 0x12
        rest = [texts[start:start + 488] for start in range(room, len(texts), 488)]
        first = number + 1 + len(far_chain or [])
        chain = len(rest) << 24 | first if rest else 0
        header = struct.pack("<i?IIiB", lies.get("id", number), deleted, offset, len(text), chain, flags)
        self.index.write((header + texts[:room]).ljust(BLOCK, lies.get("fill", b"\0")))
        for each in far_chain or []:
            self.add(**each)
        for place, part in enumerate(rest):
            following = first + place + 1 if place + 1 < len(rest) else -1
            header = struct.pack("<iIi12x", -1, lies.get("payload", len(part)), following)
            self.index.write(header + part.ljust(488, b"\0"))

    def close(self):
        self.index.close()
        self.text.close()


CALENDAR_TABLES = """
CREATE TABLE tb_catalog (id INTEGER, seq INTEGER, name TEXT, color INTEGER, def BOOLEAN);
CREATE TABLE tb_nocycle_schedule (id INTEGER, subject TEXT, allday BOOLEAN, start INTEGER, "end" INTEGER,
  catalog INTEGER, content TEXT, createtime INTEGER, modifytime INTEGER, refer INTEGER, reminders TEXT,
  bMeeting INTEGER, cal INTEGER);
CREATE TABLE tb_cycle_schedule (id INTEGER, subject TEXT, allday BOOLEAN, start INTEGER, "end" INTEGER,
  catalog INTEGER, content TEXT, createtime INTEGER, modifytime INTEGER, reminders TEXT, rate TEXT,
  lastingtime INTEGER, skiptime TEXT, bMeeting INTEGER, cal INTEGER);
CREATE TABLE tb_notify (id INTEGER, refer INTEGER, cycle INTEGER, notiref INTEGER, schdtime INTEGER, status INTEGER,
  remindtype INTEGER, timecnt INTEGER, nextremind INTEGER);
"""


def write_calendar(path, rows):
    """rows: of each table, dictionaries by column."""
    with sqlite3.connect(path) as database:
        database.executescript(CALENDAR_TABLES)
        for table, records in rows.items():
            for record in records:
                names = ",".join(f'"{name}"' for name in record)
                database.execute(f"INSERT INTO {table} ({names}) VALUES ({','.join('?' * len(record))})",
                                 list(record.values()))
    database.close()


def write_filters(folder, rules, blocked):
    """rules: (enabled, match mode, [(field, operator, texts)], [attributes of an action])."""
    data = struct.pack("<ii", 0x1234, len(rules))
    actions = ""
    for number, (enabled, mode, conditions, operations) in enumerate(rules, 1):
        data += struct.pack("<i?", number, enabled) + counted(f"规则{number}")
        data += struct.pack("<BBi", 1, mode, len(conditions))
        for field, operator, texts in conditions:
            data += struct.pack("<iiii", 0, field, operator, len(texts)) + b"".join(map(counted, texts))
        actions += f'<Excute Id="{number}" Order="{number}">'
        for operation in operations:
            actions += "<Rule " + " ".join(f'{name}="{value}"' for name, value in operation.items()) + "/>"
        actions += "</Excute>"
    (folder / "filtercon.bat").write_bytes(data)
    text = f'<?xml version="1.0" encoding="gb2312"?><Filter>{actions}</Filter>'
    (folder / "filterexc.xml").write_bytes(text.encode("gbk"))
    (folder / "black").write_bytes("".join(f"{each}\r\n" for each in blocked).encode())


def write_uidl(folder, lines):
    pathlib.Path(folder / "uidl").write_bytes(b"".join("&&".join(fields).encode() + b"\r\n" for fields in lines))
