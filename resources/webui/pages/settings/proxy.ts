import { el } from "../../common/dom";
import { button, choice, send } from "./rows";
import type { Proxy, Settings } from "./types";

const kinds = ["", "http", "socks4", "socks5"] as const;

export function proxySection(settings: Settings): HTMLElement[] {
  const known = settings.proxySetting;
  const stored = (type: number): Proxy => ({
    server: "",
    port: 0,
    username: "",
    password: "",
    ...(type ? known[kinds[type] as "http"] : {}),
    type,
  });
  const box = el("div.card");
  const draw = (proxy: Proxy) => {
    const answer = el("span", { className: "hint", role: "status" });
    const say = (text: string, kind = "hint") => Object.assign(answer, { textContent: text, className: kind });
    const field = (label: string, name: "server" | "port" | "username" | "password", more: object = {}) => {
      const input = el("input", { className: "f", name: `proxy ${name}`, value: String(proxy[name] || ""), ...more });
      input.oninput = () => {
        if (name === "port") proxy.port = Number(input.value) || 0;
        else proxy[name] = input.value;
        input.classList.remove("wrong");
        say("");
      };
      return el("label", null, el("span", null, label), input);
    };
    const complete = () => {
      if (!proxy.type) return true;
      const wrong = [!proxy.server.trim() && "server", !(proxy.port > 0 && proxy.port < 65536) && "port"].filter(
        Boolean,
      );
      for (const name of wrong) box.querySelector(`[name="proxy ${name}"]`)!.classList.add("wrong");
      if (wrong.length) say("还缺服务器或端口", "wrongtext");
      return !wrong.length;
    };
    const test = button("测试", async () => {
      if (!complete()) return;
      test.disabled = true;
      say("正在测试");
      const code = await send("proxyTest", proxy).catch(() => "-1");
      test.disabled = false;
      if (code === "0") say("可以使用");
      else say(code === "" ? "" : "连不上这个代理，检查地址和密码", "wrongtext");
    });
    const apply = button("应用", async () => {
      if (!complete()) return;
      const done = await send("proxyApply", proxy).then(
        () => true,
        () => false,
      );
      if (!done) return say("没有保存", "wrongtext");
      known.appliedProxy = proxy.type;
      if (proxy.type) known[kinds[proxy.type] as "http"] = { ...proxy };
      say(proxy.type ? "已应用" : "已停用代理");
    });
    apply.className = "b small main";
    box.replaceChildren(
      el(
        "div.fields",
        null,
        el(
          "label",
          null,
          el("span", null, "类型"),
          choice(
            "proxy type",
            [
              [0, "不使用代理"],
              [1, "HTTP"],
              [2, "SOCKS4"],
              [3, "SOCKS5"],
            ],
            proxy.type,
            type => {
              draw(stored(type));
              box.querySelector("select")!.focus();
            },
          ),
        ),
        el("span"),
        ...(proxy.type
          ? [
              field("服务器", "server"),
              field("端口", "port", { inputMode: "numeric", maxLength: 5 }),
              field("用户名", "username"),
              field("密码", "password", { type: "password" }),
            ]
          : []),
        el("div.tools", null, proxy.type ? test : null, apply, answer),
      ),
    );
  };
  draw(stored(known.appliedProxy));
  return [box];
}
