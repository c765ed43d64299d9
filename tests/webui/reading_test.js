const viewer = "/pages/mailViewer/mailViewer.html?account=1&mail=9007199254740995&translate=0";
const mail = (mailId, more = {}) => ({
  accountId: "1",
  mailId,
  order: mailId,
  date: "2026-05-14 10:42:00",
  subject: "海报",
  from: { name: "沈青禾", mail: "q@x.example" },
  to: [{ mail: "me@x.example" }],
  ...more,
});
const set = (mails, more = {}) => ({ sessionType: 1, title: "海报", user: "me@x.example", mails, ...more });
const body = name => `quorvane://webui/mailcontent/1/${name}/mail.html`;
const quiet = { "ui.readMailEvent": "{}" };
const opened = () =>
  calls("onWebReady")
    .filter(one => one.mailId)
    .map(one => one.mailId);

page("a hostile mail reaches neither the page nor the bridge", viewer, { answers: quiet }, async () => {
  webui(
    "showMail",
    set([mail("9007199254740995", { content: body("hostile"), subject: "<img src=x onerror='broken = 1'>" })], {
      title: "<img src=x onerror='broken = 1'>",
    }),
  );
  const frame = await findText("iframe");
  const inside = frame.contentDocument;
  resetInlineAttachment("moon@x", "quorvane://webui/mailpart/1/5/moon.png", "1", "9007199254740995");
  same(inside.getElementById("late").getAttribute("src"), "quorvane://webui/mailpart/1/5/moon.png");
  for (const id of ["script", "link", "anchor", "send"]) inside.getElementById(id).click();
  await wait(200);
  same(window.broken, undefined, "a script ran: that");
  same(document.querySelectorAll("h1 img, .from img").length, 0, "pictures made of text");
  ok(frame.contentDocument.getElementById("below"), "the mail was replaced");
  same(
    calls("ui.webviewLinkClicked")
      .filter(({ url }) => url.startsWith("http"))
      .map(({ url, text }) => [url, text]),
    [["https://shop.example/?a=1&b=2", "https://bank.example"]], // as it is seen
  );
  ok(calls("ui.webviewLinkClicked").length <= 2, "more links than clicks");
  inside.getElementById("link").dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true }));
  openMenuLink();
  same(calls("ui.webviewLinkClicked").at(-1).text, "https://bank.example", "opened by the menu");
});

// What was read before it has gone.
const standsAlone = () => until(() => document.querySelectorAll("article.mail").length === 1, "the end of what was read");

page("a mail that its own styles hide is read without them", viewer, { answers: quiet }, async () => {
  const find = async (name, id) => {
    webui("showMail", set([mail("7", { content: body(name) })]));
    await standsAlone();
    return (await findText("iframe:not(.coming)")).contentDocument.getElementById(id);
  };
  const text = await find("hidden", "text");
  ok(text.offsetHeight > 0, "it is hidden");
  same(getComputedStyle(text).visibility, "visible");
  same(getComputedStyle(text.ownerDocument.body).opacity, "1");
  same((await find("next", "preview")).offsetHeight, 0, "what only lists of mails show is");
});

page("a mail that comes as text is offered as it was sent", viewer, { answers: quiet }, async () => {
  webui("showMail", set([mail("7", { content: body("as-text") })]));
  (await until(() => document.querySelector(".notice button"))).click();
  same(calls("ui.readMailEvent").filter(one => one.showAsSent).length, 1);
});

page("a mail that will show something keeps its styles", viewer, { answers: quiet }, async () => {
  for (const name of ["fading", "picture"]) {
    webui("showMail", set([mail(name, { content: body(name) })]));
    await standsAlone();
    const text = (await findText("iframe:not(.coming)")).contentDocument.getElementById(name);
    same(getComputedStyle(text).color, "rgb(1, 2, 3)", name);
  }
});

page("native code hears when a mail is on the screen", viewer, { answers: quiet }, async () => {
  for (const number of [1, 2]) {
    webui("showMail", set([mail(String(number), { content: body("wide") })]));
    webui("tellOnScreen", { number });
    await until(() => calls("onScreen").some(call => call.number === number));
  }
});

