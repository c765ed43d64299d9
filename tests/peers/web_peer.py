#!/usr/bin/env python3
"""What the maker's services answer over HTTP, beside channel_peer.py, which plays those of the channel.

  web_peer.py --settings settings.json [--port N] [--certificate FILE --key FILE]

It enters its address into the settings, under "web_services", and prints it when it listens. The settings may say more
in "server": "mail_servers" has the servers of mail domains, "web" the answers of single paths: {"/path": any JSON}.

  POST /order {"path": "/path", "answer": any JSON or a text, "status": 500, "times": 2}     the next answers there
  GET /faults     what no good client would have asked, and GET /requests all of it

The code that comes by SMS is always 123456. channel_peer.py has the client ask for it: {"do": "ask_for_sms"}.
"""
import argparse
import base64
import http.server
import json
import os
import re
import ssl
import sys
import threading
import time
import urllib.parse
import xml.etree.ElementTree as xml
from xml.sax.saxutils import escape

from cryptography.hazmat.primitives import padding
from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes

from channel_peer import settings, signing

SMS_CODE = "123456"
MOBILE = "13800001234"
CHARACTERS = "的一是在不了有和人这中大为上个国我以要他时来用们生到作地于出就分对成会可主发年动同工也能下过子说产种面而方后多定行学法所民得经"


def seal(text, key):
    pad = padding.PKCS7(128).padder()
    cipher = Cipher(algorithms.AES(key), modes.ECB()).encryptor()
    return base64.b64encode(cipher.update(pad.update(text.encode()) + pad.finalize()) + cipher.finalize()).decode()


def unseal(text, key):
    pad = padding.PKCS7(128).unpadder()
    cipher = Cipher(algorithms.AES(key), modes.ECB()).decryptor()
    return (pad.update(cipher.update(base64.b64decode(text)) + cipher.finalize()) + pad.finalize()).decode()


