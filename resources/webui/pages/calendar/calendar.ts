// The calendar: month, week or day beside the list of calendars.
import { Calendar as FullCalendar, type DateSelectArg, type DayCellContentArg, type EventApi, type EventInput } from "@fullcalendar/core";
import chineseLocale from "@fullcalendar/core/locales/zh-cn";
import dayGrid from "@fullcalendar/daygrid";
import interaction from "@fullcalendar/interaction";
import timeGrid from "@fullcalendar/timegrid";
import { expose, ready } from "../../common/bridge";
import { byId, el, icon } from "../../common/dom";
import { chineseDay } from "./chinese_calendar";
import { fromClock, now, sameDay, setNow, smallMonth, toClock } from "./days";
import { calendarList, event } from "./list";
import { cssColour, ink, seconds, tint, type CalendarAccount, type Events, type Setting } from "./types";

const views = { month: "dayGridMonth", week: "timeGridWeek", day: "timeGridDay" } as const;
type View = keyof typeof views;

let setting: Setting = {
  is24HoursFormat: true,
  firstDayIsMonday: true,
  calendarDuration: 60,
  showTodayCalendar: true,
  enableChineseFestival: true,
  now: "",
};
let accounts: CalendarAccount[] = [];
let calendarForNewEvents = 0; // 0: none takes any
let chosen = now(),
  month = now();
let view: View = "month";
const busy = new Set<string>();
const [side, head] = [byId("side"), byId("head")];

const request = async <T>(action: string, value: object = {}): Promise<T | null> => {
  const text = await event(action, value).catch(() => "");
  return text ? (JSON.parse(text) as T) : null;
};
const findCalendar = (id: number) =>
  accounts.flatMap(account => account.calendarList).find(one => one.calendarId === id);

const hourCycle = () => (setting.is24HoursFormat ? "h23" : "h12"); // noon is "下午12:00"
const makeClock = (hourCycle: "h23" | "h12") =>
  new Intl.DateTimeFormat("zh-CN", { hour: "numeric", minute: "2-digit", hourCycle, timeZone: "UTC" });
const clocks = { h23: makeClock("h23"), h12: makeClock("h12") }; // one for each event would take most of the time
const clock = (date: Date) => clocks[hourCycle()].format(date);

let holidays = new Map<string, string>(); // by day
const dayCorner = (date: Date): HTMLElement => {
  const holiday = holidays.get(toClock(date, true));
  if (holiday) return el("span.holiday", { title: holiday }, holiday);
  return el("span", null, setting.enableChineseFestival ? chineseDay(date) : "");
};
const dayCell = () => ({ date, view }: DayCellContentArg) =>
  view.type === views.month ? { domNodes: [el("b", null, date.getUTCDate()), dayCorner(date)] } : true;

