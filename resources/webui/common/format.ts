const two = (value: number) => String(value).padStart(2, "0");
const weekdays = ["星期日", "星期一", "星期二", "星期三", "星期四", "星期五", "星期六"];

// What the clock of this computer shows is known to native code alone: the browser's zones may be older ones. It comes as
// text, "2026-5-14 10:42:00", and is kept as if that were the time of Greenwich. Null for anything else.
function fromClock(text: string): Date | null {
  const [year, month, day, hour = 0, minute = 0, second = 0] = (text.match(/\d+/g) ?? []).map(Number);
  return day ? new Date(Date.UTC(year, month - 1, day, hour, minute, second)) : null;
}
let ahead = 0;
export const setNow = (text: string) => void (ahead = (fromClock(text)?.getTime() ?? Date.now()) - Date.now());

const dayNumber = (date: Date) => Math.floor(date.getTime() / 864e5);
const monthAndDay = (date: Date) => `${date.getUTCMonth() + 1}月${date.getUTCDate()}日`;
const clockText = (date: Date) => `${date.getUTCHours()}:${two(date.getUTCMinutes())}`;

// 今天 10:42, 昨天 17:26, 5月8日 9:30, 2024年12月1日 8:00
export function whenText(text: string): string {
  const date = fromClock(text);
  if (!date) return text;
  const now = new Date(Date.now() + ahead);
  const clock = clockText(date);
  const ago = dayNumber(now) - dayNumber(date);
  if (ago === 0) return `今天 ${clock}`;
  if (ago === 1) return `昨天 ${clock}`;
  const year = date.getUTCFullYear();
  return `${year === now.getUTCFullYear() ? "" : `${year}年`}${monthAndDay(date)} ${clock}`;
}

export function fullTime(text: string): string {
  const date = fromClock(text);
  return date
    ? `${date.getUTCFullYear()}年${monthAndDay(date)} ${weekdays[date.getUTCDay()]} ${clockText(date)}`
    : text;
}

// The day on which something ends, "6月3日到期"; the clock: of that moment, else it is guessed by the browser's zone.
export function expiryText(seconds: number | string | undefined, clock = ""): string {
  const end = Number(seconds) * 1000;
  if (!end || end < 0) return "";
  if (end <= Date.now()) return "已过期";
  const date = fromClock(clock) ?? new Date(end - new Date(end).getTimezoneOffset() * 6e4);
  const year = date.getUTCFullYear();
  return `${year === new Date().getFullYear() ? "" : `${year}年`}${monthAndDay(date)}到期`;
}

// How long something still lasts, "14天" or "6小时". "": no end is known, or it has passed; see hasExpired.
export function leftText(seconds: number | string | undefined): string {
  const hours = (Number(seconds) * 1000 - Date.now()) / 36e5;
  if (!(Number(seconds) > 0) || hours <= 0) return "";
  return hours < 24 ? `${Math.max(1, Math.floor(hours))}小时` : `${Math.floor(hours / 24)}天`;
}
export const hasExpired = (seconds: number | string | undefined) =>
  Number(seconds) > 0 && Number(seconds) * 1000 <= Date.now();