page("what day it is, and when a mail came, native code knows", viewer, { answers: quiet }, async () => {
  const now = "2026-05-14 23:50:00";
  const dates = ["2026-05-14 00:20:00", "2026-05-13 23:40:00", "2025-04-05 02:30:00"];
  webui("showMail", set(dates.map((date, i) => mail(String(3 - i), { date, now }))));
  same(
    [...document.querySelectorAll("time")].map(one => one.textContent),
    ["今天 0:20", "昨天 23:40", "2025年4月5日 2:30"],
  );
});

page("the next mail is laid out ahead, and its pictures come once it is read", viewer, { answers: quiet }, async () => {
  const next = set([mail("8", { content: body("next") })]);
  webui("showMail", set([mail("7", { content: body("wide") })]));
  webui("prepareMails", next);
  const picture = (await findText("[data-ahead] iframe")).contentDocument.getElementById("moon");
  await wait(100);
  ok(picture.dataset.held, "a mail that nobody reads asks for its pictures");
  webui("showMail", next);
  const shown = document.querySelector(".mail:not([data-ahead]) iframe");
  ok(shown.contentDocument === picture.ownerDocument, "the text is loaded again");
  ok(picture.dataset.held, "the text waits for its pictures");
  await until(() => picture.src.endsWith("/moon.png"));
  webui("showMail", set([mail("7", { content: body("wide") })]));
  webui("showMail", next);
  ok(document.querySelector(".mail:not([data-ahead]) iframe") === shown, "what was just read is loaded again");
});

page("a mail that is printed as soon as it is shown has its pictures", viewer, { answers: quiet }, async () => {
  const next = set([mail("8", { content: body("next") })]);
  webui("showMail", set([mail("7", { content: body("wide") })]));
  webui("prepareMails", next);
  await findText("[data-ahead] iframe");
  webui("showMail", next);
  dispatchEvent(new Event("beforeprint"));
  const text = document.querySelector(".sheets .text").shadowRoot;
  same(text.querySelector("img").getAttribute("src"), "quorvane://webui/mailpart/1/5/moon.png");
  webui("showMail", set([mail("9")]));
  ok(text.isConnected, "who turns to another mail at once gets an empty sheet");
  dispatchEvent(new Event("afterprint"));
  ok(!text.isConnected, "the sheets stay");
});

page("a text keeps to the pane, and only its table is wider", viewer, { answers: quiet }, async () => {
  webui("showMail", set([mail("7", { content: body("wide") })]));
  const frame = await until(() => document.querySelector("iframe"));
  const text = await until(() => frame.contentDocument?.getElementById("text"));
  const room = () => document.querySelector(".body").clientWidth;
  await until(() => frame.clientWidth > room(), "the room for the table");
  await until(() => text.clientWidth <= room(), "a text as wide as the pane");
  ok(text.clientHeight > 30, "the text has one line");
});

page("the mail beside the one that is read is there at once", viewer, { answers: quiet }, async () => {
  const [first, next] = ["1", "2"].map(id => mail(id, { content: body("wide") }));
  webui("showMail", set([first]));
  webui("prepareMails", set([next]));
  await until(() => calls("layOut").length === 2, "the next mail");
  const frame = document.querySelector("[data-ahead] iframe");
  const text = frame.contentDocument;
  same(opened(), ["1"]);
  webui("showMail", set([next]));
  same([frame.contentDocument === text, !frame.closest("[data-ahead]")], [true, true], "the same text");
  same(opened(), ["1", "2"]);
  await until(() => document.querySelector("[data-ahead]"), "the one that was read stays near");
  webui("prepareMails", set([first]));
  dispatchEvent(new Event("beforeprint"));
  await wait(200); // the engine takes its time
  same(document.querySelector("[data-ahead]"), null, "a text beside the printed one is laid out on paper, too");
  dispatchEvent(new Event("afterprint"));
  await until(() => document.querySelector("[data-ahead]"), "it comes again");
  webui("showMail", set([first]));
  same(document.querySelectorAll("article.mail:not([data-ahead], [data-coming])").length, 1, "mails in sight");
});

page("a mail with thousands of pictures does not hold the page", viewer, { answers: quiet }, async () => {
  webui("showMail", set([mail("7", { content: body("wide") })]));
  const inside = (await findText("iframe")).contentDocument;
  const dot = "data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7";
  let loaded = 0;
  inside.addEventListener("load", ({ target }) => (loaded += target.nodeName === "IMG"), true);
  inside.body.innerHTML = `<img src="${dot}" width="20" height="20"> `.repeat(8000);
  await until(() => loaded === 8000, "all of its pictures");
});

