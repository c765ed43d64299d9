#!/usr/bin/env python3
"""A mail provider that takes no password but on its own page: sign-in, consent, tokens that run out, a mail server's
question whose a token is. It plays both ways in which such logins end: a page of its own, and an address that no browser
opens.

  oauth_peer.py --settings settings.json --port N --plain-port N --certificate FILE --key FILE --user ADDRESS:PASSWORD…
                [--servers JSON] [--domain letterbox.example] [--name Letterbox]

It enters itself into the settings, under "oauth_providers". The pages are encrypted, on the first port; /token, /who
and /order are for programs of this computer, on the second.

  POST /order {"lifetime": 3600}              of the tokens from now on (seconds)
              {"expire": true}                all access tokens have run out
              {"revoke": ADDRESS}             the user takes the permission back
              {"grant": ADDRESS}              a permission without the page: {"refresh_token": …}
              {"add": "ADDRESS:PASSWORD"}     another user
              {"alias": [ALIAS, ADDRESS]}     both open the same mailbox
              {"slow": 3} {"status": 500}     how pages answer from now on
  GET /log                                    what was asked for: [["token", "refresh_token"], …]
"""
import argparse
import base64
import http.server
import json
import os
import secrets
import ssl
import sys
import threading
import time
import urllib.parse
from html import escape

STYLE = """<!doctype html><meta charset=utf-8><title>Letterbox</title><style>
body{font:16px 'Noto Sans CJK SC';background:#e2ddf3;color:#2b2350;margin:0;display:grid;place-items:center;height:100vh}
main{background:#fff;border-radius:18px;padding:28px 36px;width:300px}h1{font-size:22px;color:#5546b5;margin:0 0 12px}
input{box-sizing:border-box;width:100%;margin:8px 0;padding:10px 16px;border:1px solid #bdb6de;border-radius:22px;font:inherit}
button{width:100%;margin-top:8px;padding:11px;border:0;border-radius:22px;background:#5546b5;color:#fff;font:inherit}
button.no{background:#eee;color:#2b2350}.wrong{color:#b3261e}</style><main>"""


class Provider:
    def __init__(self, options):
        self.name, self.users = options.name, dict(user.split(":", 1) for user in options.user)
        self.owner = {user: user for user in self.users}  # of an alias
        self.clients = {}  # by its id: where its results go
        self.codes, self.access, self.refresh, self.sessions = {}, {}, {}, {}
        self.lifetime, self.slow, self.status, self.log = 3600, 0, 200, []
        self.lock = threading.Lock()

    def order(self, asked):
        for name in ("lifetime", "slow", "status"):
            setattr(self, name, asked.get(name, getattr(self, name)))
        if asked.get("expire"):
            self.access.clear()
        if "revoke" in asked:
            for tokens in (self.access, self.refresh):
                for token in [token for token, value in tokens.items() if self.owner[value[0]] == asked["revoke"]]:
                    del tokens[token]
        if "grant" in asked:
            token = secrets.token_urlsafe(24)
            self.refresh[token] = (asked["grant"],)
            return {"refresh_token": token}
        if "add" in asked:
            user, self.users[user] = asked["add"].split(":", 1)
            self.owner[user] = user
        if "alias" in asked:
            alias, address = asked["alias"]
            self.owner[alias], self.users[alias] = address, self.users[address]
        return {}

    def token(self, form):
        """What the relay asks for, with the secret that only it knows."""
        if form.get("client_id") not in self.clients or form.get("client_secret") != "letterbox secret":
            return 401, {"error": "invalid_client"}
        kind = "code" if form.get("grant_type") == "authorization_code" else "refresh_token"
        self.log.append(["token", kind])
        given = self.codes.pop(form.get("code"), None) if kind == "code" else self.refresh.get(form.get("refresh_token"))
        if not given or kind == "code" and form.get("redirect_uri") != given[1]:
            return 400, {"error": "invalid_grant", "error_description": "The permission is gone."}
        user, access = given[0], secrets.token_urlsafe(24)
        self.access[access] = (user, time.time() + self.lifetime)
        claims = base64.urlsafe_b64encode(json.dumps({"email": user}).encode()).decode().rstrip("=")
        answer = {"access_token": access, "expires_in": self.lifetime, "id_token": f"e30.{claims}."}
        if kind == "code":
            answer["refresh_token"] = secrets.token_urlsafe(24)
            self.refresh[answer["refresh_token"]] = (user,)
        return 200, answer

    def who(self, token):
        """What a mail server asks for."""
        user, end = self.access.get(token, ("", 0))
        self.log.append(["who", user if end > time.time() else ""])
        return 200, {"active": True, "username": self.owner[user]} if end > time.time() else {"active": False}


