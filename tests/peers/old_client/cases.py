"""What people have in such folders, and what a damaged disk, a stranger or a foreign program made of it."""
import time

import formats
from account import Account
from messages import BEGIN, file_part

SECRET = "none of the sender's business"
FOUR_GIGABYTES = 4 << 30


def add_attachments(account, data):
    """Zephyrine keeps large files beside the mailbox; strangers can name files, too."""
    contents = {"报告.pdf": "a report", "plan.txt": "a plan", "photo.jpg": "a photo"}
    for folder, name in zip(("attachment", "attaches", "attachment"), contents):
        (account.folder / folder).mkdir(exist_ok=True)
        (account.folder / folder / name).write_text(contents[name])
    near = account.folder.relative_to(data).as_posix().replace("/", "\\")
    for path, name in [("\\attachment\\报告.pdf", "报告.pdf"), (f"\\{near}\\attaches\\plan.txt", "plan.txt"),
                       (f"C:\\Zephyrine\\{near}\\attachment\\photo.jpg", "photo.jpg")]:
        account.add(1, parts=[file_part(name, outside=path)], files=[(name, contents[name].encode())])

    outside = data.with_name(data.name + ".private")
    outside.mkdir(exist_ok=True)
    (outside / "diary.txt").write_text(SECRET)
    (data / "notes.txt").write_text(SECRET)
    (account.folder / "attachment" / "link.txt").symlink_to(outside / "diary.txt")
    for path in (f"{outside}/diary.txt", f"..\\..\\..\\{outside.name}\\diary.txt", "/etc/passwd", "Account.cfg",
                 f"attachment\\..\\..\\..\\..\\{outside.name}\\diary.txt", "..\\..\\notes.txt", "\\notes.txt",
                 "\\attachment\\link.txt", f"file://{outside}/diary.txt", "\\\\127.0.0.1\\share\\diary.txt"):
        account.add(1, parts=[file_part("gift.txt", outside=path)], files=[("gift.txt", b"")])


def fill_pop(data, key):
    """Many folders, files above 4 GB, and all that people keep beside their mails."""
    folders = [(10, -1, 0, "项目"), (11, -1, 0, "项目"), (12, 10, 0, "合同"), (13, -1, 0, ""), (14, 15, 0, "甲"),
               (15, 14, 0, "乙"), (16, 99, 0, "孤儿"), (17, -1, 0, "收/发")]
    account = Account(data, "mail/anna", "anna@example.org", 2, key, folders, fixed_flags=0)
    account.add(1, message_id="both@example.org")
    account.add(4, message_id="both@example.org", subject="Re: 讨论")
    for _ in range(210):
        account.add(1)
    account.add(1, deleted=True, comes="never")
    account.add(1, told=False)
    account.add(1, told=False, message_id="")
    account.add(1, message_id="")
    account.add(1, times=(5, 6))  # the message knows it better
    add_attachments(account, data)
    account.box(1).leave_gap(FOUR_GIGABYTES)
    account.add(1, subject="Behind 4 GB")
    account.box(1).start_file()
    account.add(1, subject="In the second file")
    account.box(1).leave_gap(FOUR_GIGABYTES)
    account.add(1, subject="Behind 4 GB of the second file", parts=[file_part("报表.txt", b"small")],
                files=[("报表.txt", b"small")])
    for number in (2, 3, 4, 5, 6, 10, 11, 12, 13, 14, 15, 16, 17):
        account.add(number)
        account.add(number)
    formats.write_uidl(account.folder, [("uid1", "x", "D1"), ("uid2", "x", "D2", "uid2b"), ("uid3", "x", "D4"),
                                        ("uid4", "x", "D1", "", ""), ("", "x", "D1")])
    account.close()
    return account.describe("pop", uids=["uid1", "uid2", "uid2b"], rules=add_rules(account),
                            contacts=add_contacts(account))


