const path = "/pages/calendar/calendar.html";
const utc = date => date.toISOString().slice(0, 19).replace("T", " ");
const today = new Date();
const at = (hour, day = 0) => new Date(today.getFullYear(), today.getMonth(), today.getDate() + day, hour);
const seconds = date => String(date / 1000);
const item = (eventId, calendarId, subject, start, end) => ({
  eventId,
  calendarId,
  subject,
  dttimestamp: "",
  instances: [[utc(start), utc(end)]],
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
const native = {
  "ui.calendarEvent": params => {
    if ("queryCalendarSetting" in params)
      return {
        is24HoursFormat: true,
        firstDayIsMonday: true,
        calendarDuration: 60,
        showTodayCalendar: true,
        enableChineseFestival: true,
      };
    if ("queryCalendarViewType" in params) return { viewType: "week" };
    if ("queryCalendars" in params)
      return {
        calendars: [
          {
            accountId: -1,
            accountName: "本机",
            status: "",
            createCalendar: true,
            calendarList: [calendar(1, { eventPermission: 7 }), calendar(2), calendar(3, { select: false })],
          },
        ],
      };
    if ("queryCalendarEvents" in params)
      return {
        repeat: [item(5, 2, "<img src=x onerror='broken = 1'>", at(9), at(10))],
        multi: [],
        single: [item(6, 1, "整天", at(0), at(0, 1))],
        normal: [
          item(7, 3, "藏起来的", at(11), at(12)),
          item(8, 9, "没有日历", at(11), at(12)),
          item(9, 2, "开会", at(13), at(14)),
        ],
      };
    return "";
  },
};
const shown = title => [...document.querySelectorAll(".fc-event")].find(one => one.textContent.includes(title));

page("events of the chosen calendars stand where they belong, as text", path, { answers: native }, async () => {
  const meeting = await until(() => shown("onerror"));
  same([window.broken, document.querySelectorAll(".fc-event").length], [undefined, 3]);
  ok(shown("整天").closest(".fc-daygrid-body"), "a whole day stands above the hours");
  ok(meeting.closest(".fc-timegrid-body"), "a meeting stands among them");
  meeting.click();
  const { eventId, startDate, endDate } = calls("lookEvent")[0];
  same([eventId, startDate, endDate], [5, seconds(at(9)), seconds(at(10))]);
  key(meeting, "Delete");
  key(shown("整天"), "Delete");
  same(calls("deleteEvent"), [{ eventId: 5, originalStartTime: seconds(at(9)) }], "an event that may not go");
});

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
});

page("news and choices ask for events anew", path, { answers: native }, async () => {
  await until(() => shown("整天"));
  const before = calls("queryCalendarEvents").length;
  webui("notify_queryCalendars", {});
  await until(() => calls("queryCalendarEvents").length > before, "the events after a change of the calendars");
  const range = calls("queryCalendarEvents").at(-1);
  same(Number(range.endDate) - Number(range.startDate) >= 6 * 86400, true, "a week");
  webui("notify_createEvent", {});
  same(calls("newEvent"), [{ calendarId: 2, date: seconds(at(0)) }]);
  await click("[aria-label=月视图]");
  same(calls("updateViewType"), [{ viewType: "month" }]);
  [...document.querySelectorAll(".cal input")][2].click();
  same(calls("modifyCalendar"), [{ calendarId: 3, select: true }]);
  await click("[title=新建日历]");
  const name = await find(".editor .f");
  name.value = "家里";
  key(name, "Enter");
  same(calls("createCalendar"), [{ accountId: -1, name: "家里", color: { a: 255, r: 11, g: 112, b: 105 } }]);
  for (const call of ["notify_queryCalendarEvents", "notify_refreshTime"]) webui(call, {});
  webui("setAccountCalendarLoading", { accountId: -1 });
  await find(".account .spin");
});