const shownEvents = new WeakMap<Element, EventApi>();
const grid = new FullCalendar(byId("grid"), {
  plugins: [dayGrid, timeGrid, interaction],
  locale: chineseLocale,
  timeZone: "UTC", // see days.ts
  now,
  initialView: views.month,
  headerToolbar: false,
  height: "100%",
  dayMaxEvents: true,
  fixedWeekCount: false,
  nowIndicator: true,
  slotEventOverlap: false, // none covers the end of another's title
  eventShortHeight: 38, // two lines need more
  scrollTime: "08:00:00",
  selectable: true,
  selectMirror: true,
  unselectAuto: false,
  eventInteractive: true,
  eventDisplay: "block",
  moreLinkContent: ({ num }) => `还有${num}个`,
  dayHeaderContent: ({ date, view }) =>
    view.type === views.month
      ? `星期${"日一二三四五六"[date.getUTCDay()]}`
      : `星期${"日一二三四五六"[date.getUTCDay()]} ${date.getUTCDate()}`,
  dayCellContent: dayCell(),
  // Text nodes: the titles come from other people's invitations.
  eventContent: ({ event, isStart }) => ({
    domNodes: [
      ...(!event.allDay && event.start && isStart ? [el("u", null, clock(event.start))] : []),
      el("span", null, event.title),
    ],
  }),
  eventDidMount: ({ event: one, el: element }) => {
    shownEvents.set(element, one);
    element.style.setProperty("--c", one.borderColor);
    // Half an hour has 24 pixels, a line 17; the first one is the hour.
    const minutes = (endOf(one).getTime() - one.start!.getTime()) / 6e4;
    element.style.setProperty("--lines", String(Math.max(1, Math.floor((minutes * 0.8 - 4) / 17) - 1)));
    const hour = one.allDay || !one.start ? "" : `${clock(one.start)} `;
    element.title = `${hour}${one.title}${notes(one)}`;
  },
  datesSet: ({ view: shown }) => {
    if (!sameDay(month, grid.getDate())) month = grid.getDate();
    if (!(chosen >= shown.currentStart && chosen < shown.currentEnd)) chosen = grid.getDate();
    drawHead();
    drawSide();
    void readEvents();
  },
  dateClick: ({ date }) => {
    chosen = date;
    drawSide();
  },
  select: createEvent,
  eventClick: ({ event: one, el: element, jsEvent }) => {
    grid.unselect();
    const place = element.getBoundingClientRect();
    const mouse = jsEvent.clientX || jsEvent.clientY;
    void event("lookEvent", {
      x: Math.round(mouse ? jsEvent.clientX : place.left),
      y: Math.round(mouse ? jsEvent.clientY : place.bottom),
      left: leftOfDays(),
      ...times(one),
    }).catch(() => {});
  },
  eventDrop: move,
  eventResize: move,
  eventDragStart: beginDrag,
  eventDragStop: endDrag,
  eventResizeStart: beginDrag,
  eventResizeStop: endDrag,
});

// The list of a day keeps to the window at its other sides by itself.
function raiseList(): void {
  const list = document.querySelector<HTMLElement>("#grid .fc-popover");
  const { top = 0, bottom = 0 } = list?.getBoundingClientRect() ?? {};
  const hidden = Math.min(bottom + 10 - innerHeight, top - 10);
  if (list && hidden > 0) list.style.top = `${list.offsetTop - hidden}px`;
}
new MutationObserver(raiseList).observe(byId("grid"), { childList: true, subtree: true });

const leftOfDays = () => Math.round(byId("grid").getBoundingClientRect().left);
const notes = (one: EventApi) =>
  (one.extendedProps.cancelled ? "\n已取消" : "") + (one.extendedProps.unanswered ? "\n会议已更改，还没有答复" : "");
const idOf = (one: EventApi) => Number(one.extendedProps.eventId);
const endOf = (one: EventApi) =>
  one.end ?? new Date(one.start!.getTime() + (one.allDay ? 864e5 : setting.calendarDuration * 6e4));
const times = ({ extendedProps: { eventId, startDate, endDate } }: EventApi) => ({ eventId, startDate, endDate });

function createEvent({ start, end, allDay, jsEvent }: DateSelectArg): void {
  if (!calendarForNewEvents) return grid.unselect();
  const marked = [...document.querySelectorAll("#grid .fc-highlight, #grid .fc-event-mirror")].map(one =>
    one.getBoundingClientRect(),
  );
  const place = marked.at(-1) ?? new DOMRect(jsEvent?.clientX, jsEvent?.clientY);
  const [left, top, right, bottom] = [place.left, place.top, place.right, place.bottom].map(Math.round);
  void event("createEvent", {
    rect: { left, top, right, bottom },
    left: leftOfDays(),
    startDate: toClock(start, allDay),
    endDate: toClock(end, allDay),
    calendarId: calendarForNewEvents,
    viewType: view,
  }).catch(() => grid.unselect());
}

async function move({ event: one, revert }: { event: EventApi; revert: () => void }): Promise<void> {
  try {
    await event("offsetEvent", {
      eventId: idOf(one),
      startTime: toClock(one.start!, one.allDay),
      endTime: toClock(endOf(one), one.allDay),
      originalStartTime: one.extendedProps.repeats ? one.extendedProps.startDate : "0",
    });
  } catch {
    revert();
  }
}