def fill_imap(data, key):
    """Its folder is named without a separator. Some of its folders are only here."""
    folders = [(10, -1, 1, "Q&A 工作"), (11, -1, 0, "Q&A 工作"), (12, 77, 1, "重名"), (13, -1, 1, "重名"),
               (14, 10, 1, "下级"), (15, -1, 0, "Inbox")]
    account = Account(data, "bo", "bo@example.net", 3, key, folders)
    for number in (1, 4, 6, 10, 12, 13, 14):
        for _ in range(3):
            account.add(number, uid=str(1000 + account.tag))
    account.add(1, uid="999", high_flags=2, comes="never")  # Zephyrine has not fetched its text
    for number, count in ((11, 230), (15, 3)):
        for _ in range(count):
            account.add(number)
    account.close()
    return account.describe("imap")


def fill_maker(data, key):
    folders = [(10, -1, 1, "旅行"), (11, 10, 1, "照片"), (12, -1, 1, "收件箱"), (13, -1, 1, "旅行")]
    account = Account(data, "mail/Chen", "chen@ostrel.example", 1, key, folders)
    for number in (1, 2, 3, 4, 5, 6, 10, 11, 12, 13):
        account.add(number, uid=f"web{account.tag}")
        account.add(number)
    formats.write_uidl(account.folder, [("w1", "x", "D4", "web0"), ("w2", "x", "D3", "web2")])
    account.close()
    return account.describe("webmail", uids={"w1": "web0"})


def fill_enterprise(data, key):
    """No setting names the servers of its service."""
    account = Account(data, "mail/dora", "dora@firm.example", 1, key, [(10, -1, 0, "档案")])
    for number in (1, 4, 10):
        account.add(number)
        account.add(number)
    account.close()
    return account.describe("imap")


def fill_damaged(data, key):
    account = Account(data, "mail/fritz", "fritz@example.org", 2, key, [(number, -1, 0, f"坏{number}")
                                                                      for number in range(10, 16)])
    lies = [{"id": 12345}, {"blocks": 0}, {"blocks": -3}, {"trailer": 2}, {"data_length": -5}, {"size": 600 << 20},
            {"data_length": 1 << 30}, {"position": 1 << 45}, {"position": 9 << 56}, {"size": -1}, {"stored": 0},
            {"to": "x" * 100, "blocks": 1, "abstract": b"y" * 600}]
    for lie in lies:
        account.add(1)
        account.add(1, comes="may" if "position" in lie else "must", **lie)
    account.add(1, blocks=3, subject="Claims the places of the next two")
    for _ in range(5):
        account.add(1)
    for number in (10, 11):
        for _ in range(3):
            account.add(number)
        account.add(number, comes="may")
    account.add(12)
    account.add(13)
    plain = {"read": True, "starred": False, "replied": False, "forwarded": False}  # the index alone tells such marks
    for gap in (0, 700, FOUR_GIGABYTES, 0):
        account.add(14, subject="Its entry was cut off", **plain)
        account.box(14).leave_gap(gap)
    for _ in range(5):
        account.add(15, subject="Lies beside a hole in the index", **plain)
    account.close({10: {"index_cut": 300}, 11: {"data_cut": 50}, 14: {"index_cut": 3 * formats.BLOCK}})
    with open(account.folder / "custom_6.indx", "r+b") as index:
        index.seek(128 + formats.BLOCK)
        index.write(bytes(2 * formats.BLOCK))
    (account.folder / "custom_3.indx").write_bytes(b"short")
    (account.folder / "custom_4.mbox").unlink()
    for mail in account.mails:
        if mail["folder"] in (12, 13):
            mail["comes"] = "may"
    (account.folder / "filtercon.bat").write_bytes(b"\x34\x12\0\0\xff\xff\xff\x7f")
    (account.folder / "filterexc.xml").write_bytes(b"<")
    (account.folder / "address.indx").write_bytes(b"")
    (account.folder / "address.mbox").write_bytes(b"")
    return account.describe("pop")