def translate_html(html):
    def word(match):
        text = match[0]
        if text[0] in "<&":
            return text
        number = sum(ord(letter) * 31 ** place for place, letter in enumerate(text.lower()))
        return "".join(CHARACTERS[number // len(CHARACTERS) ** place % len(CHARACTERS)] for place in range(2))
    markup = r"<(style|script|title)\b.*?</\1\s*>|<!--.*?-->|<[^>]*>|&#?\w+;"
    return re.sub(markup + r"|[A-Za-z][A-Za-z'’]*", word, html, flags=re.S | re.I)


class Services:
    """Each function answers a path: a value that is written as JSON, or a text."""

    def __init__(self, values):
        self.values, self.own = values, values["server"]
        self.ordered, self.requests, self.faults = {}, [], []
        self.lock = threading.Lock()

    def expect(self, right, text):
        if not right:
            self.faults.append(text)
        return right

    def token(self, seed, table):
        return signing.request_token(seed, self.values["signing_tables"][table])

    def take_order(self, path):
        with self.lock:
            order = self.ordered.get(path)
            if order:
                order["times"] = order.get("times", 1) - 1
                if order["times"] <= 0:
                    del self.ordered[path]
            return order

    def find(self, path):
        known = {
            "/dfq.do": self.mail_servers,
            "/apptrack/confinfo/searchbyappid.do": self.client_configuration,
            "/apptrack/overseas/getConf.do": lambda _: {"code": 200, "data": {}},
            "/apptrack/qqcheck/getConf.do": lambda _: {"code": 200, "data": {"qqlogin": {"A": 1, "B": 0, "C": 0}}},
            "/quorvane/eu/check.do": lambda _: {"code": 200, "data": {"isEu": False}},
            "/appproxy/locate": self.proxies,
            "/qxclub/client/getCardInfo.do": self.membership,
            "/qxclub/client/checkOrQueryClub.do": self.membership,
            "/WebpageTranslatorXmlrpc": self.translate,
            "/smslogin/cmdsvr": self.free_sms,
            "/vipsms/fetchProductInfo.m": lambda _: {"code": 200, "mobile": MOBILE},
            "/vipsms/optlogin/getRandomCode.m": lambda _: {"code": 200},
            "/vipsms/optlogin/smsverify.m": lambda request: {"code": 200 if request.query("code") == SMS_CODE else 401},
        }
        answers = self.own.get("web", {})
        return (lambda _: answers[path]) if path in answers else known.get(path)

    def mail_servers(self, request):
        """Where the mails of a domain are; sealed with the token of the time that the client names."""
        domain = request.query("d")
        servers = self.own.get("mail_servers", {}).get(domain)
        if not servers and domain in self.values["mail_domains"]:
            servers = {"caldav": f"https://caldav.{domain}/", "carddav_p": f"https://carddav.{domain}/", "caldav_tag": 1,
                       "imap": {"server": f"imap.{domain}", "port": 993, "s_ssl": True, "count": 1},
                       "smtp": {"server": f"smtp.{domain}", "port": 465, "s_ssl": True, "count": 1}}
        answer = {"code": 200, "msg": servers} if servers else {"code": 404}
        return seal(json.dumps(answer), self.token(int(request.query("t")), 1)[:16].encode())

    def client_configuration(self, request):
        self.expect(request.query("appid") == "10", '"appid" is not 10')
        switch = {"useOAuth": True, "authType": 0}
        return {"code": 200, "conf": {"gmailOAuth": switch, "hotmailOAuth": switch, "serverConf": {}}}

    def proxies(self, request):
        asked = dict(urllib.parse.parse_qsl(request.body.decode()))
        seed, now = int(asked.get("seed_base", 0)), int(time.time())
        self.expect(asked.get("token") == self.token(seed, 0), "the list of proxies is asked for with a wrong token")
        if abs(seed - now) > 600:
            return {"status": 406, "utc": now, "ttl": 0}
        return {"status": 250, "ttl": 3600, "utc": now, "user": "", "pwd": "", "proxytype": 1, "ips": [], "logins": []}

    def membership(self, request):
        stamp = int(request.headers.get("X-QX-TIMESTAMP", 0))
        try:
            asked = json.loads(unseal(request.body.decode(), self.token(stamp, 1)[:16].encode()))
            self.expect(asked.get("appid") == 10, '"appid" of a membership is not 10')
        except ValueError:
            self.faults.append("the question for a membership cannot be opened")
        now = int(time.time())
        card = {"cardId": "1", "hasQuali": True, "expireTime": (now + 300 * 86400) * 1000, "type": 1, "valid": 1}
        data = [card] if "getCardInfo" in request.path else {"templates": 20, "classifyRules": 60, "aggregations": 60}
        request.answer_headers["X-QX-TIMESTAMP"] = str(now)
        return f'"{seal(json.dumps({"code": 200, "data": data}), self.token(now, 1)[:16].encode())}"'

    def translate(self, request):
        """As the real one: what is between the tags changes, and nothing else. Nobody would take it for Chinese."""
        texts = [value.text or "" for value in xml.fromstring(request.body).iterfind("params/param/value")]
        self.expect(request.query("keyform") == "tavik", "a translation is asked for without its key")
        values = [f"<value>{escape(translate_html(text))}</value>" for text in texts]
        value = values[0] if len(values) == 1 else f"<value><array><data>{''.join(values)}</data></array></value>"
        return f'<?xml version="1.0"?><methodResponse><params><param>{value}</param></params></methodResponse>'

    def free_sms(self, request):
        self.expect("BRLN_SESS=" in request.headers.get("Cookie", ""), "a code is asked for without a session")
        if request.query("cmd") == "getmobile":
            return {"code": 0, "mobile": MOBILE}
        if request.query("cmd") == "grenmocode":
            return {"code": 0, "number": int(SMS_CODE)}
        if request.query("cmd") == "vcode" and request.query("vcode") != SMS_CODE:
            return {"code": -2}
        if request.query("cmd") == "vcode" and not request.query("mo"):
            request.answer_headers["Set-Cookie"] = "SMSLOGIN_AUTH=1; Path=/"
        return {"code": 0}


class Handler(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"

    def log_message(self, *_):
        pass

    def query(self, name):
        return dict(urllib.parse.parse_qsl(urllib.parse.urlsplit(self.path).query)).get(name, "")

    def serve(self):
        services, self.answer_headers = self.server.services, {}
        self.body = self.rfile.read(int(self.headers.get("Content-Length", 0)))
        path = urllib.parse.urlsplit(self.path).path
        if path == "/order":
            order = json.loads(self.body)
            services.ordered[order["path"]] = order
            return self.send({})
        if path in ("/faults", "/requests"):
            return self.send(getattr(services, path[1:]))
        services.requests.append(self.path)
        order, function = services.take_order(path), services.find(path)
        if order:
            return self.send(order.get("answer", ""), order.get("status", 200))
        if not function:
            services.faults.append(f"no service has {path}")
            return self.send("", 404)
        try:
            self.send(function(self))
        except Exception as error:  # a request of a wrong shape must not end the others
            services.faults.append(f"{path}: {type(error).__name__}: {error}")
            self.send("", 500)

    do_GET = do_POST = serve

    def send(self, answer, status=200):
        data = (answer if isinstance(answer, str) else json.dumps(answer)).encode()
        self.send_response(status)
        for name, value in {**self.answer_headers, "Content-Length": str(len(data))}.items():
            self.send_header(name, value)
        self.end_headers()
        self.wfile.write(data)


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--settings", required=True, metavar="FILE")
    parser.add_argument("--port", type=int, default=0)
    parser.add_argument("--certificate", metavar="FILE")
    parser.add_argument("--key", metavar="FILE")
    options = parser.parse_args()
    values = settings.load(options.settings)
    server = http.server.ThreadingHTTPServer(("127.0.0.1", options.port), Handler, bind_and_activate=False)
    server.server_bind()
    server.services = Services(values)
    scheme = "http"
    if options.certificate:
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(options.certificate, options.key)
        server.socket = context.wrap_socket(server.socket, server_side=True)
        scheme = "https"
    address = f"{scheme}://localhost:{server.server_port}"
    paths = {"membership": "/qxclub/"}
    for name in ("mail_server_settings", "app_track", "client_api", "app_config", "proxy_locate", "membership",
                 "translation", "sms_free_mail", "sms_vip_mail", "sms_referrer"):
        values["web_services"][name] = address + paths.get(name, "")
    descriptor = os.open(options.settings + ".new", os.O_WRONLY | os.O_CREAT | os.O_TRUNC, 0o600)  # private keys
    with os.fdopen(descriptor, "w", encoding="utf-8") as file:
        json.dump(values, file, ensure_ascii=False, indent=1)
    os.replace(options.settings + ".new", options.settings)
    server.server_activate()
    print(address, flush=True)
    try:
        server.serve_forever()
    except KeyboardInterrupt:
        return 0


if __name__ == "__main__":
    sys.exit(main())