function toInput(events: Events): EventInput[] {
  holidays = new Map();
  return (Object.entries(events) as [keyof Events, Events["normal"]][]).flatMap(([kind, list]) =>
    list.flatMap(item => {
      const calendar = findCalendar(item.calendarId);
      if (!calendar?.select) return [];
      return item.instances.flatMap(([startDate, endDate, start, end]) => {
        if (isRemoved(item.eventId, item.seriesId, seconds(startDate))) return [];
        const allDay = start.length === 10;
        const [from, to] = [fromClock(start), fromClock(end)];
        const length = to.getTime() - from.getTime();
        if (calendar.festival && allDay && length <= 864e5 && view === "month") {
          const others = holidays.get(start);
          holidays.set(start, others ? `${others} ${item.subject}` : item.subject);
          return [];
        }
        // One that ends at midnight lies in one day.
        const long = length > 864e5 || (!allDay && !sameDay(from, new Date(Math.max(to.getTime() - 1, from.getTime()))));
        const state = item.cancelled ? ["cancelled"] : item.unanswered ? ["unanswered"] : [];
        return {
          title: item.subject,
          start,
          end,
          allDay,
          editable: !(calendar.eventPermission & 2),
          classNames: [...(long ? ["long"] : []), ...state],
          textColor: ink(calendar.color),
          borderColor: cssColour(calendar.color),
          backgroundColor: tint(calendar.color, long ? 0.2 : 0.12),
          extendedProps: {
            eventId: item.eventId,
            seriesId: item.seriesId,
            startDate: seconds(startDate),
            endDate: seconds(endDate),
            repeats: kind === "repeat",
            mayDelete: !(calendar.eventPermission & 4),
            cancelled: item.cancelled,
            unanswered: item.unanswered,
          },
        };
      });
    }),
  );
}

let asked = 0;
// An event that is replaced while the user drags it would stay where it was: new events wait for the drop.
let dragging = false,
  waiting = false;
function beginDrag(): void {
  dragging = true;
}
function endDrag(): void {
  dragging = false;
  if (waiting) setTimeout(() => void readEvents()); // after the drop has been told
  waiting = false;
}

// What was marked stays so while its event is being made, which ends with new events or with the focus coming back.
addEventListener("focus", () => grid.unselect());

async function readEvents(): Promise<void> {
  const number = ++asked,
    { activeStart, activeEnd } = grid.view;
  const events = await request<Events>("queryCalendarEvents", {
    startDate: toClock(activeStart, true),
    endDate: toClock(activeEnd, true),
  });
  if (!events || number !== asked) return; // what is shown stays
  if (dragging) {
    waiting = true;
    return;
  }
  const input = toInput(events);
  grid.unselect();
  grid.batchRendering(() => {
    grid.removeAllEvents();
    for (const source of grid.getEventSources()) source.remove();
    grid.addEventSource(input);
    grid.setOption("dayCellContent", dayCell());
  });
}

// Of the week or the day. The begin comes last: it stays in sight when the whole is too long.
function showHours(start: Date, end: Date): void {
  const last = sameDay(start, end) ? Math.max(end.getTime() - 1, start.getTime()) : start.getTime();
  for (const time of [last, start.getTime()]) {
    const half = toClock(new Date(time - (time % 18e5)), false).slice(11);
    document.querySelector(`#grid .fc-timegrid-slot-lane[data-time="${half}"]`)?.scrollIntoView({ block: "nearest" });
  }
}

async function readCalendars(): Promise<void> {
  const known = await request<{ calendars: CalendarAccount[]; calendarForNewEvents: number }>("queryCalendars");
  if (known) ({ calendars: accounts, calendarForNewEvents } = known);
  busy.clear();
  drawSide();
  await readEvents();
}

