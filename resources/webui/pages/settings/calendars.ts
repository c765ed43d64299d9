import { el } from "../../common/dom";
import { button, card, choice, offers, row, send, toggle } from "./rows";
import type { AccountCalendar, Settings } from "./types";

const troubles: Record<string, [string, string]> = {
  auth: ["登录已失效", "重新登录"],
  caldav: ["邮箱还没有开启日历服务", "去开启"],
  lost: ["服务器上少了日程", "查看"],
  net: ["连不上日历服务器", "重试"],
  program: ["日历没有同步成功", "重试"],
  refused: ["有日程没有上传", "查看"],
};

export const busyCalendars = new Set<string>();

function calendarRow(one: AccountCalendar): HTMLElement {
  const act = (actionType: string) => send("accountCalendar", { accountId: one.accountId, actionType });
  const name = one.accountName || one.accountEmail;
  const [trouble, remedy] = (one.enabled && troubles[one.status]) || ["", ""];
  const line = toggle(
    `calendar ${one.accountId}`,
    name,
    one.enabled,
    on => act(on ? "enable" : "disable"),
    trouble || (name === one.accountEmail ? undefined : one.accountEmail),
  );
  const end = line.querySelector(".end")!;
  if (trouble) line.querySelector("small")!.className = "bad";
  if (busyCalendars.has(one.accountId))
    end.prepend(el("span", { className: "spin", role: "progressbar", "aria-label": "正在同步" }));
  else if (trouble) end.prepend(button(remedy, () => void act(one.status).catch(() => {})));
  return line;
}

export function calendarSection(settings: Settings): HTMLElement[] {
  if (!offers("calendarSetting")) return [];
  const shown = settings.calendarSetting;
  const set = async (name: string, value: boolean | number) => {
    await send("calendarSetting", { [name]: value });
    shown[name] = value;
  };
  const flag = (name: string, text: string) => toggle(name, text, shown[name] === true, on => set(name, on));
  const pick = (name: string, options: [number, string][]) => {
    const value = Number(shown[name]);
    const known = options.some(([key]) => key === value)
      ? options
      : [...options, [value, `${value}分钟`] as [number, string]];
    return choice(name, known, value, next => void set(name, next).catch(() => {}));
  };
  return [
    ...(settings.accountCalendars.length ? [card(...settings.accountCalendars.map(calendarRow))] : []),
    card(
      row(
        "新日程的提醒",
        null,
        pick("reminderTime", [
          [0, "开始时"],
          [5, "5分钟前"],
          [10, "10分钟前"],
          [15, "15分钟前"],
          [30, "30分钟前"],
          [60, "1小时前"],
        ]),
      ),
      row(
        "新日程的时长",
        null,
        pick("calendarDuration", [
          [15, "15分钟"],
          [30, "30分钟"],
          [60, "1小时"],
          [90, "1小时30分钟"],
          [120, "2小时"],
        ]),
      ),
      flag("is24HoursFormat", "用 24 小时制显示时间"),
      flag("firstDayIsMonday", "一周从星期一开始"),
      flag("showTodayCalendar", "标出今天"),
      flag("enableChineseFestival", "显示农历"),
    ),
  ];
}

export const reportBusy = (accountId: string | number) => void busyCalendars.add(String(accountId));
