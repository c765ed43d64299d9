const viewer = "/pages/mailViewer/mailViewer.html?account=1&mail=4&translate=0";
const mail = (mailId, name) => ({
  accountId: "1",
  mailId,
  order: mailId,
  date: "2026-05-14 10:42:00",
  subject: "Harbour",
  from: { name: "沈青禾", mail: "q@x.example" },
  to: [{ mail: "me@x.example" }],
  content: `quorvane://webui/mailcontent/1/${name}/mail.html`,
});
const set = mails => ({ sessionType: 1, title: "Harbour", user: "me@x.example", mails });
const counted = (texts, files = {}) => ({
  "ui.readMailEvent": ({ countWords }) =>
    countWords
      ? {
          found: Object.keys({ ...texts, ...files }).map(mailId => ({
            accountId: "1",
            mailId,
            text: texts[mailId] ?? 0,
            files: files[mailId] ?? 0,
          })),
        }
      : "{}",
});
const mails = () => [...document.querySelectorAll("article")];
const stand = () => until(() => mails().every(one => !one.matches(".open") || ready.has(one.querySelector("iframe"))));
const marked = () => document.querySelector(".hits > .on")?.getBoundingClientRect();

// "2/7 in 1": the hit, and which mail it is marked in.
async function look(words, step = 0) {
  const before = calls("found").length;
  webui("find", { words, step });
  await until(() => calls("found").length > before, `an answer to ${words}`);
  const { active, count } = calls("found").at(-1);
  const place = active ? await until(marked, `the mark of ${words}`) : null;
  const seen = place && document.elementFromPoint(place.x + 2, place.y + 2);
  return `${active}/${count} in ${mails().indexOf(seen?.closest("article"))}`;
}

const three = counted({ 4: 3, 3: 3, 2: 3, 1: 3 });
page("finding goes down the page, and opens folded mails", viewer, { answers: three }, async () => {
  webui("showMail", set(["4", "3", "2", "1"].map(id => mail(id, "boats"))));
  for (const i of [3, 1]) mails()[i].querySelector(".line").click();
  document.getElementById("page").scrollTop = 0;
  await stand();
  const places = [await look("boat")];
  ok(mails()[2].matches(".folded"), "a mail opens before its turn");
  for (let i = 0; i < 12; ++i) places.push(await look("boat", 1));
  const mailOf = i => `${(i % 12) + 1}/12 in ${Math.floor((i % 12) / 3)}`;
  same(places, places.map((_, i) => mailOf(i)));
  same(await look("boat", -1), "12/12 in 3", "the last one");
  // Other words begin at the top.
  const next = [await look("tomorrow"), await look("tomorrow", 1), await look("tomorrow", 1)];
  same(next, ["1/4 in 0", "2/4 in 1", "3/4 in 2"]);
  same(await look("old"), "1/4 in 0");
  const steps = [look("old", 1), look("old", 1), look("old", -1)];
  same((await Promise.all(steps)).at(-1), "2/4 in 1", "steps that come fast");
});

page("what reads the same is found, and what nobody sees is not", viewer, { answers: counted({}) }, async () => {
  webui("showMail", set([mail("4", "boats")]));
  await stand();
  const counts = {
    boat: 3, SAILBOAT: 1, strasse: 1, "grosse  straße": 1, jose: 1, harbour: 2, "no.7": 1, "see you tomorrow": 1,
    "a.m": 1, "a?m": 0, lists: 0, 沈青禾: 1, "q@x": 1, 详情: 0,
    οδος: 1, レポート: 1, 한: 1, "❤\uFE0F it": 1, отчёт: 1, أحمد: 1,
  };
  for (const [words, count] of Object.entries(counts)) {
    await look(words);
    same(calls("found").at(-1).count, count, words);
  }
  await click(".to .more");
  await look("me@x.example");
  same(calls("found").at(-1).count, 1, "an address among all that were unfolded");
  await look("old");
  const { height, y, bottom } = marked();
  ok(height > 0 && y > 0 && bottom < innerHeight, "a hit in what was folded is not in sight");
});