async function readSetting(): Promise<void> {
  setting = (await request<Setting>("queryCalendarSetting")) ?? setting;
  if (setting.now) setNow(setting.now);
  for (const part of [byId("grid"), side]) part.classList.toggle("marked", setting.showTodayCalendar);
  grid.batchRendering(() => {
    grid.setOption("firstDay", setting.firstDayIsMonday ? 1 : 0);
    grid.setOption("slotLabelFormat", { hour: "numeric", minute: "2-digit", hourCycle: hourCycle() });
    grid.setOption("defaultTimedEventDuration", { minutes: setting.calendarDuration || 60 });
  });
  // Until the next day the grid asks for the time only when its page comes into sight.
  document.dispatchEvent(new Event("visibilitychange"));
  drawSide();
}

function show(next: View): void {
  view = next;
  grid.changeView(views[next], chosen);
}

function drawHead(): void {
  const date = grid.getDate();
  const title = view === "month" ? `${date.getUTCFullYear()}年${date.getUTCMonth() + 1}月` : grid.view.title;
  const focused = head.contains(document.activeElement) ? document.activeElement?.getAttribute("aria-label") : null;
  const button = (text: string, run: () => void, content: Node | string, kind: string, on?: boolean) =>
    el(
      "button",
      { className: `${kind}${on ? " on" : ""}`, title: text, "aria-label": text, "aria-pressed": on, onclick: run },
      content,
    );
  head.replaceChildren(
    button("显示日历列表", () => showSide(true), icon("layout-sidebar", "i14"), "t square fold"),
    el("h1", null, title),
    button("往前", () => grid.prev(), icon("chevron-left", "i14"), "t square"),
    button(
      "今天",
      () => {
        chosen = now();
        grid.today();
        drawSide();
      },
      "今天",
      "b small",
    ),
    button("往后", () => grid.next(), icon("chevron-right", "i14"), "t square"),
    el(
      "div",
      { className: "views", role: "group", "aria-label": "视图" },
      (
        [
          ["month", "月"],
          ["week", "周"],
          ["day", "日"],
        ] as const
      ).map(([name, text]) =>
        button(
          `${text}视图`,
          () => {
            show(name);
            void event("updateViewType", { viewType: name }).catch(() => {});
          },
          text,
          "",
          view === name,
        ),
      ),
    ),
  );
  if (focused) head.querySelector<HTMLElement>(`[aria-label="${focused}"]`)?.focus();
}

// In a narrow window it lies over the days.
const showSide = (shown: boolean) => side.classList.toggle("over", shown);
addEventListener("pointerdown", ({ target }) => {
  if (!(target as Element).closest("#side, .editor")) showSide(false);
});
addEventListener("keydown", press => {
  if (press.key === "Escape" && !document.querySelector(".editor")) showSide(false);
});

function drawSide(): void {
  const top = side.scrollTop;
  side.replaceChildren(
    smallMonth(
      month,
      chosen,
      setting.firstDayIsMonday,
      day => {
        chosen = day;
        grid.gotoDate(day);
        drawSide();
        side.querySelector<HTMLElement>(".chosen")?.focus();
      },
      other => {
        month = other;
        drawSide();
      },
    ),
    ...calendarList(accounts, busy, () => void readCalendars()),
    el(
      "button",
      {
        className: "t small",
        style: "margin-top: 14px",
        onclick: () => void event("changeToCalendar").catch(() => {}),
      },
      icon("gear", "i14"),
      "日历设置",
    ),
  );
  side.scrollTop = top;
}

// What is deleted goes from sight, and a while later for good.
interface Removal {
  eventId: number; // of a whole series, that of the series
  start?: string; // of one occurrence
  whole?: boolean;
}
let removed: (Removal & { bar: HTMLElement; timer: number }) | null = null;

const isRemoved = (eventId: number, seriesId: number | undefined, start: string) =>
  removed !== null &&
  (removed.whole
    ? [eventId, seriesId].includes(removed.eventId)
    : eventId === removed.eventId && (!removed.start || removed.start === start));

const deleteEvent = ({ eventId, start }: Removal) =>
  event("deleteEvent", { eventId, originalStartTime: start ?? "0", ...(start && { asked: true }) }).catch(
    () => void readEvents(),
  );

