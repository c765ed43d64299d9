export interface Colour {
  a: number;
  r: number;
  g: number;
  b: number;
}
export interface Calendar {
  calendarId: number;
  name: string;
  select: boolean;
  color: Colour;
  calendarPermission: number; // 1 no change, 2 no removal
  eventPermission: number; // 1 no creation, 2 no change, 4 no deletion
  festival?: boolean; // public holidays
}
export interface CalendarAccount {
  accountId: number;
  accountName: string;
  status: string;
  createCalendar: boolean;
  calendarList: Calendar[];
}
export interface Setting {
  is24HoursFormat: boolean;
  firstDayIsMonday: boolean;
  calendarDuration: number;
  showTodayCalendar: boolean; // today is marked
  enableChineseFestival: boolean;
  now: string; // what the clock shows
}
export interface Item {
  eventId: number;
  seriesId?: number; // in which it is a change
  calendarId: number;
  subject: string;
  cancelled?: boolean;
  unanswered?: boolean; // the organiser has changed it
  // Start and end, "YYYY-MM-DD hh:mm:ss" in UTC, by which native code knows it; and what the clock here shows then.
  instances: [string, string, string, string][];
}
export type Events = Record<"repeat" | "multi" | "single" | "normal", Item[]>;

export const cssColour = ({ r, g, b }: Colour) => `rgb(${[r, g, b].map(Math.round).join(", ")})`;
// The colour on white.
export const tint = ({ r, g, b }: Colour, part: number) =>
  `rgb(${[r, g, b].map(value => Math.round(255 - (255 - value) * part)).join(", ")})`;
// The colour as text on its tint: other clients choose light ones, too.
export function ink(colour: Colour): string {
  const light = (value: number) => (value / 255) ** 2.2;
  const luminance = 0.21 * light(colour.r) + 0.72 * light(colour.g) + 0.07 * light(colour.b);
  const part = Math.min(1, (0.17 / luminance) ** (1 / 2.2));
  return cssColour({ a: 255, r: colour.r * part, g: colour.g * part, b: colour.b * part });
}
export const seconds = (utc: string) => String(Date.parse(`${utc.replace(" ", "T")}Z`) / 1000);
