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
  enableChineseFestival: boolean;
}
interface Item {
  eventId: number;
  calendarId: number;
  subject: string;
  instances: [string, string][]; // "YYYY-MM-DD hh:mm:ss" in UTC
}
export type Events = Record<"repeat" | "multi" | "single" | "normal", Item[]>;

export const cssColour = ({ r, g, b }: Colour) => `rgb(${r}, ${g}, ${b})`;
// The colour on white.
export const tint = ({ r, g, b }: Colour, part: number) =>
  `rgb(${[r, g, b].map(value => Math.round(255 - (255 - value) * part)).join(", ")})`;
export const seconds = (date: Date | null | undefined) => String(date ? Math.floor(date.getTime() / 1000) : 0);
