const path = "/pages/settings/settings.html";
const text = JSON.stringify;
const key1 = (keyCode, more = {}) => ({ ctrl: true, alt: false, shift: false, keyCode, ...more });
const settings = (more = {}) => ({
  cloudProfile: { login: false },
  autoRun: true,
  defaultClient: false,
  safeLock: false,
  quitApp: false,
  choosePrefixLan: 0,
  customDpi: 0,
  version: "1",
  copyright: "c",
  mailTemplates: { custom: [{ name: "<b>邀请", id: "5" }], common: [] },
  accounts: [
    {
      accountId: "9007199254740993",
      email: "a@x.example",
      displayName: "书店",
      accountType: 2,
      authentication: false,
      useSignature: true,
      cloudSignatureInfo: "<img src=x onerror='broken = 1'><b>旧</b>",
    },
    { accountId: "", email: "old@x.example" },
  ],
  classification: text({
    "9007199254740993": text([
      {
        conditions: [{ type: "sender", condition: "include", value: "a" }],
        operations: [{ type: "move", value: "活动" }],
        disable: false,
        invalid: false,
      },
    ]),
  }),
  calendarSetting: text({ is24HoursFormat: true, reminderTime: 10, calendarDuration: 45 }),
  accountCalendars: text([]),
  shortcutSetting: text({ writeMail: key1(78) }),
  proxySetting: text({ appliedProxy: 0 }),
  ...more,
});
const events = () => asked.filter(one => one.method === "ui.settingEvent").map(one => one.params);
const press = words => [...document.querySelectorAll("button")].find(one => one.textContent === words).click();
const field = name => document.querySelector(`[name="${name}"]`);
const id = "9007199254740993";

page(
  "what the user does is told in the agreed words",
  path,
  {
    answers: {
      "ui.settingEvent": ({ defaultClient, shortcutSetting }) =>
        defaultClient
          ? Promise.reject(new Error("refused"))
          : shortcutSetting
            ? { shortcutSetting: text({ writeMail: key1(77, { state: 2 }) }) }
            : "1",
    },
  },
  async () => {
    webui("init", settings({ selectedAccountId: id }));
    const steps = [
      [() => field("autoRun").click(), { autoRun: false }],
      [() => document.querySelector('[name="quit"][value="true"]').click(), { quitapp: true }],
      [() => press("重新登录"), { reverifyAccount: { accountId: id } }],
      [() => press("启用"), { enableEmail: { email: "old@x.example" } }],
      [() => press("移除帐号"), { removeAccount: { accountId: id } }],
      [() => press("停用签名"), { removeSignature: { accountId: id, signatureId: 0 } }],
      [
        () => field(`rule ${id} 0`).click(),
        { enableClassification: { accountId: id, classificationId: 0, Enable: false } },
      ],
      [() => field("is24HoursFormat").click(), { calendarSetting: { is24HoursFormat: false } }],
      [() => press("登录"), { modifyCloudProfile: { login: "" } }],
    ];
    for (const [act, event] of steps) {
      act();
      same(events().at(-1), event);
    }
    const sender = field(`cloudSenderName ${id}`);
    sender.value = " 林 ";
    sender.dispatchEvent(new Event("change"));
    same(events().at(-1), { modifySenderName: { accountId: id, senderName: "林" } });
    field("defaultClient").click();
    await until(() => !field("defaultClient").checked, "the refused switch to go back");
    field("keys writeMail").click();
    key(field("keys writeMail"), "m", { ctrlKey: true, keyCode: 77 });
    same(events().slice(-3), [
      { shortcutModify: { state: 1 } },
      { shortcutModify: { state: 0 } },
      { shortcutSetting: { writeMail: { ctrl: true, alt: false, shift: false, keyCode: 77 } } },
    ]);
    await until(() => document.body.textContent.includes("和另一个快捷键相同"));
    same(window.broken, undefined, "a script ran: that");
  },
);

page("a rule says of which senders one is enough", path, {}, async () => {
  const said = conditions => {
    const all = conditions.map(([type, value, condition = "include"]) => ({ type, condition, value }));
    const rule = { conditions: all, operations: [{ type: "read" }], disable: false, invalid: false };
    webui("updateClassification", { accountId: id, classification: [rule] });
    return document.querySelector(`[name="rule ${id} 0"]`).closest(".row").textContent;
  };
  webui("init", settings());
  const one = said([["sender", "a"], ["sender", "b"], ["subject", "c"]]);
  ok(one.includes("发件人包含“a”或“b”，主题包含“c”"), one);
  const all = said([["sender", "a"], ["sender", "b", "notInclude"]]);
  ok(all.includes("发件人包含“a”，发件人不包含“b”"), all);
});

page("an account with rules on its server is offered none here", path, {}, async () => {
  const offered = hasOwnRules => {
    webui("init", settings({ accounts: [{ accountId: id, email: "a@x.example", hasOwnRules }] }));
    return [...document.querySelectorAll("button")].some(one => one.textContent.includes("新建规则"));
  };
  same([offered(false), offered(true)], [true, false]);
});

