const path = "/pages/calendar/calendar.html";
// The computer stands in Santiago, on a Sunday that has no midnight: only native code knows that.
const clock = (hour, day = 0) => new Date(Date.UTC(2027, 8, 5 + day, hour)).toISOString().slice(0, 19);
const date = (day = 0) => clock(0, day).slice(0, 10);
const utc = text => new Date(Date.parse(text.length === 10 ? text : `${text}Z`) + 3 * 36e5).toISOString();
const toUtc = text => utc(text).slice(0, 19).replace("T", " ");
const seconds = text => String(Date.parse(utc(text)) / 1000);
const item = (eventId, calendarId, subject, start, end, more = {}) => ({
  eventId,
  calendarId,
  subject,
  dttimestamp: "",
  instances: [[toUtc(start), toUtc(end), start, end]],
  ...more,
});
const calendar = (calendarId, more = {}) => ({
  calendarId,
  name: `日历${calendarId}`,
  select: true,
  color: { a: 255, r: 11, g: 112, b: 105 },
  calendarPermission: 0,
  eventPermission: 0,
  ...more,
});
let today = 0;
const native = {
  "ui.calendarEvent": params => {
    if ("queryCalendarSetting" in params)
      return {
        is24HoursFormat: true,
        firstDayIsMonday: true,
        calendarDuration: 60,
        showTodayCalendar: true,
        enableChineseFestival: true,
        now: clock(10, today),
      };
    if ("queryCalendarViewType" in params) return { viewType: "week" };
    if ("queryCalendars" in params)
      return {
        calendarForNewEvents: 3,
        calendars: [
          {
            accountId: -1,
            accountName: "本机",
            status: "",
            createCalendar: true,
            calendarList: [
              calendar(1, { eventPermission: 7 }),
              calendar(2),
              calendar(3, { select: false }),
              calendar(4, { eventPermission: 7, festival: true }),
            ],
          },
        ],
      };
    if ("queryCalendarEvents" in params)
      return {
        repeat: [item(5, 2, "<img src=x onerror='broken = 1'>", clock(9), clock(10))],
        multi: [],
        single: [item(6, 1, "整天", date(), date(1)), item(10, 4, "春节", date(), date(1))],
        normal: [
          item(7, 3, "藏起来的", clock(11), clock(12)),
          item(8, 9, "没有日历", clock(11), clock(12)),
          item(9, 2, "开会", clock(20), clock(24), { cancelled: true }),
        ],
      };
    return "";
  },
};
const shown = title => [...document.querySelectorAll(".fc-event")].find(one => one.textContent.includes(title));

page("events of the chosen calendars stand where they belong, as text", path, { answers: native }, async () => {
  const meeting = await until(() => shown("onerror"));
  same([window.broken, document.querySelectorAll(".fc-event").length], [undefined, 4]);
  ok(shown("整天").closest(".fc-daygrid-body"), "a whole day stands above the hours");
  ok(meeting.closest(".fc-timegrid-body"), "a meeting stands among them");
  meeting.click();
  const { eventId, startDate, endDate } = calls("lookEvent")[0];
  same([eventId, startDate, endDate], [5, seconds(clock(9)), seconds(clock(10))]);
  key(meeting, "Delete");
  key(shown("整天"), "Delete");
  same(calls("deleteEvent"), [{ eventId: 5, originalStartTime: seconds(clock(9)) }], "an event that may not go");
});

for (const showTodayCalendar of [true, false]) {
  const answer = async params => {
    const known = await native["ui.calendarEvent"](params);
    return "queryCalendarSetting" in params ? { ...known, showTodayCalendar } : known;
  };
  const name = `the small month ${showTodayCalendar ? "marks today" : "leaves today unmarked"}`;
  page(name, path, { answers: { "ui.calendarEvent": answer } }, async () => {
    await until(() => shown("整天"));
    const { color } = getComputedStyle(await find(".mini > .now"));
    same(color === "rgb(255, 255, 255)", showTodayCalendar);
  });
}

page("a single event that goes can be brought back", path, { answers: native }, async () => {
  const press = async () => {
    const single = await until(() => shown("开会"));
    single.focus();
    key(single, "Delete");
    return find(".undo button");
  };
  (await press()).click();
  await press();
  await until(() => !shown("开会"));
  same(calls("deleteEvent"), [], "gone before its time: events");
  dispatchEvent(new Event("pagehide"));
  same(calls("deleteEvent"), [{ eventId: 9, originalStartTime: "0" }]);

  const start = seconds(clock(9));
  webui("notify_removeEvent", { eventId: 5, start }); // one of a series, which native code has asked about
  ok(!shown("onerror"), "it is still there");
  await click(".undo button");
  await until(() => shown("onerror"));
  webui("notify_removeEvent", { eventId: 5, start });
  dispatchEvent(new Event("pagehide"));
  const gone = { eventId: 5, originalStartTime: start, asked: true };
  same(calls("deleteEvent").at(-1), gone);
  webui("notify_queryCalendarEvents", {});
  await until(() => shown("onerror"));
  webui("notify_removeEvent", { eventId: 5, start });
  await find(".undo button");
  webui("notify_removalEnded", {}); // another change came first
  ok(!document.querySelector(".undo"), "what is gone cannot be taken back");
  dispatchEvent(new Event("pagehide"));
  same(calls("deleteEvent").length, 2);
});

