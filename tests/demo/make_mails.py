#!/usr/bin/env python3
"""Writes sample mails for the demo: make_mails.py FOLDER ADDRESS

They lie in FOLDER/<mail folder>/, named "<time in seconds>-<number>.<flags>.eml", so that names sort by date.
"""
import base64
import itertools
import pathlib
import random
import struct
import sys
import time
import zlib
from email.message import EmailMessage
from email.utils import format_datetime, formataddr, make_msgid
from datetime import datetime, timedelta, timezone

random.seed(7)
target, user = pathlib.Path(sys.argv[1]), sys.argv[2]
now = datetime.now(timezone(timedelta(hours=8))).replace(microsecond=0)
ME = ("林晓", user)
PEOPLE = [("沈若兰", "shen.ruolan@example.com"), ("王磊", "wanglei@example.com"), ("Anna Keller", "anna@example.org"),
          ("Marta Rossi", "marta.rossi@example.net"), ("陈思远", "chen.siyuan@example.com"),
          ("Tom Baker", "tom.baker@example.org"), ("李娜", "lina@example.com"), ("Jonas Weber", "jonas@example.net")]
count = 0


def picture(width, height, colour):
    """A PNG with a soft slope of one colour."""
    rows = b"".join(b"\0" + bytes(min(255, c * (60 + 40 * x // width + 60 * y // height) // 110)
                                  for x in range(width) for c in colour) for y in range(height))

    def chunk(kind, data):
        return struct.pack(">I", len(data)) + kind + data + struct.pack(">I", zlib.crc32(kind + data))
    header = struct.pack(">IIBBBBB", width, height, 8, 2, 0, 0, 0)
    return b"\x89PNG\r\n\x1a\n" + chunk(b"IHDR", header) + chunk(b"IDAT", zlib.compress(rows, 9)) + chunk(b"IEND", b"")


def new_mail(sender, subject, when, to=None, cc=()):
    mail = EmailMessage()
    mail["From"] = formataddr(sender)
    mail["To"] = ", ".join(formataddr(p) for p in (to or [ME]))
    if cc:
        mail["Cc"] = ", ".join(formataddr(p) for p in cc)
    if subject:
        mail["Subject"] = subject
    mail["Date"] = format_datetime(when)
    mail["Message-ID"] = make_msgid(domain=sender[1].split("@")[1])
    return mail


def mailbox_name(text):
    """As IMAP servers write it: what is not ASCII in base64 of UTF-16."""
    out = ""
    for ascii_run, chars in itertools.groupby(text, lambda c: c < "\x7f"):
        run = "".join(chars)
        out += run if ascii_run else "&" + base64.b64encode(run.encode("utf-16-be")).decode().rstrip("=").replace("/", ",") + "-"
    return out


def put(mail, when, folder="INBOX", flags="S"):
    global count
    count += 1
    path = target / mailbox_name(folder)
    path.mkdir(parents=True, exist_ok=True)
    (path / f"{int(when.timestamp())}-{count:05}.{flags}.eml").write_bytes(mail.as_bytes().replace(b"\r\n", b"\n")
                                                                           .replace(b"\n", b"\r\n"))


def ago(days=0, hours=0, minutes=0):
    return now - timedelta(days=days, hours=hours, minutes=minutes)


SENTENCES = ["下周的评审改到周四上午十点，会议室不变。", "附件是修改后的方案，第三页的数字已经核对过。", "麻烦你看一下最后一段，语气是不是太正式了？",
             "收到，我下午回复你。", "The numbers for June are in, and they look better than we feared.",
             "Could you have a look at the second paragraph before it goes out?", "I'll be on the train until four, so mail is best.",
             "周末如果天气好，我们去湖边走走吧。", "Thanks a lot, that was exactly what I needed.", "合同已经寄出，快递单号稍后发给你。"]


def conversation(subject, people, length, end, folder="INBOX", unread=0):
    references, quote = [], ""
    for i in range(length):
        sender = people[i % len(people)]
        when = end - timedelta(hours=7 * (length - 1 - i), minutes=random.randrange(50))
        others = [p for p in people if p is not sender]
        mail = new_mail(sender, ("" if i == 0 else "Re: ") + subject, when, others)
        if references:
            mail["In-Reply-To"] = references[-1]
            mail["References"] = " ".join(references)
        references.append(mail["Message-ID"])
        text = "\n\n".join(random.sample(SENTENCES, 2 + i % 3))
        mail.set_content(text + "\n" + quote)
        html = "".join(f"<p>{line}</p>" for line in text.split("\n\n"))
        mail.add_alternative(f"<div style='font-family:sans-serif;font-size:14px'>{html}<blockquote style='border-left:"
                             f"2px solid #ccc;margin:0;padding-left:12px;color:#666'>{quote.replace(chr(10), '<br>')}"
                             "</blockquote></div>", subtype="html")
        quote = "\n" + f"{sender[0]}:\n" + "\n".join("> " + line for line in (text + quote).split("\n"))[:3000]
        mine = sender is ME
        put(mail, when, "Sent" if mine else folder, "S" if mine or i < length - unread else "")


def newsletter(name, address, when, flags):
    mail = new_mail((name, address), random.choice(["本周精选：十二本值得慢慢读的书", "Your week in photography",
                                                    "【会员日】全场低至五折，今晚结束", "The garden in August: what to plant now"]), when)
    mail["List-Unsubscribe"] = "<https://news.example.com/leave>"
    colour = random.choice([(88, 140, 220), (220, 140, 90), (110, 180, 130), (150, 120, 200)])
    cells = "".join(f"<td width='280' style='padding:10px;vertical-align:top'><img src='cid:pic{i}' width='260' height='150'>"
                    f"<h3 style='font:600 16px sans-serif;margin:8px 0'>{SENTENCES[i]}</h3><p style='font:13px/20px "
                    f"sans-serif;color:#555'>{SENTENCES[-i - 1]}</p></td>" for i in range(3))
    mail.set_content("在浏览器中查看: https://news.example.com/1")
    mail.add_alternative(f"<html><body style='margin:0;background:#f2f3f5'><table width='900' align='center' bgcolor='#ffffff' "
                         f"cellspacing='0'><tr><td colspan='3' style='background:rgb{colour};color:#fff;font:700 30px "
                         f"sans-serif;padding:34px'>{name}</td></tr><tr>{cells}</tr><tr><td colspan='3' align='center' "
                         "style='padding:24px'><a href='https://news.example.com/more' style='background:#1b74e8;color:#fff;"
                         "padding:12px 32px;border-radius:4px;text-decoration:none;font:14px sans-serif'>Read more</a>"
                         "<img src='https://track.example.com/open.gif' width='1' height='1'></td></tr></table></body></html>",
                         subtype="html")
    for i in range(3):
        shade = tuple(min(255, c + 25 * i) for c in colour)
        mail.get_payload()[1].add_related(picture(260, 150, shade), "image", "png", cid=f"<pic{i}>")
    put(mail, when, flags=flags)


conversation("季度评审的材料", [PEOPLE[0], ME, PEOPLE[1]], 6, ago(minutes=12), unread=1)
conversation("Trip to Lisbon in September", [PEOPLE[2], ME], 9, ago(hours=3), unread=2)
conversation("新版首页的文案", [PEOPLE[4], PEOPLE[6], ME], 30, ago(days=1), unread=1)
for i in range(14):
    people = random.sample(PEOPLE, 2) + [ME]
    conversation(random.choice(["预算表", "Lunch on Friday?", "打印机又坏了", "Draft of the report", "体检预约", "Keys for the flat",
                                "周会纪要", "Photos from the lake"]) + f" {i + 1}", people, 2 + i % 5, ago(days=2 + 3 * i))
for i in range(36):
    name, address = random.choice([("山海书店", "news@shanhai.example.com"), ("Frame & Light", "hello@frame.example.org"),
                                   ("Green Corner", "letter@green.example.net")])
    newsletter(name, address, ago(days=i * 2, hours=5), "" if i < 3 else "S")

mail = new_mail(PEOPLE[1], "合同与发票，请查收", ago(hours=1))
mail.set_content("你好，\n\n合同和六月的发票见附件。\n\n王磊")
mail.add_attachment(b"%PDF-1.4\n1 0 obj<</Type/Catalog>>endobj\ntrailer<</Root 1 0 R>>\n%%EOF\n" + b" " * 180000,
                    maintype="application", subtype="pdf", filename="合同（最终版）.pdf")
mail.add_attachment(b"PK\5\6" + b"\0" * 18, maintype="application", subtype="zip", filename="invoices-june.zip")
mail.add_attachment(picture(640, 420, (90, 160, 200)), maintype="image", subtype="png", filename="现场照片.png")
put(mail, ago(hours=1), flags="F")

mail = new_mail(PEOPLE[5], "", ago(hours=6))
mail.set_content("No subject, but dinner is at seven.")
put(mail, ago(hours=6), flags="")

many = [(f"同事{i}", f"colleague{i}@example.com") for i in range(40)]
mail = new_mail(PEOPLE[6], "关于国庆假期期间办公区域空调检修、门禁系统升级以及地下停车场临时封闭安排的通知（请各部门转发并在本周五之前确认已读）",
                ago(hours=9), [ME] + many[:25], many[25:])
mail.set_content("\n\n".join(SENTENCES))
put(mail, ago(hours=9), flags="")

begin = (datetime.now() + timedelta(days=2)).replace(hour=10, minute=0, second=0).astimezone()
mail = new_mail(PEOPLE[0], "邀请：产品路线图讨论", ago(hours=2))
mail.set_content(f"产品路线图讨论\n周{'一二三四五六日'[begin.weekday()]} 10:00")
calendar = "\r\n".join(["BEGIN:VCALENDAR", "VERSION:2.0", "PRODID:-//Example//Calendar//EN", "METHOD:REQUEST", "BEGIN:VEVENT",
                        "UID:roadmap-1@example.com", f"DTSTAMP:{now.astimezone(timezone.utc):%Y%m%dT%H%M%SZ}",
                        f"DTSTART:{begin.astimezone(timezone.utc):%Y%m%dT%H%M%SZ}",
                        f"DTEND:{(begin + timedelta(hours=1)).astimezone(timezone.utc):%Y%m%dT%H%M%SZ}",
                        "SUMMARY:产品路线图讨论", "LOCATION:三号会议室", "ORGANIZER;CN=沈若兰:mailto:shen.ruolan@example.com",
                        f"ATTENDEE;CN=林晓;PARTSTAT=NEEDS-ACTION;RSVP=TRUE:mailto:{user}", "END:VEVENT", "END:VCALENDAR", ""])
mail.add_alternative(calendar, subtype="calendar", params={"method": "REQUEST"})
put(mail, ago(hours=2), flags="")

for folder in ["Projects", "Projects/Lighthouse", "Projects/Lighthouse/发布", "Travel", "账单"]:
    for i in range(12):
        mail = new_mail(random.choice(PEOPLE), f"{folder.split('/')[-1]} {i + 1}", ago(days=5 * i + 1))
        mail.set_content("\n\n".join(random.sample(SENTENCES, 4)))
        put(mail, ago(days=5 * i + 1), folder, "S" if i else "")
draft = new_mail(ME, "给房东的信", ago(days=1), [PEOPLE[7]])
draft.set_content("您好，\n\n关于阳台的窗户……")
put(draft, ago(days=1), "Drafts", "DS")
print(count, "mails")
