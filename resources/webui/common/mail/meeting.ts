// The card of a meeting that came with a mail.
import { tell } from "../bridge";
import { el, icon } from "../dom";
import { nameOf, type Ids } from "./types";

enum Update {
  kNone = 0,
  kCancelled = 1,
  kChanged = 2,
}
interface Person {
  name?: string;
  email: string;
  status?: number;
}
export interface Meeting {
  method: string;
  subject: string;
  time: string;
  halfDays?: boolean; // the user reads "下午3:00", not "15:00"
  location?: string;
  description?: string;
  organizer?: Person;
  isOrganizer: boolean;
  byOrganizer?: boolean; // false: somebody else has sent the mail
  another?: boolean; // and the organiser's own meeting is in the calendar
  forged?: boolean; // the mail server says so: nothing was changed
  attendees?: Person[];
  status: number; // 0 not invited, 1 open, 2 accepted, 3 declined, 4 tentative
  replies?: { accepted: number; declined: number; tentative: number };
  calendar?: string; // in which it is
  update: Update; // since this mail
  expired: boolean;
  before?: { time?: string; location?: string; subject?: string }; // what the organiser has changed since the answer
}

const answers: [string, string, number][] = [
  ["接受", "check-lg", 1],
  ["拒绝", "x-lg", 2],
  ["暂定", "question-lg", 3],
];
const said = ["", "还没有答复", "已接受", "已拒绝", "暂定参加"];

export function meetingCard(ids: Ids, meeting: Meeting, active: boolean): HTMLElement {
  const event = (action: string, more: object) =>
    tell("ui.readMailEvent", { [action]: { accountId: ids.accountId, mailId: ids.mailId, ...more } });
  const row = (name: string, ...text: (string | Node)[]) =>
    el("div.row", null, icon(name, "i14"), el("span", { className: "grow" }, text));
  const person = (one: Person) => nameOf({ mail: one.email, name: one.name });
  const { replies, attendees = [], before = {} } = meeting;
  const hours = (text = "") =>
    meeting.halfDays
      ? text.replace(/\b(\d{1,2}):(\d\d)\b/g, (_, hour, minute) => `${hour < 12 ? "上午" : "下午"}${(Number(hour) + 11) % 12 + 1}:${minute}`)
      : text;
  const old = (text?: string) => (text ? [el("s.hint", null, text), " "] : []);
  const byStranger = meeting.method === "cancel" && meeting.byOrganizer === false && meeting.update !== Update.kCancelled;
  const over = (meeting.method === "cancel" && !meeting.forged) || meeting.update === Update.kCancelled;
  const note = byStranger
    ? "不是发起人发来的取消通知，日历没有更改"
    : over
      ? "会议已取消"
      : meeting.forged
        ? `邮件服务器认为这封邮件是伪造的，${meeting.method === "reply" ? "答复没有计入" : "日历没有更改"}`
      : meeting.update === Update.kChanged
        ? "会议已更改，以较新的邀请为准"
        : meeting.expired
          ? "会议已结束"
          : meeting.another
            ? "不是发起人发来的邀请，答复后日历里原来的会议不变"
            : Object.keys(before).length && !meeting.isOrganizer
              ? "发起人更改了这次会议"
              : "";
  const card = el(
    "section",
    { className: "meeting", "aria-label": "会议" },
    before.subject ? el("s.hint", null, before.subject) : null,
    el("b", null, meeting.subject || "（无主题）"),
    note ? el("span", { className: over ? "note bad" : "note" }, note) : null,
    row("clock", ...old(hours(before.time)), hours(meeting.time)),
    meeting.location || before.location ? row("geo-alt", ...old(before.location), meeting.location ?? "") : null,
    row(
      "people",
      `${meeting.organizer ? `${person(meeting.organizer)} 发起` : ""}`,
      attendees.length
        ? `　${attendees.slice(0, 8).map(person).join("、")}${attendees.length > 8 ? ` 等${attendees.length}人` : ""}`
        : "",
    ),
    meeting.isOrganizer && replies
      ? row("check2-all", `${replies.accepted}人接受，${replies.declined}人拒绝，${replies.tentative}人暂定`)
      : null,
  );
  const tools = el("div", { className: "tools" });
  if (active && !over && !byStranger && meeting.forged && meeting.method !== "request") {
    const text = meeting.method === "reply" ? "仍然计入" : "仍然取消会议";
    tools.append(el("button", { className: "b small", onclick: () => event("meetingTrust", {}) }, text));
    card.append(tools);
  }
  if (!active || over || meeting.update === Update.kChanged || meeting.method !== "request") return card;
  if (meeting.isOrganizer) {
    if (meeting.expired) return card;
    for (const [text, type] of [
      ["更改会议", 1],
      ["取消会议", 2],
    ] as const) {
      tools.append(
        el(
          "button",
          { className: "b small", onclick: () => event("meetingChange", { meetingChangeType: type }) },
          text,
        ),
      );
    }
  } else {
    // Also who is not named: a list has passed it on to him.
    for (const [text, drawing, status] of answers) {
      const chosen = meeting.status === status + 1;
      tools.append(
        el(
          "button",
          {
            className: `b small${chosen ? " on" : ""}`,
            "aria-pressed": chosen,
            disabled: meeting.expired,
            onclick: () => event("meetingReply", { meetingReplyStatus: status }),
          },
          icon(drawing, "i12"),
          text,
        ),
      );
    }
    const place = meeting.calendar ? `，在日历“${meeting.calendar}”里` : "";
    tools.append(el("span", { className: "hint" }, (said[meeting.status] ?? "") + (meeting.status > 1 ? place : "")));
  }
  card.append(tools);
  return card;
}