class Handler(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"

    def log_message(self, *_):
        pass

    def serve(self):
        provider = self.server.provider
        body = self.rfile.read(int(self.headers.get("Content-Length", 0))).decode()
        address = urllib.parse.urlsplit(self.path)
        asked = dict(urllib.parse.parse_qsl(address.query))
        if not self.server.encrypted:
            with provider.lock:
                if address.path == "/order":
                    return self.send_json(200, provider.order(json.loads(body)))
                if address.path == "/log":
                    return self.send_json(200, provider.log)
                if address.path == "/token":
                    return self.send_json(*provider.token(dict(urllib.parse.parse_qsl(body))))
                return self.send_json(*provider.who(asked.get("access_token", "")))
        time.sleep(provider.slow)
        if provider.status != 200:
            return self.send_page("", provider.status)
        form = dict(urllib.parse.parse_qsl(body))
        if address.path in ("/o/oauth2/auth", "/oauth20_authorize.srf"):
            return self.sign_in(asked, form)
        if address.path in ("/o/oauth2/consent", "/Consent/Update"):
            return self.consent(form)
        if address.path == "/o/oauth2/approval":
            return self.send_page("<h1>完成</h1><p>可以关闭这个页面。")
        return self.send_page("", 404)

    do_GET = do_POST = serve

    def sign_in(self, asked, form):
        provider = self.server.provider
        if asked.get("client_id") not in provider.clients or asked.get("response_type") != "code":
            return self.send_page("<h1>这个程序没有登记</h1>", 400)
        cookie = self.headers.get("Cookie", "").partition("login=")[2].partition(";")[0]
        user = provider.sessions.get(cookie)
        headers, wrong = {}, ""
        if not user and form:
            user = form.get("loginfmt", "")
            if provider.users.get(user) == form.get("passwd"):
                cookie = secrets.token_urlsafe(16)
                provider.sessions[cookie] = user
                headers["Set-Cookie"] = f"login={cookie}; Secure; HttpOnly; Path=/"
            else:
                user, wrong = None, "<p class=wrong id=wrong>密码不对"
        if not user:
            hint = escape(form.get("loginfmt") or asked.get("login_hint", ""), quote=True)
            focus = ("", "autofocus") if hint else ("autofocus", "")
            return self.send_page(
                f"<h1>{provider.name}</h1><b>登录后继续使用 Quorvane</b>{wrong}<form method=post>"
                f"<input name=loginfmt value='{hint}' placeholder=邮箱 {focus[0]}>"
                f"<input name=passwd type=password placeholder=密码 {focus[1]}><button id=next>下一步</button></form>")
        way = "/o/oauth2/consent" if self.path.startswith("/o/") else "/Consent/Update"
        fields = "".join(f"<input type=hidden name={name} value='{escape(asked.get(name, ''), quote=True)}'>"
                         for name in ("client_id", "redirect_uri", "state"))
        self.send_page(f"<h1>{provider.name}</h1><b>Quorvane 想收发 {escape(user)} 的邮件</b>"
                       f"<form method=post action={way}>{fields}<button id=yes name=answer value=yes>同意</button>"
                       "<button id=no class=no name=answer value=no>拒绝</button></form>", headers=headers)

    def consent(self, form):
        provider = self.server.provider
        user = provider.sessions.get(self.headers.get("Cookie", "").partition("login=")[2].partition(";")[0])
        if not user:
            return self.send_page("<h1>请重新登录</h1>", 403)
        result = "error=access_denied"
        if form.get("answer") == "yes":
            code = secrets.token_urlsafe(16)
            provider.codes[code] = (user, form.get("redirect_uri"))
            result = "code=" + code
        if form.get("state"):
            result = f"state={form['state']}&{result}"
        own = f"/o/oauth2/approval?response={urllib.parse.quote(result, safe='')}"
        self.send_page("", 302, {"Location": own if self.path.startswith("/o/") else f"{form['redirect_uri']}?{result}"})

    def send_page(self, text, status=200, headers=None):
        self.send(status, (STYLE + text).encode() if text else b"", "text/html; charset=utf-8", headers or {})

    def send_json(self, status, value):
        self.send(status, json.dumps(value).encode(), "application/json", {})

    def send(self, status, data, kind, headers):
        self.send_response(status)
        for name, value in {"Content-Type": kind, "Content-Length": str(len(data)), **headers}.items():
            self.send_header(name, value)
        self.end_headers()
        self.wfile.write(data)


def serve(provider, port, context=None):
    server = http.server.ThreadingHTTPServer(("127.0.0.1", port), Handler, bind_and_activate=False)
    server.provider, server.encrypted, server.daemon_threads = provider, bool(context), True
    server.server_bind()
    server.server_activate()
    if context:
        server.socket = context.wrap_socket(server.socket, server_side=True, do_handshake_on_connect=False)
    threading.Thread(target=server.serve_forever, daemon=True).start()


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    for name in ("settings", "certificate", "key"):
        parser.add_argument("--" + name, required=True, metavar="FILE")
    parser.add_argument("--port", type=int, required=True)
    parser.add_argument("--plain-port", type=int, required=True)
    parser.add_argument("--user", action="append", default=[])
    parser.add_argument("--servers", default="{}")
    parser.add_argument("--domain", default="letterbox.example")
    parser.add_argument("--name", default="Letterbox")
    options = parser.parse_args()
    with open(options.settings, encoding="utf-8") as file:
        values = json.load(file)
    provider = Provider(options)
    provider.clients = {client: kind for kind, client in values["oauth_clients"].items()}
    address = f"https://localhost:{options.port}"
    pages = {"google": "/o/oauth2/auth", "microsoft": "/oauth20_authorize.srf"}
    domains = {"google": [options.domain], "microsoft": ["other." + options.domain]}
    values["oauth_providers"] = {kind: {"name": options.name, "page": address + page, "domains": domains[kind],
                                        "servers": json.loads(options.servers)} for kind, page in pages.items()}
    descriptor = os.open(options.settings + ".new", os.O_WRONLY | os.O_CREAT | os.O_TRUNC, 0o600)  # private keys
    with os.fdopen(descriptor, "w", encoding="utf-8") as file:
        json.dump(values, file, ensure_ascii=False, indent=1)
    os.replace(options.settings + ".new", options.settings)
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    context.load_cert_chain(options.certificate, options.key)
    serve(provider, options.port, context)
    serve(provider, options.plain_port)
    threading.Event().wait()


if __name__ == "__main__":
    sys.exit(main())