page("the end of a text is there, however often its height has changed", viewer, { answers: quiet }, async () => {
  webui("showMail", set([mail("7", { content: body("wide") })]));
  const frame = await findText("iframe");
  const root = frame.contentDocument.documentElement;
  // Until a second is nearly over, for whoever counts by those.
  for (const begin = performance.now(); performance.now() < begin + 1000 || performance.now() % 1000 < 900; await wait(15))
    root.lastElementChild.append(document.createElement("p"), "a line");
  await until(() => frame.clientHeight >= root.offsetHeight, "room for the end");
});

page("the height of a frame comes to rest", viewer, { answers: quiet }, async () => {
  webui("showMail", set([mail("7", { content: body("wide") })]));
  const frame = await findText("iframe");
  let changes = 0;
  new ResizeObserver(() => ++changes).observe(frame);
  const countChanges = async html => {
    frame.contentDocument.body.innerHTML = html;
    await wait(1500);
    changes = 0;
    await wait(500);
    return changes;
  };
  ok((await countChanges("<p style='height: calc(100vh + 10px)'>")) < 5, "a text that grows with its frame does so for ever");
  same(await countChanges("<p style='position: absolute; top: 0; margin: 0; height: 900px'>below"), 0, "changes when a text lies outside the flow");
  same(frame.clientHeight, 900, "its room");
  const scroller = document.getElementById("page");
  scroller.scrollTop = 600;
  frame.contentDocument.body.append("a picture that comes late");
  await wait(500);
  same([changes, scroller.scrollTop], [0, 600], "changes, and the place of who reads below");
});

page("the space bar turns the pages of a text that was clicked", viewer, { answers: quiet }, async () => {
  webui("showMail", set([mail("7", { content: body("boats") })]));
  const frame = await findText("iframe");
  await until(() => frame.clientHeight > 1500, "room for the text");
  const scroller = document.getElementById("page");
  const press = (place, shiftKey = false) =>
    frame.contentDocument
      .querySelector(place)
      .dispatchEvent(new KeyboardEvent("keydown", { key: " ", shiftKey, bubbles: true, cancelable: true }));
  same([press("summary"), scroller.scrollTop], [true, 0], "it is for what can be unfolded");
  press("body");
  ok(scroller.scrollTop > 100, "the next page");
  press("body", true);
  same(scroller.scrollTop, 0, "and back");
});

page("mails take their place once their text stands, or after a moment", viewer, { answers: quiet }, async () => {
  const seen = () => {
    const mails = [...document.querySelectorAll("article")];
    return mails.filter(one => one.offsetHeight && getComputedStyle(one).visibility === "visible").map(one => one.innerText);
  };
  const show = (name, subject, ids = ["2", "1"]) => {
    const mails = ids.map(id => mail(subject + id, { from: { name: subject, mail: "a@x.example" }, content: body(name) }));
    webui("showMail", set(mails, { title: subject }));
  };
  webui("showMail", set([mail("9", { content: body("wide") })]));
  await findText("iframe");
  webui("prepareMails", set([])); // from now on what was read stays near
  const height = document.querySelector("article").offsetHeight;
  // However long the text takes here, the moment is longer.
  const later = setTimeout;
  window.setTimeout = (work, time, ...more) => (time === 100 ? 0 : later(work, time, ...more));
  show("wide", "2", ["1"]);
  show("wide", "3");
  show("wide", "4");
  same([seen().length, document.querySelector("h1").textContent], [1, "海报"], "what was read");
  same(document.querySelector("article:not([data-coming])").offsetHeight, height, "what was read is drawn anew: its height");
  await until(() => seen().length === 2, "the conversation");
  same([document.querySelectorAll("article.mail:not([data-ahead])").length, document.querySelector("h1").textContent], [2, "4"], "what is there");
  ok(ready.has(document.querySelector("iframe")), "its text does not stand");
  await until(() => document.querySelectorAll("article.mail").length === 2, "the end of what was read");
  window.setTimeout = later;
  show("missing", "5");
  await until(() => seen().length === 2 && seen().every(text => text.includes("5")), "one whose text does not come");
});