def add_rules(account):
    """In a rule: [sender, receiver or subject; whether it must be there; text], [what is done; with what]."""
    sender, receiver, subject, body, anything = 1, 2, 3, 5, 0
    has, lacks, unknown, equals = 0, 3, 4, 6
    move, delete, star = {"RuleType": 0, "nParam2": 12}, {"RuleType": 7}, {"RuleType": 3}
    read = {"RuleType": 8, "nParam1": 1}
    forward = [{"RuleType": 2, "csParam": f"{each}@example.org"} for each in "ab"]
    rules = [
        (True, 0, [(subject, has, ["发票"])], [move]),
        (True, 0, [(subject, lacks, ["内部"]), (receiver, 1, ["team@example.org"])], [read, star]),
        (True, 1, [(sender, has, ["boss@example.org"]), (subject, has, ["urgent"])], forward),
        (False, 0, [(subject, has, ["switched off"])], [read]),
        # None of these may ever hit more than it did.
        (True, 0, [(subject, has, ["alpha"]), (body, has, ["beta"])], [delete]),
        (True, 0, [(subject, has, ["gamma"]), (sender, unknown, ["delta"])], [delete]),
        (True, 0, [(anything, lacks, ["epsilon"])], [delete]),
        (True, 0, [(subject, has, ["zeta"]), (anything, has, ["eta"])], [delete]),
        (True, 0, [(subject, has, ["theta"])], [{"RuleType": 0, "nParam2": 55}]),
        (True, 0, [(sender, equals, ["iota"])], [delete]),
        (True, 0, [(subject, has, ["kappa", "lambda"])], [delete]),
    ]
    formats.write_filters(account.folder, rules, ["spam@bad.example", "no address"])
    forwards = [[[where, 0, text]] for where, text in ((sender, "boss@example.org"), (subject, "urgent"))]
    return {
        "active": [
            {"if": [[subject, 0, "发票"]], "do": [["move", "12"]]},
            {"if": [[receiver, 0, "team@example.org"], [subject, 1, "内部"]], "do": [["read", ""], ["star", ""]]},
            *({"if": each, "do": [["forward", f"{name}@example.org"]]} for each in forwards for name in "ab"),
            {"if": [[sender, 0, "spam@bad.example"]], "do": [["delete", ""], ["read", ""]]},
        ],
        "may_be_active": [{"if": [[subject, 0, "eta"], [subject, 0, "zeta"]], "do": [["delete", ""]]}],
        "switched_off": ["switched off", "alpha", "gamma", "epsilon", "theta", "iota", "kappa", "lambda"],
    }


def add_contacts(account):
    book = formats.AddressBook(account.folder / "address")
    book.add([("Name", "张三"), ("NickName", "老张"), ("Emails", "zhang@example.org,san@example.org"),
              ("Mobile", "13800000000"), ("Company", "某公司"), ("HomePage", "http://zhang.example:80/a"),
              ("BackInfo", "第一行"), ("BackInfo", "第二行")], "张三", "zhang@example.org")
    between = [{"lines": [("Name", f"中间{number}"), ("Emails", f"between{number}@example.org")]} for number in (1, 2)]
    book.add([("Name", "Long"), ("Emails", "long@example.org")], "Long", ",".join(["long@example.org"] * 40),
             far_chain=between)
    book.add([("Name", "朋友"), ("Members", "0 -1 2 99999 -2147483648 x")], "朋友")
    book.add([("Name", "朋友"), ("Members", "1")], "朋友")
    book.add([("Name", "Deleted"), ("Emails", "deleted@example.org")], deleted=True)
    book.add([("Name", "seen"), ("Emails", "seen@example.org")], "seen", "seen@example.org", flags=0)
    book.add([("Name", "Wrong"), ("Emails", "wrong@example.org")], id=999)
    book.add([("Name", "Endless"), ("Emails", "endless@example.org")], "Endless", "e," * 300, payload=1 << 30)
    book.add([("Name", "王五"), ("Emails", "wang@example.org")], "王五", "wang@example.org", flags=0)
    book.close()
    return {
        "must": [
            {"name": "张三(老张)", "emails": ["zhang@example.org", "san@example.org"],
             "texts": ["13800000000", "某公司", "http://zhang.example:80/a", "第一行", "第二行"]},
            *({"name": name, "emails": [address], "texts": []} for name, address in [
                ("Long", "long@example.org"), ("中间1", "between1@example.org"), ("中间2", "between2@example.org"),
                ("王五", "wang@example.org")])],
        "may": ["Endless"],
        "groups": [{"name": "朋友", "members": ["张三(老张)", "中间1"]}, {"name": "朋友1", "members": ["Long"]}],
    }


