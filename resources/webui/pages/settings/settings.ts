// The settings: one page of sections, each drawn from the document that native code sends.
import { expose, ready } from "../../common/bridge";
import { byId, el, icon } from "../../common/dom";
import { accountSection, opened } from "./accounts";
import { busyCalendars, calendarSection, reportBusy } from "./calendars";
import { aboutSection, generalSection, lockSection, noticeSection, placeSection } from "./general";
import { proxySection } from "./proxy";
import { redraw, setUnavailable } from "./rows";
import { ruleSection, templateSection } from "./rules";
import { shortcutSection } from "./shortcuts";
import type {
  Account,
  AccountCalendar,
  CloudProfile,
  Rule,
  Settings,
  Shortcut,
  Templates,
  TemplateChoice,
} from "./types";

type Name =
  | "account"
  | "general"
  | "notice"
  | "rules"
  | "mailtemplate"
  | "calendar"
  | "shortcut"
  | "proxy"
  | "lock"
  | "relocation"
  | "about";

const sections: [Name, string, string, (settings: Settings, draw: () => void) => HTMLElement[]][] = [
  ["account", "邮箱帐号", "envelope-at", accountSection],
  ["general", "常规", "sliders", generalSection],
  ["notice", "新邮件提醒", "bell", noticeSection],
  ["rules", "收信规则", "funnel", ruleSection],
  ["mailtemplate", "邮件模板", "layout-text-window-reverse", templateSection],
  ["calendar", "日历", "calendar3", calendarSection],
  ["shortcut", "快捷键", "keyboard", shortcutSection],
  ["proxy", "网络代理", "globe", proxySection],
  ["lock", "安全锁", "lock", lockSection],
  ["relocation", "数据位置", "device-hdd", placeSection],
  ["about", "关于", "info-circle", aboutSection],
];

const page = byId("page");
let settings: Settings | null = null;
let relocationPath: string | undefined; // no part of the document
const parts = new Map<Name, { part: HTMLElement; place: HTMLElement; content: HTMLElement }>();

for (const [name, title, drawing] of sections) {
  const content = el("div");
  const part = el("section", { className: "part", "aria-label": title, tabIndex: -1 }, el("h2", null, title), content);
  const enter = () => {
    go(name);
    part.focus({ preventScroll: true }); // the next Tab leads to its first field
  };
  const place = el("button", { className: "place", title, onclick: enter }, icon(drawing), title);
  parts.set(name, { part, place, content });
}

function draw(...names: Name[]): void {
  if (!settings) return;
  for (const [name, , , make] of sections) {
    if (names.length && !names.includes(name)) continue;
    const { part, place, content } = parts.get(name)!;
    const made = make(settings, () => draw(name));
    part.hidden = place.hidden = !made.length;
    redraw(content, made);
  }
}

let chosen: Name = "account",
  until = 0;

function mark(name: Name): void {
  chosen = name;
  for (const [key, { place }] of parts) {
    place.classList.toggle("on", key === name);
    place.setAttribute("aria-current", String(key === name));
  }
}

function go(name: Name): void {
  if (!parts.has(name)) return;
  until = Date.now() + 100; // the last sections are too short to reach the top
  mark(name);
  page.scrollTop = parts.get(name)!.part.offsetTop + 1; // it is rounded, and the border above would show
}

page.addEventListener(
  "scroll",
  () => {
    if (Date.now() < until) return;
    const at = page.scrollTop + 80;
    const seen = [...parts].filter(([, { part }]) => !part.hidden && part.offsetTop <= at).pop();
    if (seen && seen[0] !== chosen) mark(seen[0]);
  },
  { passive: true },
);

