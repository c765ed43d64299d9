"""Messages as such a client received and wrote them over the years, many in GBK without saying so."""
import email.utils

BEGIN = 1_420_000_000  # the end of 2014


def dated(seconds):
    return email.utils.formatdate(seconds).encode()


def build(subject, message_id="", sent=0, received=0, text="正文", parts=(), charset=b"gb2312"):
    """Times of 0: the message does not tell them. parts: (headers, content)."""
    lines = [b"From: " + "李伟".encode("gbk") + b" <li.wei@example.org>", b"To: <anna@example.org>",
             b"Subject: " + subject.encode("gbk"), b"MIME-Version: 1.0"]
    if received:
        lines.insert(0, b"Received: from a.example by b.example; " + dated(received))
    if sent:
        lines.append(b"Date: " + dated(sent))
    if message_id:
        lines.append(b"Message-ID: <" + message_id.encode() + b">")
    body = [b"Content-Type: text/plain; charset=" + charset, b"", text.encode("gbk")]
    if parts:
        lines.append(b'Content-Type: multipart/mixed; boundary="=part"')
        lines.append(b"")
        for part in [body] + [[*headers, b"", content] for headers, content in parts]:
            lines += [b"--=part", *part]
        lines.append(b"--=part--")
    else:
        lines += body
    return b"\r\n".join(lines) + b"\r\n"


def file_part(name, content=b"", outside=None):
    """outside: the path of the file that Zephyrine keeps elsewhere."""
    name = name.encode("gbk")
    headers = [b'Content-Type: application/octet-stream; name="' + name + b'"',
               b'Content-Disposition: attachment; filename="' + name + b'"']
    if outside is not None:
        headers.append(b'X-ZMIME-ATTACHMENT: size=7; path="' + outside.encode("gbk") + b'"')
    return headers, content