page("the frame that stands ready for the next text is seen by nobody", viewer, { answers: quiet }, async () => {
  webui("showMail", set([mail("7", { content: body("wide") })]));
  await until(() => document.querySelector("article[hidden]"), "the frame");
  webui("prepareMails", set([mail("8", { content: body("next") })]));
  await findText("[data-ahead] iframe");
  webui("showMail", set([mail("8", { content: body("next") })]));
  const shown = document.querySelector(".mail.open:not([data-ahead])");
  same(getComputedStyle(shown).borderTopWidth, "0px", "a line above the only mail");
});

page("a text that nobody waits for any more is not made", viewer, { answers: quiet }, async () => {
  const left = [];
  const open = XMLHttpRequest.prototype.open;
  XMLHttpRequest.prototype.open = function (method, url) {
    this.addEventListener("abort", () => left.push(url));
    open.call(this, method, url);
  };
  const names = ["wide", "next", "log", "boats"];
  for (const name of names) webui("showMail", set([mail(name, { content: body(name) })]));
  await until(() => document.querySelectorAll("article.mail").length === 1, "the last");
  same(left, ["next", "log"].map(body), "what was left");
});

page("a text that has gone is looked for no longer, and one that does not come ever less", viewer, { answers: quiet }, async () => {
  let timers = 0;
  const real = setTimeout;
  window.setTimeout = (...words) => (++timers, real(...words));
  for (const name of ["wide", "next", "missing"]) webui("showMail", set([mail(name, { content: body(name) })]));
  await wait(1000);
  timers = 0;
  await wait(500);
  ok(timers < 20, `there are ${timers} timers`);
});

page("a mail is read once it is opened", viewer, { answers: quiet }, async () => {
  webui("showMail", set([mail("3", { unread: true }), mail("2", { unread: true }), mail("1", { unread: true })]));
  const read = () => calls("markFlag").map(one => [one.mailId, one.unread]);
  same(read(), [["3", false]]);
  document.querySelector(".folded .line").click();
  same(read(), [["3", false], ["2", false]]);
});

page("who turns to another window and back sees no mark of the keys", viewer, { answers: quiet }, async () => {
  webui("showMail", set([mail("7", { content: body("wide") })]));
  const text = document.getElementById("page");
  const isMarked = () => text.dataset.unmarked === undefined;
  same([document.activeElement === text, isMarked()], [true, false]);
  text.dispatchEvent(new Event("blur")); // as the engine does when the window loses the keys
  ok(!isMarked(), "a mark at the side of the text");
  document.querySelector(".mark").focus();
  ok(isMarked(), "who comes back by the keys sees none");
});

page("a mail that is folded before its text has come is a line", viewer, { answers: quiet }, async () => {
  webui("showMail", set([mail("1", { content: body("log") })]));
  await until(() => document.querySelector("article[hidden] iframe"), "the place of the next");
  webui("showMail", set([mail("3"), mail("2")]));
  await until(() => document.querySelector(".open .spin"), "the sign that it is on its way");
  document.querySelector(".open .who").click();
  same(document.querySelectorAll(".spin, .folded > :not(.head)").length, 0, "what is left of it");
});

page("a text that somebody unfolds is laid out alone", viewer, { answers: quiet }, async () => {
  webui("showMail", set([mail("2", { content: body("wide") }), mail("1", { content: body("log") })]));
  new MutationObserver((_, watch) => {
    if (!document.querySelector("[data-ahead]")) return;
    watch.disconnect();
    document.querySelector(".line").click(); // while the other text is on its way
  }).observe(document, { childList: true, subtree: true });
  webui("prepareMails", set([mail("8", { content: body("next") })]));
  await until(() => !document.querySelector(".line"), "the other mail to unfold");
  same(document.querySelector("[data-ahead]"), null, "another text is laid out beside it");
  await until(() => document.querySelector("[data-ahead]"));
  ok(document.querySelectorAll(".body")[1].querySelector("iframe").style.height, "it comes before the text stands");
});