page("who chooses a section by the keys goes on in it", path, {}, async () => {
  webui("init", settings());
  press("网络代理");
  same(document.activeElement.getAttribute("aria-label"), "网络代理");
});

page(
  "a proxy is applied only when it is whole",
  path,
  { answers: { "ui.settingEvent": ({ proxyTest }) => (proxyTest ? "7" : "0") } },
  async () => {
    webui("init", settings());
    const select = field("proxy type");
    select.value = "3";
    select.dispatchEvent(new Event("change"));
    press("应用");
    same(events().length, 0, "requests for half a proxy");
    for (const [name, value] of [
      ["server", "127.0.0.1"],
      ["port", "1080"],
    ]) {
      field(`proxy ${name}`).value = value;
      field(`proxy ${name}`).dispatchEvent(new Event("input"));
    }
    press("测试");
    await until(() => document.body.textContent.includes("连不上这个代理"));
    press("应用");
    same(events().at(-1), { proxyApply: { server: "127.0.0.1", port: 1080, username: "", password: "", type: 3 } });
  },
);

page(
  "news from native code come in without taking what is being typed",
  path,
  { answers: { "ui.settingEvent": "1" } },
  async () => {
    webui("gotoLabel", "proxy");
    webui("init", settings({ selectedAccountId: id }));
    const sender = field(`displayName ${id}`);
    sender.focus();
    sender.value = "新的名";
    sender.setSelectionRange(1, 2);
    webui("setAccountAuthStatus", { accountId: id, verified: true });
    webui("init", settings({ accounts: [{ accountId: id, email: "a@x.example", displayName: "书店" }] }));
    const again = document.activeElement;
    same([again.name, again.value, again.selectionStart], [`displayName ${id}`, "新的名", 1]);
    webui("resetSignature", { accountId: id, useSignature: true, content: "%3Cb%3E%E6%96%B0%20%25%3C%2Fb%3E" });
    same(field(`signature ${id}`).textContent, "新 %");
    webui("updateClassification", { accountId: id, classification: [] });
    same(document.querySelector(`[name^="rule ${id}"]`), null);
    webui("updateAccountCalendars", [
      { accountId: id, accountName: "书店", accountEmail: "", enabled: true, status: "auth" },
    ]);
    [...document.querySelectorAll("section[aria-label=日历] button")]
      .find(one => one.textContent === "重新登录")
      .click();
    same(events().at(-1), { accountCalendar: { accountId: id, actionType: "auth" } });
    for (const [name, value] of [
      ["updateAccountCalendars", {}],
      ["updateSafeLockStatus", { safeLock: true }],
      ["setRelocationPath", { path: "" }],
      ["updateShortcutSettings", {}],
      ["setDefaultClientEnabled", { enabled: true }],
      ["updateMailTemplates", { mailTemplates: { custom: [], common: [] } }],
      ["resetMailPhoto", { accountId: id, email: "", url: "" }],
      ["updateCloudProfile", { login: true, profile: { nickname: "知远", job: "" } }],
      ["resetAccountTemplate", { accountId: id, writeTempId: "5", replyTempId: "", forwardTempId: "" }],
      ["updateAllAccounts", []],
      ["setAccountCalendarLoading", { accountId: id }],
    ])
      webui(name, value);
    ok(
      document.body.textContent.includes("在几个不同的文件夹里") && document.body.textContent.includes("知远"),
      "not all came in",
    );
  },
);

page(
  "a click counts although its button's section changes between press and release",
  path,
  { answers: { "ui.settingEvent": "1" } },
  async () => {
    const cloudProfile = { login: true, profile: { nickname: "知远", job: "" } };
    webui("init", settings({ cloudProfile }));
    const arrow = field(`open ${id}`);
    const drawn = arrow.parentElement.querySelector(".end > i").getBoundingClientRect();
    same(document.elementFromPoint(drawn.x + 2, drawn.y + 2)?.name, arrow.name, "what is under the arrow");
    const point = name => arrow.dispatchEvent(new PointerEvent(name, { bubbles: true }));
    point("pointerdown");
    webui("updateCloudProfile", { login: true, profile: { nickname: "若兰", job: "" } });
    ok(arrow.isConnected, "the pressed button has gone");
    point("pointerup");
    arrow.click();
    await until(() => field(`open ${id}`).getAttribute("aria-expanded") === "true");
    ok(document.body.textContent.includes("若兰"), "what came meanwhile does not show");
    ok(document.body.textContent.includes("在本机停用"), "the cloud's address cannot be put away here");
    webui("init", settings({ cloudProfile, unavailable: ["modifyCloudProfile"] }));
    ok(!document.body.textContent.includes("在本机停用"), "the cloud account shows without its service");
  },
);
