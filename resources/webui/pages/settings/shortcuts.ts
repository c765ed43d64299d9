import { askJson } from "../../common/bridge";
import { el } from "../../common/dom";
import { button, card, request, row, words } from "./rows";
import type { Settings, Shortcut } from "./types";

const names: [string, string][] = [
  ["showMainWindow", "显示主窗口"],
  ["screenshot", "截屏"],
  ["writeMail", "写邮件"],
  ["recvMail", "收取邮件"],
  ["reply", "回复"],
  ["replyAll", "回复全部"],
  ["forward", "转发"],
  ["send", "发送"],
  ["searchMail", "搜索邮件"],
  ["undo", "撤销"],
];
const everywhere = ["showMainWindow", "screenshot"];
const alwaysTyping = ["showMainWindow", "screenshot", "send"];
const keyNames: Record<number, string> = {
  8: "Backspace",
  9: "Tab",
  13: "Enter",
  27: "Esc",
  32: "空格",
  33: "Page Up",
  34: "Page Down",
  35: "End",
  36: "Home",
  37: "←",
  38: "↑",
  39: "→",
  40: "↓",
  45: "Insert",
  46: "Delete",
  186: ";",
  187: "=",
  188: ",",
  189: "-",
  190: ".",
  191: "/",
  192: "`",
  219: "[",
  220: "\\",
  221: "]",
  222: "'",
};

function keyName(code: number): string {
  if (code >= 112 && code <= 123) return `F${code - 111}`;
  if (code >= 96 && code <= 105) return `数字键盘 ${code - 96}`;
  return keyNames[code] ?? String.fromCharCode(code);
}
const textOf = (one?: Shortcut) =>
  !one || one.keyCode <= 0
    ? "无"
    : [one.ctrl && "Ctrl", one.alt && "Alt", one.shift && "Shift", keyName(one.keyCode)].filter(Boolean).join(" + ");
const troubles = ["", "这个快捷键已被其他程序占用", "和另一个快捷键相同", "这个按键在 Quorvane 里另有用途"];

export function shortcutSection(settings: Settings, draw: () => void): HTMLElement[] {
  const take = (answer: { shortcutSetting?: string }) => {
    if (answer.shortcutSetting) settings.shortcutSetting = JSON.parse(answer.shortcutSetting);
    draw();
  };
  const reach = settings.hotkeysLimited ? "这个桌面只允许在 Quorvane 的窗口里使用" : "在任何程序里都有效";
  const rows = names.map(([name, text]) => {
    const current = settings.shortcutSetting[name];
    const trouble = troubles[current?.state ?? 0];
    const field = el(
      "button",
      { className: "f keys", name: `keys ${name}`, "aria-label": `${text}的快捷键` },
      textOf(current),
    );
    const record = (on: boolean) => {
      if (field.classList.contains("on") === on) return;
      field.classList.toggle("on", on);
      field.textContent = on ? "按下新的快捷键" : textOf(settings.shortcutSetting[name]);
      request("shortcutModify", { state: on ? 1 : 0 });
    };
    const set = async (shortcut: Shortcut) => {
      record(false);
      take(
        await askJson<{ shortcutSetting: string }>("ui.settingEvent", { shortcutSetting: { [name]: shortcut } }).catch(
          () => ({}),
        ),
      );
    };
    field.onclick = () => record(true);
    field.onblur = () => record(false);
    field.onkeydown = event => {
      if (!field.classList.contains("on")) return;
      const { ctrlKey: ctrl, altKey: alt, shiftKey: shift, keyCode } = event;
      const plain = !ctrl && !alt && !shift;
      if (plain && event.key === "Tab") return;
      event.preventDefault();
      event.stopPropagation();
      if ([16, 17, 18, 91, 92, 93, 229].includes(keyCode)) return; // not yet a whole one
      if (plain && event.key === "Escape") return record(false);
      if (plain && (event.key === "Backspace" || event.key === "Delete"))
        return void set({ ctrl, alt, shift, keyCode: -1 });
      const typed = !ctrl && !alt && !(keyCode >= 112 && keyCode <= 123);
      const letter = shift && keyCode >= 48 && keyCode <= 90; // works where nobody is typing
      if (typed && !(letter && !alwaysTyping.includes(name))) {
        field.textContent = "请加上 Ctrl 或 Alt";
        return;
      }
      void set({ ctrl, alt, shift, keyCode });
    };
    const line = el("div.row", null, words(text, trouble || (everywhere.includes(name) ? reach : undefined)), el("span.end", null, field));
    if (trouble) line.querySelector("small")!.className = "bad";
    return line;
  });
  return [
    card(
      ...rows,
      row(
        "",
        "点一下再按键；按 Backspace 清除",
        button("恢复默认", async () =>
          take(await askJson<{ shortcutSetting: string }>("ui.settingEvent", { shortcutReset: {} }).catch(() => ({}))),
        ),
      ),
    ),
  ];
}
