const two = (value: number) => String(value).padStart(2, "0");
const weekdays = ["星期日", "星期一", "星期二", "星期三", "星期四", "星期五", "星期六"];

// "2026-5-14 10:42:00", in local time; null for anything else.
export function parseLocal(text: string): Date | null {
  const [year, month, day, hour = 0, minute = 0, second = 0] = (text.match(/\d+/g) ?? []).map(Number);
  return day ? new Date(year, month - 1, day, hour, minute, second) : null;
}

const dayNumber = (date: Date) => Math.round(Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / 864e5);

// 今天 10:42, 昨天 17:26, 5月8日 9:30, 2024年12月1日 8:00
export function whenText(text: string, now = new Date()): string {
  const date = parseLocal(text);
  if (!date) return text;
  const clock = `${date.getHours()}:${two(date.getMinutes())}`;
  const ago = dayNumber(now) - dayNumber(date);
  if (ago === 0) return `今天 ${clock}`;
  if (ago === 1) return `昨天 ${clock}`;
  const day = `${date.getMonth() + 1}月${date.getDate()}日`;
  return date.getFullYear() === now.getFullYear() ? `${day} ${clock}` : `${date.getFullYear()}年${day} ${clock}`;
}

export function fullTime(text: string): string {
  const date = parseLocal(text);
  return date
    ? `${date.getFullYear()}年${date.getMonth() + 1}月${date.getDate()}日 ${weekdays[date.getDay()]} ` +
        `${date.getHours()}:${two(date.getMinutes())}`
    : text;
}

// An hour of the day on which something ends: "6月3日 到期".
export function expiryText(seconds: number | string | undefined, now = new Date()): string {
  const end = Number(seconds);
  if (!end || end < 0) return "";
  const date = new Date(end * 1000);
  if (date <= now) return "已过期";
  const year = date.getFullYear() === now.getFullYear() ? "" : `${date.getFullYear()}年`;
  return `${year}${date.getMonth() + 1}月${date.getDate()}日到期`;
}
