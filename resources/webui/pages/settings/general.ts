import { el } from "../../common/dom";
import { button, card, choice, link, offers, request, row, send, toggle } from "./rows";
import type { Settings } from "./types";

function flag(settings: Settings, name: string, text: string, note?: string): HTMLElement {
  return toggle(
    name,
    text,
    settings[name] === true,
    async on => {
      await send(name, on);
      settings[name] = on;
    },
    note,
  );
}

export function generalSection(settings: Settings): HTMLElement[] {
  const leave = (quit: boolean, text: string) => {
    const input = el("input", {
      type: "radio",
      name: "quit",
      value: String(quit),
      checked: settings.quitApp === quit,
      onchange: () => {
        settings.quitApp = quit;
        request("quitapp", quit);
      },
    });
    return el("label.c", null, input, text);
  };
  const standard: HTMLElement = toggle(
    "defaultClient",
    "设为默认邮件客户端",
    settings.defaultClient === true,
    async on => {
      if (!on) {
        standard.querySelector("small")!.textContent = "要换成其他程序，请在那个程序里设为默认";
        throw new Error("only another program can take this over");
      }
      await send("defaultClient", true);
      settings.defaultClient = true;
    },
    "点击网页里的邮箱地址时，用 Quorvane 写信",
  );
  return [
    card(
      standard,
      flag(settings, "autoRun", "开机时自动启动"),
      el(
        "div.row",
        null,
        el("span.words", null, "关闭主窗口时"),
        el("span.end", null, leave(false, "留在后台收信"), leave(true, "退出程序")),
      ),
    ),
    card(
      flag(settings, "setSession", "合并往来邮件", "同一主题的来信和回信显示为一行"),
      flag(settings, "setPromotion", "聚合推广邮件", "推广邮件收在一起，不打扰其他来信"),
      flag(settings, "showSenderPhoto", "显示发件人头像"),
      row(
        "聚合",
        "把同一发件人或同一主题的邮件收成一行",
        button("管理", () => request("setMailManageRules", "")),
      ),
      row(
        "回复和转发的主题前缀",
        null,
        choice(
          "choosePrefixLan",
          [
            [0, "跟随来信"],
            [1, "中文（回复、转发）"],
            [2, "英文（Re、Fw）"],
          ],
          settings.choosePrefixLan,
          value => request("choosePrefixLan", value),
        ),
      ),
    ),
    card(
      row(
        "显示比例",
        "重新启动后生效",
        choice(
          "customDpi",
          [
            [0, "跟随系统"],
            ...[100, 125, 150, 175, 200].map((value): [number, string] => [value, `${value}%`]),
          ],
          settings.customDpi,
          value => request("customDpi", value),
        ),
      ),
      flag(settings, "enableGPU", "用显卡加速显示", "重新启动后生效"),
      row(
        "导入邮件",
        "从这台电脑上的其他邮件数据",
        button("Quorvane", () => request("importMail", { type: "Quorvane" })),
        offers("importMail Zephyrvane") && button("Zephyrine", () => request("importMail", { type: "Zephyrvane" })),
      ),
      offers("selectPerformane") &&
        row(
          "优化数据",
          "邮件很多、搜索变慢时有用",
          button("优化", () => request("selectPerformane")),
        ),
    ),
  ];
}

export function noticeSection(settings: Settings): HTMLElement[] {
  return [
    card(
      flag(settings, "popupWindow", "收到新邮件时弹出提醒"),
      flag(settings, "briefNotification", "提醒里不显示主题", "旁边有人时更安心"),
      flag(settings, "playAudio", "播放提示音"),
      row(
        "提醒哪些文件夹",
        null,
        button("选择", () => request("setRemindMailbox")),
      ),
    ),
  ];
}

export function lockSection(settings: Settings): HTMLElement[] {
  if (!offers("openSafeLock")) return [];
  return [
    settings.safeLock
      ? card(
          row(
            "安全锁已开启",
            "点主窗口左下角的锁，可以马上锁屏",
            link("更改锁屏密码", () => request("modifySafeLockPass")),
            button("关闭", () => request("closeSafeLock")),
          ),
        )
      : card(
          row(
            "安全锁",
            "离开电脑时锁住 Quorvane，回来用锁屏密码打开",
            button("开启", () => request("openSafeLock")),
          ),
        ),
  ];
}

export function placeSection(settings: Settings): HTMLElement[] {
  const { relocationPath } = settings;
  return [
    card(
      row(
        "邮件数据的位置",
        relocationPath === undefined ? null : relocationPath || "在几个不同的文件夹里",
        offers("selectRelocationPath") && button("更改", () => request("selectRelocationPath", true)),
      ),
    ),
  ];
}

export function aboutSection(settings: Settings): HTMLElement[] {
  return [
    card(
      row(
        "Quorvane",
        `${settings.version}　${settings.copyright}`,
        offers("privacyPolicy") && link("隐私政策", () => request("privacyPolicy")),
        offers("checkVersion") && button("检查更新", () => request("checkVersion")),
      ),
    ),
  ];
}