// A log in a box, and a line that is cut off.
page("marks stay in the box of their text, and go with it", viewer, { answers: counted({}) }, async () => {
  webui("showMail", set([mail("4", "log")]));
  await stand();
  const text = document.querySelector("article iframe").contentDocument;
  const [log, line] = text.querySelectorAll("pre, div");
  const place = one => {
    const [frame, { x, y, width, height }] = [text.defaultView.frameElement, one].map(it => it.getBoundingClientRect());
    return new DOMRect(x + frame.x, y + frame.y, width, height);
  };
  const within = (a, b) => a.x >= b.x - 1 && a.y >= b.y - 1 && a.right <= b.right + 1 && a.bottom <= b.bottom + 1;
  const places = () => [...document.querySelectorAll(".hits > mark")].map(one => one.getBoundingClientRect());
  same(await look("mast"), "1/41 in 0");
  ok(places().length > 2 && places().every(one => within(one, place(log))), "a mark outside of its box");
  await look("mast", 20);
  ok(within(marked(), place(log)) && log.scrollTop > 0, "a hit further down in the box");
  const before = marked().y;
  log.scrollTop += 10;
  await until(() => Math.abs(marked().y - before + 10) < 1, "its mark to follow");
  same(await look("mast", -21), "41/41 in 0");
  ok(within(marked(), place(line)) && line.scrollLeft > 0, "a hit in what is cut off");
  same(await look("mas"), "1/41 in 0", "other words, in a box that has been scrolled");
  ok(within(marked(), place(log)), "the first hit in the box");
  await look("mas", -1);
  webui("find", { words: "", step: 0 });
  same(line.scrollLeft, 0, "the line as it was");
});

// Its files are listed a moment after it has opened.
const withFiles = {
  ...counted({}, { 3: 1, 2: 1 }),
  onWebReady: ({ mailId }) => {
    if (!mailId) return;
    const attaches = JSON.stringify(mailId < 4 ? [{ id: "7", name: "Mast.pdf", size: 1, type: 2 }] : []);
    setTimeout(() => {
      resetMailInfo({ accountId: "1", mailId, attaches });
      resetContentSrc(mail(mailId, "next").content, "1", mailId, false);
    }, 100);
  },
};
page("the name of a file is found in a mail that is folded", viewer, { answers: withFiles }, async () => {
  webui("showMail", set(["4", "3", "2"].map(id => mail(id, "next"))));
  await stand();
  same([await look("mast"), await look("mast", 1), await look("mast", 1)], ["1/2 in 1", "2/2 in 2", "1/2 in 1"]);
});

const late = {};
page("a new mail is counted again when its text has come", viewer, { answers: counted(late) }, async () => {
  webui("showMail", set([mail("4", "boats")]));
  await stand();
  same(await look("boat"), "1/3 in 0");
  webui("appendNewMail", { ...set([mail("5", "boats")]), appendType: 0 });
  await until(() => calls("countWords").length === 1, "the first question");
  await wait(100);
  late[5] = 3;
  updateMailStatus([{ accountId: "1", mailId: "5", summary: "Our sailboat lies" }]);
  await until(() => calls("found").at(-1).count === 6, "the hits of the new mail");
});

const offline = {
  ...counted({ 5: 3, 3: 2, 2: 8 }),
  onWebReady: ({ mailId }) => void (mailId === "3" && setLoadFailed("1", "3", 1)),
};
page("the number of hits follows what happens, and the end leaves the page", viewer, { answers: offline }, async () => {
  webui("showMail", set([mail("4", "next"), { ...mail("3"), content: "" }, mail("2", "boats")]));
  await stand();
  same(await look("boat"), "1/3 in 2", "a mail that does not come, and one with less than was counted");
  const place = marked().y;
  webui("appendNewMail", { ...set([mail("5", "boats")]), appendType: 0 });
  await until(() => calls("found").at(-1).count === 6, "the hits of a new mail");
  same([calls("found").at(-1).active, Math.abs(marked().y - place) < 2], [4, true], "the hit that is read");
  webui("notifyMailRemoved", { mailIds: [{ accountId: "1", mailId: "5" }] });
  await until(() => calls("found").at(-1).count === 3, "without it");
  same(await look("boat", 1), "2/3 in 2");
  const scrolled = document.getElementById("page").scrollTop;
  webui("find", { words: "", step: 0 });
  await wait(100);
  same([document.getElementById("page").scrollTop, document.querySelectorAll(".hits").length], [scrolled, 0]);
});