page("mails are fetched one after the other, and ids keep their digits", viewer, { answers: quiet }, async () => {
  webui("showMail", set([mail("9007199254740995"), mail("9007199254740993"), mail("9007199254740994")]));
  same([...document.querySelectorAll(".mail")].length, 3, "number of mails");
  const rows = () => [...document.querySelectorAll(".folded .line")];
  rows()[0].click();
  rows()[0].click();
  same(opened(), ["9007199254740995"], "reported before the first has come");
  const laidOut = () => calls("layOut").at(-1)?.mailId;
  same(laidOut(), "9007199254740993", "who is blamed if its text is there and never ends");
  resetContentSrc(body("hostile"), "1", "9007199254740995", true);
  same(laidOut(), "9007199254740995", "who is blamed if the text that has come never ends");
  same(opened().length, 2, "reported after it");
  same(calls("selectMail").map(one => one.byUser), [false, true, true], "who has opened them");
  setLoadFailed("1", opened()[1], 1);
  same([...opened()].sort(), ["9007199254740993", "9007199254740994", "9007199254740995"]);
  await click(".failed button");
  same(calls("ui.reloadMail").length, 1);
});

page(
  "a set that grows and shrinks keeps its order and its open mail",
  viewer,
  {
    answers: {
      "ui.readMailEvent": ({ loadMore }) =>
        loadMore && asked.filter(one => one.params.loadMore).length === 1 ? set([mail("10")]) : "{}",
    },
  },
  async () => {
    webui("showMail", set([mail("30"), mail("20")]));
    webui("addMails", set([mail("25")])); // before older ones have come
    const shown = () =>
      [...document.querySelectorAll(".mail")].map(one => one.querySelector("time").title && one.className);
    await until(() => shown().length === 4, "the older mail");
    await until(() => calls("loadMore").length === 2, "the question for the end");
    webui("appendNewMail", set([mail("40")], { appendType: 0 }));
    ok(shown()[0].includes("new"), "the new mail stands first");
    ok(shown()[1].includes("open"), "the open mail stays open");
    webui("notifyMailRemoved", { mailIds: [{ accountId: "1", mailId: "30" }] });
    ok(shown().length === 4 && shown()[0].includes("open"), "the next mail opens");
    same(
      calls("selectMail").map(one => one.mailId),
      ["30", "40"],
    );
  },
);

page("a long conversation keeps its place when others join", viewer, { answers: quiet }, async () => {
  const mails = Array.from({ length: 200 }, (_, i) => mail(String(1299 - i)));
  webui("showMail", set([mail("2000"), ...mails]));
  const page = document.getElementById("page");
  page.scrollTop = 3000;
  await wait(100);
  const seen = () => document.elementFromPoint(200, 300).closest(".mail");
  const line = seen(),
    { top } = line.getBoundingClientRect();
  for (const joining of ["2001", "1500"]) {
    webui("appendNewMail", set([mail(joining)], { appendType: 0 }));
    await wait(100);
    same([seen() === line, Math.round(line.getBoundingClientRect().top - top)], [true, 0], `place after ${joining}`);
  }
});

page(
  "links and files of a doubtful mail are asked about",
  viewer,
  {
    answers: {
      "ui.readMailEvent": params => ("reconfirmOpenFakeMailAttach" in params ? { continue: false } : "{}"),
    },
  },
  async () => {
    webui("showMail", set([mail("2", { content: body("hostile"), viduduzeTag: ["a%st_sys_fake%b"] })]));
    resetMailInfo({
      accountId: "1",
      mailId: "2",
      attaches: JSON.stringify([{ id: "7", name: "a.pdf", size: 1, type: 2 }]),
    });
    (await findText("iframe")).contentDocument.getElementById("link").click();
    same(calls("openFakeMailURL").length, 1);
    same(calls("ui.webviewLinkClicked").length, 0, "links opened unasked");
    await click(".file .open");
    await wait(50);
    same(calls("storage.openAttachment").length, 0, "files opened against the user's will");
    resetExtraInfos({ accountId: 1, mailId: 2, extraInfos: { closeSysFake: true } });
    await click(".file .open");
    await until(() => calls("storage.openAttachment").length === 1);
  },
);

page(
  "a file's menu does what its buttons do",
  viewer,
  { answers: { "ui.readMailEvent": "{}", "ui.showMenu": ({ items }) => items[calls("ui.showMenu").length - 1].menu_id } },
  async () => {
    webui("showMail", set([mail("2", { content: body("wide") })]));
    const attaches = JSON.stringify(["7", "8"].map(id => ({ id, name: `${id}.pdf`, size: 1, type: 2 })));
    resetMailInfo({ accountId: "1", mailId: "2", attaches });
    const [, card] = await until(() => document.querySelector(".file + .file") && document.querySelectorAll(".file"));
    for (const method of ["openAttachment", "saveAttachment", "saveAllAttachments"]) {
      const event = new MouseEvent("contextmenu", { bubbles: true, cancelable: true });
      ok(!card.querySelector(".name").dispatchEvent(event), "the text's own menu opens, too");
      const [asked] = await until(() => calls(`storage.${method}`).length && calls(`storage.${method}`), method);
      if (method !== "saveAllAttachments") same(asked.attachmentId, "8", method);
    }
  },
);