page("news and choices ask for events anew", path, { answers: native }, async () => {
  await until(() => shown("整天"));
  for (const news of ["notify_refreshTime", "notify_queryCalendars"]) {
    const before = calls("queryCalendarEvents").length;
    webui(news, {});
    await until(() => calls("queryCalendarEvents").length > before, `the events after ${news}`);
  }
  const range = calls("queryCalendarEvents").at(-1);
  same([range.startDate, range.endDate], [date(-6), date(1)], "a week");
  const night = document.querySelector("#grid .fc-timegrid-slot-lane[data-time='22:30:00']");
  ok(night.getBoundingClientRect().bottom > innerHeight, "the day is long");
  webui("notify_showHours", { start: clock(22), end: clock(23) });
  ok(night.getBoundingClientRect().bottom <= innerHeight, "a new event is seen");
  webui("notify_createEvent", {});
  same(calls("newEvent"), [{ calendarId: 3, date: date() }]);
  await click("[aria-label=月视图]");
  same(calls("updateViewType"), [{ viewType: "month" }]);
  [...document.querySelectorAll(".cal input")][2].click();
  same(calls("modifyCalendar"), [{ calendarId: 3, select: true }]);
  await click("[title=新建日历]");
  const name = await find(".editor .f");
  name.value = "家里";
  key(name, "Enter");
  same(calls("createCalendar"), [{ accountId: -1, name: "家里", color: { a: 255, r: 11, g: 112, b: 105 } }]);
  webui("notify_queryCalendarEvents", {});
  webui("setAccountCalendarLoading", { accountId: -1 });
  await find(".account .spin");
});

const slow = async params => (await wait(100), native["ui.calendarEvent"](params));
page("who wants a new event before the calendars are there gets it then", path, { answers: { "ui.calendarEvent": slow } }, async () => {
  webui("notify_createEvent", {});
  await until(() => calls("newEvent").length);
  same(calls("newEvent"), [{ calendarId: 3, date: date() }]);
});

page("the grid marks the new day after the clock has jumped", path, { answers: native }, async () => {
  const marked = () => document.querySelector("#grid td.fc-day-today")?.dataset.date;
  await click("[aria-label=月视图]");
  await until(() => marked() === date());
  today = 2;
  webui("notify_refreshTime", {});
  await until(() => marked() === date(2), "the day after tomorrow");
});

page("a month names its days and holidays as they are", path, { answers: native }, async () => {
  await click("[aria-label=月视图]");
  const holiday = await find("#grid .holiday");
  same(
    [...document.querySelectorAll("#grid .fc-col-header-cell")].map(one => one.textContent.at(-1)).join(""),
    "一二三四五六日",
  );
  const today = holiday.closest("td");
  same([today.dataset.date, today.classList.contains("fc-day-today")], [date(), true]);
  ok(today.classList.contains("fc-day-sun"), "the fifth is a Sunday");
  same([holiday.textContent, shown("春节")], ["春节", undefined]);
  const meeting = shown("开会");
  ok(meeting.closest("td") === today && !meeting.matches(".long"), "what ends at midnight lies in one day");
  ok(meeting.matches(".cancelled"), "it is cancelled");
  webui("notify_removeEvent", { eventId: 9 });
  await find(".undo button");
  same(calls("deleteEvent"), []);
});

const full = {
  "ui.calendarEvent": params => {
    if (!("queryCalendarEvents" in params)) return native["ui.calendarEvent"](params);
    const normal = Array.from({ length: 12 }, (_, i) => item(20 + i, 1, `Termin ${i}`, clock(9, 25), clock(10, 25)));
    return { repeat: [], multi: [], single: [], normal };
  },
};

page("the list of a full day in the last week of a month is whole", path, { answers: full }, async () => {
  await click("[aria-label=月视图]");
  await click("#grid .fc-daygrid-more-link");
  const list = await find("#grid .fc-popover");
  await until(() => list.getBoundingClientRect().bottom <= innerHeight, "it ends in the window");
  ok(list.getBoundingClientRect().top >= 0, "and begins there");
});