// Five members are JSON within the JSON, and the rules of each account once more.
function init(document: Record<string, unknown>): void {
  const first = !settings;
  const read = (name: string, otherwise: unknown) => {
    const value = document[name];
    return typeof value === "string" ? (value ? JSON.parse(value) : otherwise) : (value ?? otherwise);
  };
  const rules = Object.entries(read("classification", {}) as Record<string, unknown>).map(([id, list]) => [
    id,
    typeof list === "string" ? JSON.parse(list || "[]") : list,
  ]);
  const photos = new Map(settings?.accounts.map(account => [account.accountId, account.photo]));
  settings = {
    ...settings,
    ...document,
    classification: Object.fromEntries(rules),
    calendarSetting: read("calendarSetting", {}),
    accountCalendars: asList(read("accountCalendars", [])),
    shortcutSetting: read("shortcutSetting", {}),
    proxySetting: read("proxySetting", { appliedProxy: 0 }),
    relocationPath,
  } as Settings;
  for (const account of settings.accounts) account.photo ??= photos.get(account.accountId);
  const { selectedAccountId } = settings;
  delete settings.selectedAccountId;
  setUnavailable(settings.unavailable);
  if (selectedAccountId) opened.add(selectedAccountId);
  else if (first && settings.accounts.length === 1) opened.add(settings.accounts[0].accountId);
  draw();
  if (first) {
    byId("places").append(...[...parts.values()].map(({ place }) => place));
    page.append(...[...parts.values()].map(({ part }) => part));
  }
  if (first || selectedAccountId) go(selectedAccountId ? "account" : chosen);
}

const asList = <T>(value: T[] | object): T[] => (Array.isArray(value) ? value : []);

// Changes one account, and draws what shows it.
function change(accountId: string | number, update: Partial<Account>, ...names: Name[]): void {
  const account = settings?.accounts.find(one => one.accountId === String(accountId));
  if (!account) return;
  Object.assign(account, update);
  draw(...names);
}

function set(update: Partial<Settings>, ...names: Name[]): void {
  if (!settings) return;
  Object.assign(settings, update);
  draw(...names);
}

expose({
  webui: {
    init,
    gotoLabel: (name: Name | { label: Name }) => go(typeof name === "string" ? name : name.label),
    updateAllAccounts: (accounts: Account[]) => {
      const photos = new Map(settings?.accounts.map(account => [account.accountId, account.photo]));
      set(
        { accounts: accounts.map(account => ({ photo: photos.get(account.accountId), ...account })) },
        "account",
        "rules",
        "mailtemplate",
      );
    },
    updateCloudProfile: (profile: CloudProfile) => {
      const avatar = settings?.cloudProfile.profile?.avatar;
      set(
        { cloudProfile: profile.profile ? { ...profile, profile: { avatar, ...profile.profile } } : profile },
        "account",
      );
    },
    setAccountAuthStatus: ({ accountId, verified }) => change(accountId, { authentication: verified }, "account"),
    resetAccountTemplate: ({ accountId, ...mailTemplate }: TemplateChoice & { accountId: string }) =>
      change(accountId, { mailTemplate }, "account", "mailtemplate"),
    updateMailTemplates: ({ mailTemplates }: { mailTemplates: Templates }) =>
      set({ mailTemplates }, "account", "mailtemplate"),
    updateAccountCalendars: (list: AccountCalendar[] | object) => {
      busyCalendars.clear();
      set({ accountCalendars: asList(list) }, "calendar");
    },
    setAccountCalendarLoading: ({ accountId }) => {
      reportBusy(accountId);
      draw("calendar");
    },
    updateShortcutSettings: (shortcutSetting: Record<string, Shortcut>) => set({ shortcutSetting }, "shortcut"),
    setDefaultClientEnabled: ({ enabled }) => set({ defaultClient: enabled }, "general"),
    resetMailPhoto: ({ accountId, url }) => change(accountId, { photo: url }, "account"),
    resetSignature: ({ accountId, useSignature, content }) =>
      change(accountId, { useSignature, cloudSignatureInfo: decodeURIComponent(content ?? "") }, "account"),
    updateClassification: ({ accountId, classification }: { accountId: string; classification: Rule[] }) => {
      if (settings) set({ classification: { ...settings.classification, [accountId]: classification } }, "rules");
    },
    updateSafeLockStatus: ({ safeLock }) => set({ safeLock }, "lock"),
    setRelocationPath: ({ path }) => {
      relocationPath = path;
      set({ relocationPath }, "relocation");
    },
  },
});
ready();
