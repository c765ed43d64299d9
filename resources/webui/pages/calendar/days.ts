// The small month. A Date here is what the clock of this computer shows, kept as if
// that were the time of Greenwich: zones are known to native code alone.
import { el, icon } from "../../common/dom";

export const makeDay = (year: number, month: number, day: number) => new Date(Date.UTC(year, month, day));
export const fromClock = (text: string) => new Date(text.length === 10 ? text : `${text}Z`);
let ahead = 0;
export const setNow = (text: string) => void (ahead = fromClock(text).getTime() - Date.now());
export const now = () => new Date(Date.now() + ahead);
// "2027-01-12T09:00:00", of whole days "2027-01-12".
export const toClock = (date: Date, wholeDay: boolean) => date.toISOString().slice(0, wholeDay ? 10 : 19);

export const sameDay = (a: Date, b: Date) => toClock(a, true) === toClock(b, true);
const shift = (date: Date, days: number) =>
  makeDay(date.getUTCFullYear(), date.getUTCMonth(), date.getUTCDate() + days);

export function smallMonth(
  shown: Date,
  chosen: Date,
  monday: boolean,
  choose: (day: Date) => void,
  turn: (month: Date) => void,
): HTMLElement {
  const first = makeDay(shown.getUTCFullYear(), shown.getUTCMonth(), 1);
  const start = shift(first, -((first.getUTCDay() + (monday ? 6 : 0)) % 7));
  const days = Array.from({ length: 42 }, (_, i) => shift(start, i));
  const step = (name: string, text: string, months: number) =>
    el(
      "button",
      {
        className: "t small square",
        title: text,
        "aria-label": text,
        onclick: () => turn(makeDay(shown.getUTCFullYear(), shown.getUTCMonth() + months, 1)),
      },
      icon(name, "i12"),
    );
  const names = monday ? "一二三四五六日" : "日一二三四五六";
  const tabbed = days.some(day => sameDay(day, chosen)) ? chosen : first;
  const month = el(
    "div.mini",
    null,
    el(
      "b",
      null,
      `${shown.getUTCFullYear()}年${shown.getUTCMonth() + 1}月`,
      step("chevron-left", "上个月", -1),
      step("chevron-right", "下个月", 1),
    ),
    [...names].map(name => el("s", null, name)),
    days.slice(0, days[35].getUTCMonth() === shown.getUTCMonth() ? 42 : 35).map(day =>
      el(
        "button",
        {
          className: [
            day.getUTCMonth() !== shown.getUTCMonth() && "far",
            sameDay(day, chosen) && "chosen",
            sameDay(day, now()) && "now",
          ]
            .filter(Boolean)
            .join(" "),
          tabIndex: sameDay(day, tabbed) ? 0 : -1,
          "aria-label": day.toLocaleDateString("zh-CN", { timeZone: "UTC" }),
          onclick: () => choose(day),
        },
        day.getUTCDate(),
      ),
    ),
  );
  month.onkeydown = press => {
    const days = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 }[press.key];
    const buttons = [...month.querySelectorAll<HTMLElement>(":scope > button")];
    const next = days && buttons[buttons.indexOf(press.target as HTMLElement) + days];
    if (!next) return;
    press.preventDefault();
    next.focus();
  };
  return month;
}
