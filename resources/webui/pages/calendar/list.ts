// The accounts and their calendars, and the small card that changes one.
import { ask } from "../../common/bridge";
import { el, icon } from "../../common/dom";
import { cssColour, type Calendar, type CalendarAccount, type Colour } from "./types";

const palette = ["#$accent", "#2463B8", "#43772F", "#8F6000", "#B5571F", "#A9483D", "#7A4E96", "#556262"];
const troubles: Record<string, string> = {
  auth: "需要重新登录",
  caldav: "还没有开启日历服务",
  lost: "服务器上少了日程",
  net: "没有全部同步",
  program: "没有同步成功",
  refused: "有日程没有上传",
};

export const event = (action: string, value: object = {}) => ask("ui.calendarEvent", { [action]: value });

function toColour(hex: string): Colour {
  const [r, g, b] = [1, 3, 5].map(at => parseInt(hex.slice(at, at + 2), 16));
  return { a: 255, r, g, b };
}
const same = (a: Colour, b: Colour) => a.r === b.r && a.g === b.g && a.b === b.b;

// Beside the button that opened it; closed by Escape and by a click elsewhere.
function openCard(
  anchor: HTMLElement,
  calendar: Partial<Calendar>,
  save: (name: string, colour: Colour) => void,
  remove?: () => void,
): void {
  document.querySelector(".editor")?.remove();
  const fixed = ((calendar.calendarPermission ?? 0) & 1) !== 0;
  const name = el("input", {
    className: "f",
    value: calendar.name ?? "",
    placeholder: "日历名称",
    maxLength: 60,
    disabled: fixed,
  });
  let colour = calendar.color ?? toColour(palette[0]);
  const choices = [...palette.map(toColour), ...(palette.some(one => same(toColour(one), colour)) ? [] : [colour])];
  const form = el(
    "div",
    { className: "editor", role: "dialog", "aria-label": calendar.calendarId ? "更改日历" : "新建日历" },
    name,
    el(
      "div",
      { className: "colours", role: "radiogroup", "aria-label": "颜色" },
      choices.map(one =>
        el("input", {
          type: "radio",
          name: "colour",
          checked: same(one, colour),
          style: `--c:${cssColour(one)}`,
          onchange: () => {
            colour = one;
          },
        }),
      ),
    ),
    el(
      "div.tools",
      null,
      remove
        ? el(
            "button",
            {
              className: "link bad",
              onclick: () => {
                close();
                remove();
              },
            },
            "删除日历",
          )
        : el("span.grow"),
      el("button", { className: "b small main", onclick: () => done() }, calendar.calendarId ? "保存" : "新建"),
    ),
  );
  const done = () => {
    const text = name.value.trim();
    if (!text) return name.classList.add("wrong");
    close();
    save(text, colour);
  };
  const outside = (press: Event) => {
    if (!form.contains(press.target as Node)) close(false);
  };
  const close = (back = true) => {
    form.remove();
    removeEventListener("pointerdown", outside, true);
    if (back) anchor.focus();
  };
  form.onkeydown = press => {
    if (press.key === "Escape") close();
    else if (press.key === "Enter" && press.target !== form.querySelector(".link")) {
      press.preventDefault();
      done();
    }
  };
  document.body.append(form);
  const place = anchor.getBoundingClientRect();
  form.style.left = `${Math.min(place.left, innerWidth - 256)}px`;
  form.style.top = `${Math.max(8, Math.min(place.bottom + 4, innerHeight - form.offsetHeight - 8))}px`;
  addEventListener("pointerdown", outside, true);
  name.focus();
  name.select();
}

// `changed` asks for everything anew.
export function calendarList(accounts: CalendarAccount[], busy: Set<string>, changed: () => void): HTMLElement[] {
  const act = (action: string, value: object) =>
    event(action, value)
      .catch(() => "")
      .then(changed);
  const row = (calendar: Calendar) => {
    const { calendarId } = calendar;
    const input = el("input", {
      type: "checkbox",
      checked: calendar.select,
      onchange: () => void act("modifyCalendar", { calendarId, select: input.checked }),
    });
    const more =
      (calendar.calendarPermission & 3) === 3
        ? null
        : el(
            "button",
            { className: "t square", "aria-label": `更改${calendar.name}`, title: "更改" },
            icon("three-dots", "i14"),
          );
    if (more) {
      more.onclick = () =>
        openCard(
          more,
          calendar,
          (name, color) => {
            // One member in a request counts; both go one after the other.
            void (async () => {
              if (name !== calendar.name) await event("modifyCalendar", { calendarId, name }).catch(() => {});
              if (!same(color, calendar.color)) await event("modifyCalendar", { calendarId, color }).catch(() => {});
              changed();
            })();
          },
          calendar.calendarPermission & 2 ? undefined : () => void act("removeCalendar", { calendarId }),
        );
    }
    return el(
      "div",
      { className: "cal", style: `--c:${cssColour(calendar.color)}` },
      el("label", null, input, el("span.one", null, calendar.name)),
      more,
    );
  };
  return accounts.flatMap(account => {
    const add = account.createCalendar
      ? el(
          "button",
          { className: "t square", "aria-label": `在${account.accountName}新建日历`, title: "新建日历" },
          icon("plus-lg", "i12"),
        )
      : null;
    if (add)
      add.onclick = () =>
        openCard(add, {}, (name, color) => void act("createCalendar", { accountId: account.accountId, name, color }));
    const trouble = troubles[account.status];
    return [
      el(
        "div.account",
        null,
        el("span", { className: "one grow" }, account.accountName),
        busy.has(String(account.accountId))
          ? el("span", { className: "spin", role: "progressbar", "aria-label": "正在同步" })
          : null,
        add,
      ),
      trouble && !busy.has(String(account.accountId))
        ? el(
            "button",
            {
              className: "link trouble",
              onclick: () =>
                void event("verifyAccount", { accountId: account.accountId, actionType: account.status }).catch(
                  () => {},
                ),
            },
            trouble,
          )
        : null,
      ...account.calendarList.map(row),
    ].filter(one => one !== null);
  });
}