def fill_common_contacts(data):
    book = formats.AddressBook(data / "address" / "common")
    book.add([("Name", "共同"), ("Emails", "common@example.org")], "共同", "common@example.org")
    book.close()
    return {"must": [{"name": "共同", "emails": ["common@example.org"], "texts": []}], "may": [], "groups": []}


def fill_calendar(data):
    def at(*moment):
        return int(time.mktime((*moment, *[0] * (6 - len(moment)), 0, 0, -1)))

    def local(moment):
        return time.strftime("%Y%m%dT%H%M%S", time.localtime(moment))

    common = {"createtime": BEGIN, "modifytime": BEGIN, "bMeeting": 0, "cal": 0, "allday": 0, "reminders": "",
              "catalog": 1, "content": "带上合同"}
    single = [{"id": 1, "subject": "牙医", "start": at(2031, 3, 5, 9), "end": at(2031, 3, 5, 10), "reminders": "1,2"},
              {"id": 2, "subject": "Holiday", "start": at(2031, 5, 1), "end": at(2031, 5, 2, 23, 59), "allday": 1,
               "catalog": 2},
              {"id": 3, "subject": "Meeting", "start": at(2031, 3, 6, 9), "end": at(2031, 3, 6, 10), "bMeeting": 1}]
    hour = {"lastingtime": 3600, "end": 0, "skiptime": ""}
    until, skipped = at(2031, 12, 31, 23, 59, 59), at(2031, 3, 19, 8)
    repeated = [
        hour | {"id": 1, "subject": "周会", "start": at(2031, 3, 5, 8), "rate": "4", "end": until,
                "skiptime": str(skipped), "reminders": "3;9"},
        hour | {"id": 2, "subject": "Rent", "start": at(2031, 1, 31, 8), "rate": "2"},
        hour | {"id": 3, "subject": "Birthday", "start": at(2031, 7, 7), "rate": "1", "allday": 1,
                "lastingtime": 86340},
        hour | {"id": 4, "subject": "Pills", "start": at(2031, 3, 1, 7), "rate": "3", "catalog": 2},
        hour | {"id": 5, "subject": "Strange", "start": at(2031, 3, 1, 7), "rate": "77"}]
    reminders = [{"id": 1, "refer": 1, "cycle": 0, "remindtype": 1, "timecnt": 900},
                 {"id": 2, "refer": 1, "cycle": 0, "remindtype": 2, "timecnt": 60},
                 {"id": 3, "refer": 1, "cycle": 1, "remindtype": 1, "timecnt": 300},
                 {"id": 9, "refer": 1, "cycle": 3, "remindtype": 1, "timecnt": 7}]
    formats.write_calendar(data / "schd.sdb", {
        "tb_catalog": [{"id": 1, "seq": 1, "name": "工作", "color": 0xff3366cc, "def": 1},
                       {"id": 2, "seq": 2, "name": "Home", "color": 0xffcc6633, "def": 0}],
        "tb_nocycle_schedule": [common | each for each in single],
        "tb_cycle_schedule": [common | each for each in repeated], "tb_notify": reminders})

    def event(name, calendar, start, end, rule="", alarms=(), skips=(), all_day=False):
        return {"name": name, "calendar": calendar, "start": start, "end": end, "rule": rule, "alarms": alarms,
                "skips": skips, "all_day": all_day}

    day = 86400
    return [
        event("牙医", "工作", at(2031, 3, 5, 9), at(2031, 3, 5, 10), alarms=[-900, 60]),
        event("Holiday", "Home", at(2031, 5, 1), at(2031, 5, 3), all_day=True),
        event("周会", "工作", at(2031, 3, 5, 8), at(2031, 3, 5, 9), "FREQ=WEEKLY;BYDAY=WE;UNTIL=" + local(until), [-300],
              [time.strftime("%Y%m%dT%H%M%SZ", time.gmtime(skipped))]),
        event("Rent", "工作", at(2031, 1, 31, 8), at(2031, 1, 31, 9), "FREQ=MONTHLY;BYMONTHDAY=31"),
        event("Birthday", "工作", at(2031, 7, 7), at(2031, 7, 7) + day, "FREQ=YEARLY", all_day=True),
        event("Pills", "Home", at(2031, 3, 1, 7), at(2031, 3, 1, 8), "FREQ=DAILY"),
    ]
