"""One account of Zephyrine, and beside it what must come out of it."""
import formats
import messages

FIXED = [(1, "收件箱"), (2, "发件箱"), (3, "草稿箱"), (4, "已发送"), (5, "垃圾邮件"), (6, "已删除邮件")]


PASSWORD = "Geheim 秘密"


class Account:
    def __init__(self, data, place, address, kind, key, folders=(), fixed_flags=1, **settings):
        """folders: (number, parent, flags, name), flags 1: on the server. kind: 1 the maker's, 2 POP3, 3 IMAP."""
        self.folder = data / place
        self.folder.mkdir(parents=True)
        self.address = address
        self.mails, self.boxes, self.tag = [], {}, 0
        folders = [(number, -1, fixed_flags, name) for number, name in FIXED] + list(folders)
        self.folders = {number: name for number, _, _, name in folders}
        values = {
            "account_type": kind, "account_mailaddr": address,
            "account_pass": formats.encrypt_password(PASSWORD, key), "contactset": 0, "popset": 0,
            "server_recv": "127.0.0.1", "port_recv": 9, "server_smtp": "127.0.0.1", "port_smtp": 9,
            "mboxs": "\r\n".join("\t".join(map(str, each)) for each in folders) + "\r\nno folder\r\n",
        } | settings
        formats.write_config(self.folder / "Account.cfg", {name: str(value) for name, value in values.items()})

    def box(self, number):
        if number not in self.boxes:
            self.boxes[number] = formats.Mailbox(self.folder, number)
        return self.boxes[number]

    def add(self, number, subject="关于合同和发票的讨论", comes="must", cut=0, parts=(), files=(), text="正文",
            message_id=None, sent=None, received=None, told=True, **entry):
        """files: names and contents that must be in the mail. told: the message says its times; else the index alone."""
        self.tag += 1
        subject = f"{subject} {self.address} {self.tag}."
        # Several have the same second, and newer ones lie before older ones.
        sent = sent or messages.BEGIN + (self.tag * 7919 % 1000) // 3 * 3600
        received = received or sent + 60
        message_id = f"{self.tag}.{self.address}" if message_id is None else message_id
        message = messages.build(subject, message_id, sent * told, received * told, text, parts)
        entry = {"read": self.tag % 3 > 0, "starred": self.tag % 5 == 0, "replied": self.tag % 7 == 0,
                 "forwarded": self.tag % 11 == 0} | entry
        self.box(number).add(message, entry.pop("times", (sent, received)), **entry)
        self.mails.append({
            "folder": number, "comes": comes, "subject": subject, "message_id": message_id, "sent": sent,
            "received": received, "unread": not entry["read"], "starred": entry["starred"],
            "replied": entry["replied"], "forwarded": entry["forwarded"], "text": text,
            "files": [{"name": name, "content": content.decode()} for name, content in files]})
        return self.mails[-1]

    def close(self, cuts=None):
        for number, box in self.boxes.items():
            box.close(**(cuts or {}).get(number, {}))

    def describe(self, kind, **more):
        return {"address": self.address, "kind": kind, "password": PASSWORD, "mails": self.mails,
                "folders": [{"number": number, "name": name} for number, name in self.folders.items()]} | more