page("a large file that its server has deleted is not offered again", viewer, { answers: quiet }, async () => {
  webui("showMail", set([mail("2", { content: body("wide") })]));
  const attaches = JSON.stringify([{ id: "7", name: "film.mp4", size: 1, type: 3 }]);
  resetMailInfo({ accountId: "1", mailId: "2", attaches });
  const card = await until(() => document.querySelector(".file"));
  for (const [status, text, disabled] of [
    [3, "下载失败，点击重试", false],
    [4, "已被删除", true],
  ]) {
    webui("notifyAttachStatusChanged", { accountId: "1", mailId: "2", statusList: [{ attachmentId: "7", status }] });
    same(card.querySelector(".note").textContent, text);
    same(card.querySelector(".open").disabled, disabled, text);
  }
});

page("a meeting is answered, a receipt written", viewer, { answers: quiet }, async () => {
  webui("showMail", set([mail("22", { subject: "会议 <b>" })]));
  resetCalendarSrc("quorvane://webui/mailcalendar/1/22/calendar.json", "1", "22");
  const buttons = await until(
    () => document.querySelectorAll(".meeting button").length === 3 && document.querySelectorAll(".meeting button"),
  );
  ok(document.querySelector(".meeting").textContent.includes("已接受，在日历“工作 <b>”里"), "where it is");
  for (const button of buttons) button.click();
  same(
    calls("meetingReply").map(one => one.meetingReplyStatus),
    [1, 2, 3],
  );
  webui("notifyReadReceiptStatusChanged", { accountId: "1", mailId: "22", status: 2 });
  await click(".notice .link");
  same(calls("sendReadReceipt"), [{ accountId: "1", mailId: "22" }]);
  const receipt = JSON.parse(
    webApp({ method: "getReadReceiptContent", param: { language: "chs", accountId: "1", mailId: "22" } }),
  );
  ok(receipt.content.includes("会议 &lt;b&gt;"), receipt.content);
});

page("a cancellation that the server calls forged waits for the user's word", viewer, { answers: quiet }, async () => {
  webui("showMail", set([mail("25")]));
  resetCalendarSrc("quorvane://webui/mailcalendar/1/25/calendar.json", "1", "25");
  await click(".meeting button");
  const text = document.querySelector(".meeting").textContent;
  ok(text.includes("日历没有更改") && !text.includes("会议已取消"), text);
  same(calls("meetingTrust"), [{ accountId: "1", mailId: "25" }]);
});

page("whoever is invited by a list can answer, too", viewer, { answers: quiet }, async () => {
  webui("showMail", set([mail("24")]));
  resetCalendarSrc("quorvane://webui/mailcalendar/1/24/calendar.json", "1", "24");
  await until(() => document.querySelectorAll(".meeting button").length === 3);
});

page("an invitation in a file is answered by whom it names", viewer, { answers: quiet }, async () => {
  for (const [id, buttons] of [["22", 3], ["24", 0]]) {
    webui("showMail", set([mail(id, { forceHideMenu: true, isFile: true })]));
    resetCalendarSrc(`quorvane://webui/mailcalendar/1/${id}/calendar.json`, "1", id);
    await until(() => document.querySelector(".meeting"));
    same(document.querySelectorAll(".meeting button").length, buttons, id);
  }
});

page("after midnight an open mail is of yesterday", viewer, { answers: quiet }, async () => {
  webui("showMail", set([mail("23", { date: `${new Date().toISOString().slice(0, 10)} 0:05:00` })]));
  const text = () => document.querySelector(".mail time").textContent;
  same(text(), "今天 0:05");
  const clock = Date.now;
  Date.now = () => clock() + 864e5;
  document.dispatchEvent(new Event("visibilitychange"));
  Date.now = clock;
  same(text(), "昨天 0:05");
});