// Native code deletes it when the page ends before its time.
const tellWaiting = (eventId: number, start = "0") =>
  event("removalWaits", { eventId, originalStartTime: start }).catch(() => {});

function endRemoval(remove: boolean): void {
  if (!removed) return;
  clearTimeout(removed.timer);
  removed.bar.remove();
  void (remove ? deleteEvent(removed) : tellWaiting(0));
  removed = null;
  if (!remove) void readEvents();
}

function removeWithWayBack(what: Removal, title: string): void {
  endRemoval(true);
  const undo = el("button", { className: "link", onclick: () => endRemoval(false) }, "撤销");
  const bar = el("div", { className: "undo", role: "status" }, el("span.one", null, `已删除“${title}”`), undo);
  void tellWaiting(what.eventId, what.start);
  removed = { ...what, bar, timer: setTimeout(() => endRemoval(true), 5000) };
  for (const one of grid.getEvents()) {
    const { eventId, seriesId, startDate } = one.extendedProps;
    if (isRemoved(eventId, seriesId, startDate)) one.remove();
  }
  document.body.append(bar);
  undo.focus();
}

// Native code asks which days of a series are meant.
function removeEvent(one: EventApi): void {
  const { eventId, repeats, startDate } = one.extendedProps;
  if (!repeats) return removeWithWayBack({ eventId }, one.title);
  void event("deleteEvent", { eventId, originalStartTime: startDate }).catch(() => {});
}
addEventListener("pagehide", () => endRemoval(true));

// Delete and F2 on an event that has the focus.
byId("grid").addEventListener("keydown", press => {
  if (press.repeat || (press.key !== "Delete" && press.key !== "F2")) return;
  const element = (press.target as Element).closest(".fc-event");
  const one = element && shownEvents.get(element);
  if (!one) return;
  if (press.key === "F2") void event("editEvent", times(one)).catch(() => {});
  else if (one.extendedProps.mayDelete) removeEvent(one);
});

expose({
  webui: {
    notify_createEvent: async () => {
      if (!calendarForNewEvents) await filled; // the button is there before
      const date = toClock(chosen, true);
      if (calendarForNewEvents) void event("newEvent", { calendarId: calendarForNewEvents, date }).catch(() => {});
    },
    notify_queryCalendars: () => void readCalendars(),
    notify_queryCalendarEvents: () => void readEvents(),
    notify_showHours: ({ start, end }) => showHours(fromClock(start), fromClock(end)),
    notify_refreshTime: () => void readSetting().then(readEvents), // in another zone they have other hours
    notify_removeEvent: ({ eventId, start, whole }) => {
      const one = grid.getEvents().find(shown => idOf(shown) === Number(eventId));
      const series: number | undefined = whole ? one?.extendedProps.seriesId : undefined;
      const what: Removal = { eventId: series ?? Number(eventId), start: whole ? undefined : start, whole };
      if (one) return removeWithWayBack(what, one.title);
      endRemoval(true);
      void tellWaiting(what.eventId, what.start);
      void deleteEvent(what);
    },
    notify_removalEnded: () => {
      if (!removed) return;
      clearTimeout(removed.timer);
      removed.bar.remove();
      removed = null;
    },
    setAccountCalendarLoading: ({ accountId }) => {
      busy.add(String(accountId));
      drawSide();
    },
  },
});

document.addEventListener("visibilitychange", change => {
  if (change.isTrusted && !document.hidden) void readSetting();
});
// Where a day is narrow, the hour gives way to the title.
new ResizeObserver(([{ contentRect }]) => {
  byId("grid").classList.toggle("narrow", contentRect.width < 7 * 110);
  grid.updateSize();
}).observe(byId("grid"));

const filled = (async () => {
  const [type] = await Promise.all([request<{ viewType: View }>("queryCalendarViewType"), readSetting()]);
  if (type?.viewType && type.viewType in views) view = type.viewType;
  chosen = month = now();
  grid.gotoDate(chosen);
  grid.render();
  if (view !== "month") show(view);
  await readCalendars();
})();
ready();
