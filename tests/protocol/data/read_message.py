"""What Python's reader finds in the message of a file, as JSON: the header, and each part with its content."""
import email
import email.policy
import json
import sys

with open(sys.argv[1], "rb") as file:
    message = email.message_from_bytes(file.read(), policy=email.policy.default)


def read_addresses(name):
    field = message[name]
    return [f"{a.display_name}|{a.addr_spec}" for a in field.addresses] if field else []


def leaves(part):
    if part.get_content_maintype() != "multipart":
        return [part]
    return [leaf for child in part.iter_parts() for leaf in leaves(child)]


parts = []
for part in leaves(message):
    content = part.get_payload(0).as_bytes() if part.is_multipart() else part.get_payload(decode=True)
    parts.append({
        "type": part.get_content_type(),
        "charset": part.get_content_charset() or "",
        "name": part.get_filename() or "",
        "disposition": part.get_content_disposition() or "",
        "id": (part["Content-ID"] or "").strip("<>"),
        "method": part.get_param("method") or "",
        "content": content.hex(),
    })
print(json.dumps({
    "subject": message["Subject"] or "",
    "from": read_addresses("From"),
    "to": read_addresses("To"),
    "cc": read_addresses("Cc"),
    "id": (message["Message-ID"] or "").strip("<>"),
    "date": str(int(message["Date"].datetime.timestamp())) if message["Date"] else "",
    "parts": parts,
    "defects": [type(defect).__name__ for part in message.walk() for defect in part.defects],
}))
