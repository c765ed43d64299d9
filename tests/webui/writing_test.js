const path = "/pages/write/writemail.html";
const compose = (meta, origin = "") => ({
  compose: {
    fontFamily: "Noto Sans CJK SC",
    originFontFamily: "Noto Serif CJK SC",
    fontSize: "14px",
    origin,
    meta: { language: "chs", ...meta },
  },
});
const reference = {
  from: { name: "沈青禾", mail: "q@x.example" },
  to: [{ mail: "me@x.example" }],
  date: "2026-05-14 10:42:00",
  subject: "<img src=x onerror='broken = 1'>",
};
const picture = (width, height) =>
  `<img width=${width} height=${height} src="data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7">`;
const text = () => document.getElementById("text");
const type = words => document.execCommand("insertText", false, words);
const press = (name, more) => key(document.activeElement, name, more);
const enter = () =>
  document.activeElement.dispatchEvent(
    new InputEvent("beforeinput", { inputType: "insertParagraph", bubbles: true, cancelable: true }),
  );
const content = (format = 0) => JSON.parse(webApp({ method: "getMailContent", param: { format } }));
const parsed = (format = 0) => new DOMParser().parseFromString(content(format).content, "text/html");
const changes = () => calls("ui.setEditTextChanged").length;

page(
  "what was typed before the text was there stands in it",
  path,
  { data: compose({ type: "reply", reference, signature: "<b>林</b>" }, "<p>原文</p>"), typed: "你好，\n明天见" },
  async () => {
    writeMail.cursorFocus();
    type("！");
    same([...text().children].slice(0, 2).map(line => line.textContent).join("|"), "你好，|明天见！");
    same(window.name.startsWith("ahead"), false, "it would come again");
  },
);

page("a list that begins by itself has no blank before its first words", path, { data: compose({ type: "normal" }) }, () => {
  for (const [mark, list] of [["1.", "OL"], ["*", "UL"]]) {
    text().replaceChildren();
    writeMail.cursorFocus();
    type(mark);
    key(text(), " ");
    type("x");
    same([text().querySelector("li").parentElement.nodeName, text().textContent], [list, "x"]);
  }
  text().innerHTML = `<div>${picture(9, 9)}*</div>`;
  writeMail.cursorFocus();
  getSelection().collapse(text().querySelector("div").lastChild, 1);
  key(text(), " ");
  ok(text().querySelector("li img"), text().innerHTML);
});

// Without a change that native code hears of, closing the window would ask for nothing.
page("an answer can be written and saved where the mail cannot be read", path, { data: { compose: undefined }, typed: "你好" }, () => {
  type("！");
  same([parsed().body.textContent.trim(), changes() > 0], ["你好！", true]);
});

page(
  "a hostile mail is answered, and restyles nothing",
  path,
  {
    data: compose(
      { type: "reply", reference, signature: "<b>林</b>" },
      `<style>@import "https://evil.example/a.css"; body, .file { color: rgb(1, 2, 3) }
    @font-face { font-family: "Noto Sans CJK SC"; src: url(data:font/woff2;base64,) } @media screen { div { display: none } }
    body ~ *, html > body.x:not(a ~ b) + * { display: none } @keyframes qx-spin { to { width: 99px } }
    p::after { content: "\\3c/style>\\3cimg src=x onerror='broken = 1'>" }</style>
   <body onload="broken = 1"><p>原文</p><script>broken = 1</script><img src=x onerror="broken = 1"><a href="javascript:broken = 1">x</a>
   <iframe srcdoc="<script>parent.broken = 1</script>"></iframe><form><input name="a"></form>
   <b style="position: fixed; top: -900px; left: 0; width: 900px; height: 2000px; z-index: 9">cover</b>
   <i class="qx-at" data-email="evil@x.example">@</i><i class="qx-macro" data-macro="cursor">here</i><table width="600"><tr><td>t`,
    ),
  },
  async () => {
    await wait(100);
    same(window.broken, undefined, "a script ran: that");
    const quoted = text().querySelector("blockquote");
    same(getComputedStyle(quoted.querySelector("p")).color, "rgb(1, 2, 3)", "its own colour");
    ok(getComputedStyle(text().firstElementChild).display !== "none", "the answer is hidden");
    ok(!/@font-face|qx-spin/.test(quoted.innerHTML), "letters and movements of the client's own");
    const { x, y } = text().firstElementChild.getBoundingClientRect();
    ok(!quoted.contains(document.elementFromPoint(x + 5, y + 5)), "the answer is covered");
    const sender = text().querySelector(".qx-head > *").getBoundingClientRect();
    ok(!quoted.contains(document.elementFromPoint(sender.x + 5, sender.y + 5)), "who has sent it is covered");
    same(quoted.querySelectorAll("script, iframe, form, input, [onerror], a[href]").length, 0, "dangerous elements");
    same(quoted.querySelector("table").getAttribute("width"), "600");
    writeMail.cursorFocus();
    ok(!quoted.contains(getSelection().anchorNode), "it takes the caret");
    const sent = content();
    ok(!text().querySelector(".qx-head").spellcheck && !sent.content.includes("spellcheck"), "names are spelled");
    const again = document.createElement("div");
    again.innerHTML = sent.content; // what the receiver, or the next draft, reads
    same(again.querySelectorAll("img[onerror]").length, 0, "pictures made of a style sheet");
    same([sent.attachSignDetected, sent.mailList, sent.attachmentIds], [false, [], []]);
    same(changes(), 0, "an untouched mail: changes");
    quoted.append(document.createElement("div"));
    ok(getComputedStyle(quoted.lastChild).display !== "none", "what is written below the original is hidden");
  },
);

page(
  "pictures of a forwarded mail keep their shape",
  path,
  {
    data: compose(
      { type: "forward", reference },
      `<p>海港</p>${picture(4000, 2000)}<table cellspacing=0 cellpadding=0><tr><td>${picture(90, 30)}<tr><td>${picture(90, 30)}</table>`,
    ),
  },
  async () => {
    await wait(100);
    const [{ offsetWidth: width, offsetHeight: height }, upper, lower] = text().querySelectorAll("img");
    ok(width < 4000 && width === 2 * height, `${width} x ${height}`);
    same(lower.getBoundingClientRect().top - upper.getBoundingClientRect().top, 30, "slices without a gap");
    same(changes(), 0);
  },
);

page(
  "what is written is what is sent",
  path,
  {
    data: compose(
      {
        type: "reply",
        reference,
        signature: "<i>签名附件</i>",
        attachment: [{ id: "-1", name: "a.docx", size: "10", type: 2 }],
      },
      "<p>附件在原文</p>",
    ),
  },
  async () => {
    cmd.focusEditor();
    type("你好 @");
    await until(() => calls("getAtContact").length === 1, "the offer of contacts");
    webui("insertAtElement", { name: "许<b>", email: "xu@x.example" });
    type("见");
    enter();
    cmd.setBold();
    type("粗");
    await until(() => calls("ui.setToolbarStatus").at(-1)?.bold === true, "bold in the tools");
    const mail = parsed();
    same(mail.querySelector(".qx-mail").firstElementChild.textContent, "你好 @许<b>\u00A0见");
    same(
      [...mail.querySelectorAll("b")].some(one => one.textContent === "粗"),
      true,
      "bold",
    );
    same(mail.querySelectorAll(".qx-at, [contenteditable], [id^=squire]").length, 0, "traces of editing");
    const draft = content(1);
    same([draft.mailList, draft.attachmentIds, draft.attachSignDetected], [["xu@x.example"], ["-1"], false]);
    type("，附上样张");
    same(content().attachSignDetected, true);
    await click(".file [title=移除]");
    same([calls("ui.removeAttachment"), content().attachmentIds], [[{ ids: ["-1"] }], []]);
  },
);

page(
  "what is written after a link stands behind it, and the link around the caret is changed as a whole",
  path,
  { data: compose({ type: "normal" }) },
  async () => {
    const links = () => [...parsed().querySelectorAll("a")].map(one => [one.getAttribute("href"), one.textContent]);
    cmd.focusEditor();
    type("见");
    cmd.createLink("http://x.example/plan");
    type("，谢谢");
    same(text().firstElementChild.textContent, "见x.example/plan，谢谢");
    same(links(), [["http://x.example/plan", "x.example/plan"]]);
    getSelection().collapse(text().querySelector("a").firstChild, 4);
    await wait(50);
    cmd.createLink("mailto:xu@x.example");
    type("！");
    same(text().firstElementChild.textContent, "见xu@x.example！，谢谢");
    same(links(), [["mailto:xu@x.example", "xu@x.example"]]);
  },
);

page(
  "a template is changed once, below it the original stays",
  path,
  { data: compose({ type: "reply", reference, signature: "旧签名" }, "<p>原文") },
  async () => {
    const mark = name => `<span class="qx-macro" data-macro="${name}">x</span>`;
    writeMail.changeMailTemplate({
      htmlContent: `<div>${mark("receiver")}你好，${mark("cursor")}</div><div>${mark("signature")}</div><script>broken = 1</script>`,
    });
    writeMail.fillMailTemplate({ receiver: "青<禾", sender: "林", signature: "<b>新签名</b>", signatureType: 1 });
    await wait(50);
    same(changes(), 2, "one change for each call: changes");
    writeMail.fillMailTemplate({ signature: "第三个" });
    await wait(50);
    same(changes(), 3);
    writeMail.cursorFocus();
    type("早");
    const mail = parsed();
    same(mail.querySelector(".qx-mail").firstElementChild.textContent, "青<禾你好，早");
    same(mail.querySelector(".qx-signature").textContent, "第三个");
    ok(mail.querySelector(".qx-original blockquote").textContent.includes("原文"), "the original went");
    ok(!mail.body.textContent.includes("旧签名"), "the old signature stays");
  },
);

page(
  "a template is one step to undo, and so is a signature",
  path,
  { data: compose({ type: "normal", htmlContent: '<div>a<span class="qx-macro" data-macro="cursor">x</span></div>', signature: "Lin" }) },
  async () => {
    const seen = [];
    const see = () => seen.push([...text().children].map(row => row.textContent).join("|"));
    writeMail.cursorFocus();
    type("b");
    await wait(0);
    writeMail.fillMailTemplate({ signature: "Office" });
    type("c");
    await wait(0);
    const mark = name => `<span class="qx-macro" data-macro="${name}">x</span>`;
    writeMail.changeMailTemplate({ htmlContent: `<div>d${mark("name")}${mark("cursor")}</div>` });
    writeMail.fillMailTemplate({ sender: "e", signature: "Office" });
    writeMail.cursorFocus();
    type("f");
    await wait(0);
    for (let i = 0; i < 6; ++i) {
      see();
      press("z", { ctrlKey: true });
      await wait(0);
    }
    same(seen, ["def|Office", "de|Office", "abc|Office", "ab|Office", "ab|Lin", "a|Lin"]);
  },
);

page(
  "a sender without a signature leaves no empty one, and the next one's stands below the text again",
  path,
  { data: compose({ type: "normal", signature: "办公室" }) },
  async () => {
    cmd.focusEditor();
    type("你好");
    writeMail.fillMailTemplate({ signature: "" });
    same([...text().children].map(row => row.textContent), ["你好"]);
    writeMail.fillMailTemplate({ signature: "家里" });
    same([...text().children].map(row => row.textContent), ["你好", "家里"]);
  },
);

page(
  "who clicks beside a signature writes before it, and what he has written into one stays when it changes",
  path,
  {
    data: compose(
      { type: "reply", reference, signature: "<table><tr><td>Card</td><td>Lin<br>Tel</td></tr></table>" },
      "<p>原文",
    ),
  },
  async () => {
    cmd.focusEditor();
    type("a");
    const card = () => text().querySelector(".qx-signature table").getBoundingClientRect();
    const { right, top, bottom } = card();
    for (const [clientX, clientY] of [
      [right + 30, top + 5],
      [right - 5, bottom + 12],
    ]) {
      const target = document.elementFromPoint(clientX, clientY);
      getSelection().collapse(text().querySelector("td"), 0); // as the engine does
      target.dispatchEvent(new MouseEvent("click", { clientX, clientY, bubbles: true }));
      type("b");
    }
    getSelection().collapse(text().querySelector(".qx-signature"), 0); // an arrow leads there
    press("b");
    type("b");
    const own = () => [...text().children].slice(0, -1).map(row => row.textContent);
    same(own(), ["abbb", "CardLinTel"]);
    writeMail.fillMailTemplate({ signature: "<p>Office</p>" });
    same(own(), ["abbb", "Office"]);
    getSelection().collapse(text().querySelector(".qx-signature p").firstChild, 6);
    type(", PS");
    writeMail.fillMailTemplate({ signature: "Home" });
    same(own(), ["abbb", "Office, PS", "Home"]);
    getSelection().collapse(text().querySelector(".qx-signature").firstChild, 4);
    press("Backspace");
    writeMail.fillMailTemplate({ signature: "Lin" });
    same(own(), ["abbb", "Office, PS", "Lin"]);
    ok(!content().content.includes("data-given"), "what only the editor needs leaves");
  },
);

page(
  "a draft comes back as it was, however often",
  path,
  {
    data: compose(
      { type: "edit" },
      `<div class="qx-mail" style="font-size: 14px"><div>草稿 <span class="qx-at" data-email="a@x.example">@a</span></div><div class="qx-original"><p>原文</p></div></div>`,
    ),
  },
  async () => {
    const mail = parsed(1);
    same(mail.querySelectorAll(".qx-mail").length, 1, "wrappings");
    same(
      mail.querySelector(".qx-mail").firstElementChild.outerHTML,
      `<div>草稿 <span class="qx-at" data-email="a@x.example">@a</span></div>`,
    );
    same(content(1).mailList, ["a@x.example"]);
  },
);

page(
  "who was mentioned in a sent mail is so when it is written again",
  path,
  {
    data: compose(
      {
        type: "edit",
        reference: { to: [{ name: "Anna", mail: "A@x.example" }, { name: "An", mail: "n@x.example" }] },
        atContacts: ["n@x.example", "a@x.example", "b@x.example"],
      },
      `<div>@Anna\u00A0and @b@x.example, see<div class="qx-original">@Anna</div></div>`,
    ),
  },
  async () => {
    same([...text().querySelectorAll(".qx-at")].map(one => one.textContent), ["@Anna", "@b@x.example"]);
    same([content().mailList, changes()], [["a@x.example", "b@x.example"], 0]);
  },
);

const long = "<p id=below>二校稿已经按上次的意见改好。<b>窗格</b>的留白放宽了 4 毫米，月亮换成了专色。</p>".repeat(9000);
page(
  "a megabyte below the answer does not slow it down, and can be edited",
  path,
  { data: compose({ type: "reply", reference }, long) },
  async () => {
    const shown = () => document.getElementById("page").innerText;
    cmd.focusEditor();
    type("一");
    enter();
    type("二");
    await wait(50);
    press("z", { ctrlKey: true });
    await wait(50);
    press("z", { ctrlKey: true });
    await wait(50);
    ok(!shown().includes("二\n"), "not undone");
    const first = document.querySelector(".qx-original p");
    first.closest("[contenteditable]").focus();
    getSelection().collapse(first.firstChild, 3);
    writeMail.cursorFocus(); // the window was ready late
    type("插");
    ok(!text().contains(first), "the engine reads the whole original with each letter above it");
    cmd.setBold();
    type("粗");
    const mail = parsed();
    same(mail.querySelectorAll("blockquote p").length, 9000, "paragraphs");
    same(mail.querySelector("blockquote p").textContent.slice(0, 8), "二校稿插粗已经按");
  },
);

page(
  "all gets another look, and the quoted mail keeps the styles of its sender",
  path,
  { data: compose({ type: "forward", reference }, "<style>p { color: rgb(1, 2, 3) }</style><p>原文</p>") },
  () => {
    getSelection().selectAllChildren(text());
    cmd.setBold();
    same(getComputedStyle([...text().querySelectorAll("p")].at(-1)).color, "rgb(1, 2, 3)");
    cmd.insertOrderedList();
    ok(!text().innerText.includes("rgb"), text().innerText);
  },
);

page("the line that Return begins is seen", path, { data: compose({ type: "normal" }) }, () => {
  cmd.focusEditor();
  for (let i = 0; i < 60; ++i) enter();
  const { bottom } = text().lastElementChild.getBoundingClientRect();
  ok(bottom <= innerHeight, `it ends at ${bottom} of ${innerHeight}`);
});

page("an undo leaves the answered mail as it came", path, { data: compose({ type: "reply", reference }, "<div></div><p></p><p>原文</p>") }, async () => {
  cmd.focusEditor();
  const { innerHTML: original } = text().querySelector(".qx-original");
  type("x");
  await wait(0);
  press("z", { ctrlKey: true });
  same([text().firstChild.textContent, text().querySelector(".qx-original").innerHTML], ["", original]);
});

page("a broken or joined line keeps its place among the others", path, { data: compose({ type: "normal" }) }, async () => {
  cmd.focusEditor();
  for (const [html, act, wanted] of [
    ["<ul><li><p>ab|cd</p><p>ef</p></li></ul>", enter, "ab/cd/ef"],
    ["<ul><li><p>ab|cd</p><ul><li>ef</li></ul></li></ul>", enter, "ab/cd/ef"],
    ["<div>ab<br>|cd</div><div>|ef</div>", () => press("Delete"), "ab/ef"],
    [`<div>ab<span>${picture(9, 9)}|</span></div><div>cd</div>`, () => press("Delete"), "ab▣cd"],
    [`<div>ab<b>${picture(9, 9)}</b></div><div>|cd</div>`, () => press("Backspace"), "ab▣cd"],
  ]) {
    text().innerHTML = html.replaceAll("|", "<hr>");
    const marks = text().querySelectorAll("hr");
    const range = document.createRange();
    range.setStartBefore(marks[0]);
    range.setEndAfter([...marks].at(-1));
    getSelection().removeAllRanges();
    getSelection().addRange(range);
    for (const mark of marks) mark.remove();
    text().normalize();
    act();
    for (const one of text().querySelectorAll("img")) one.replaceWith("▣");
    same(text().innerText.replace(/\s+/g, "/").replace(/\/$/, ""), wanted, html);
  }
});

page("formats that are chosen one after another all hold, also when a menu had the keys", path, { data: compose({ type: "normal" }) }, () => {
  cmd.focusEditor();
  cmd.setBold();
  text().blur();
  cmd.setForeColor("ff0000");
  type("x");
  const { color, fontWeight } = getComputedStyle(getSelection().anchorNode.parentElement);
  same([color, fontWeight], ["rgb(255, 0, 0)", "700"]);
});

page("a new line in a signature makes no second one", path, { data: compose({ type: "normal", signature: "Lin" }) }, async () => {
  cmd.focusEditor();
  getSelection().collapse(document.querySelector(".qx-signature").firstChild, 3);
  enter();
  type("x");
  same([...text().querySelectorAll(".qx-signature")].map(one => one.innerText.trim()), ["Lin\nx"]);
});

page("a pasted signature stays when the user chooses another one of his own", path, { data: compose({ type: "normal", signature: "Lin" }) }, async () => {
  cmd.focusEditor();
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/html", '<p>See you on Monday.</p><div class="qx-signature">Tom</div>');
  text().dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  await until(() => text().textContent.includes("Tom"), "what was pasted");
  writeMail.fillMailTemplate({ signature: "Lin Xiao" });
  await wait(0);
  same(text().textContent.replace(/\s+/g, " ").trim(), "See you on Monday.TomLin Xiao");
});

page("a composition that was given up needs no undo", path, { data: compose({ type: "normal" }) }, async () => {
  cmd.focusEditor();
  type("one");
  await wait(0);
  text().dispatchEvent(new CompositionEvent("compositionstart", { bubbles: true }));
  type("x");
  await wait(0);
  document.execCommand("delete");
  text().dispatchEvent(new CompositionEvent("compositionend", { data: "", bubbles: true }));
  await wait(0);
  press("z", { ctrlKey: true });
  same(text().textContent, "");
});

page("an undo takes back what was written in one place", path, { data: compose({ type: "normal" }) }, async () => {
  cmd.focusEditor();
  webui("insertTable", { row: 1, col: 3 });
  const words = () => [...text().querySelectorAll("td")].map(cell => cell.textContent.trim());
  for (const word of ["甲", "乙", "丙"]) {
    type(word);
    await wait(50);
    if (word === "甲") press("Tab");
    if (word !== "乙") continue;
    const last = text().querySelectorAll("td")[2];
    last.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
    getSelection().collapse(last.querySelector("div") ?? last, 0);
  }
  const seen = [];
  for (let i = 0; i < 3; ++i) {
    seen.push(words().join());
    press("z", { ctrlKey: true });
    await wait(50);
  }
  same(seen, ["甲,乙,丙", "甲,乙,", "甲,,"]);
});

page(
  "tables are walked, grow, and lose columns",
  path,
  {
    data: compose({ type: "normal" }),
    answers: {
      "ui.writeMailEvent": params => ("showDeleteTableWindow" in params ? { type: 1 } : "{}"),
    },
  },
  async () => {
    cmd.focusEditor();
    webui("insertTable", { row: 2, col: 2 });
    for (const word of ["甲", "乙", "丙", "丁", "戊"]) {
      type(word);
      press("Tab");
    }
    const rows = () =>
      [...document.querySelector("table").rows].map(row => [...row.cells].map(cell => cell.innerText.trim()));
    same(rows(), [
      ["甲", "乙"],
      ["丙", "丁"],
      ["戊", ""],
    ]);
    press("Backspace");
    enter();
    same(
      rows().map(row => row.length),
      [2, 2, 2],
      "cells in each row after Backspace and Enter",
    );
    const [first, , third] = document.querySelectorAll("td");
    getSelection().collapse(first.firstChild, 1);
    press("ArrowDown");
    ok(third.contains(getSelection().anchorNode), "the caret leaves the column");
    for (let i = 0; i < 2; ++i) press("ArrowDown");
    ok(!document.querySelector("table").contains(getSelection().anchorNode), "the caret stays in the table");
    first.innerHTML = "<div>甲</div><table><tr><td>内</td></tr></table>";
    getSelection().collapse(first.firstChild.firstChild, 0);
    press("ArrowDown");
    same(getSelection().anchorNode.textContent, "内", "the text below, in a table within the cell,");
    first.innerHTML = "<div>甲</div>";
    getSelection().setBaseAndExtent(first.firstChild, 0, third.firstChild, 1);
    const range = document.createRange();
    press("Delete");
    await until(() => calls("showDeleteTableWindow").length === 1);
    await until(() => !document.querySelector("table") || rows()[0].length < 2, "the column to go");
  },
);

page("a table stays whole, whatever is done in its cells", path, { data: compose({ type: "normal" }) }, async () => {
  cmd.focusEditor();
  const paste = (kind, piece, event = "paste") => {
    const clipboardData = new DataTransfer();
    clipboardData.setData(kind, piece);
    text().dispatchEvent(new ClipboardEvent(event, { clipboardData, bubbles: true, cancelable: true }));
  };
  const select = (from, to = from, start = 0) => {
    const nodes = document.createTreeWalker(text(), NodeFilter.SHOW_TEXT);
    const found = {};
    while (nodes.nextNode()) found[nodes.currentNode.data] = nodes.currentNode;
    getSelection().setBaseAndExtent(found[from], start, found[to], from === to ? start : 1);
  };
  for (const [what, act, rows] of [
    ["lines joined", () => (select("乙"), press("Backspace")), ["甲乙,丙", "丁,戊"]],
    ["a letter over two lines", () => (select("甲", "乙"), press("x")), [",丙", "丁,戊"]],
    ["a list", () => (select("乙"), cmd.insertOrderedList()), ["甲 乙,丙", "丁,戊"]],
    ["a list in several", () => (select("丙", "戊"), cmd.insertOrderedList()), ["甲 乙,丙", "丁,戊"]],
    ["a table within", () => (select("乙"), webui("insertTable", { row: 1, col: 1 })), ["甲 乙,丙", "丁,戊"]],
    ["a new line", () => (select("丙", "丙", 1), enter(), type("丑")), ["甲 乙,丙 丑", "丁,戊"]],
    ["lines pasted", () => (select("丙"), paste("text/plain", "子\n丑")), ["甲 乙,子 丑丙", "丁,戊"]],
    ["lines pasted over several", () => (select("丙", "丁"), paste("text/html", "<p>子<p>丑")), ["甲 乙,子 丑", ",戊"]],
    ["cells cut", () => (select("丁", "戊"), paste("text/plain", "", "cut")), ["甲 乙,丙", ","]],
  ]) {
    text().innerHTML =
      "<table><tr><td><div>甲</div><div>乙</div></td><td>丙</td></tr><tr><td>丁</td><td><div>戊</div></td></tr></table><div><br></div>";
    await wait(0);
    act();
    await wait(0);
    const cells = row => [...row.cells].map(cell => cell.innerText.replace(/[\s\u200B]+/g, " ").trim()).join();
    const shown = () => [...text().querySelector("table").rows].map(cells);
    await until(() => shown().join("/") === rows.join("/"), `${what}: ${rows}`).catch(() => same(shown(), rows, what));
    same([...text().children].map(one => one.tagName), ["TABLE", "DIV"], `${what}: the text`);
  }
  for (const [what, act] of [
    ["a list of all", () => (select("甲", "丁"), cmd.insertOrderedList())],
    ["Delete above", () => (select("甲", "甲", 1), press("Delete"))],
  ]) {
    text().innerHTML = "<div>甲</div><table><tr><td>乙</td><td>丙</td></tr></table><div>丁</div>";
    await wait(0);
    act();
    await wait(0);
    same([...text().querySelectorAll("tr > td")].map(cell => cell.innerText.trim()), ["乙", "丙"], what);
  }
  text().innerHTML = "<div><br></div>";
  getSelection().setPosition(text().firstElementChild, 0);
  paste("text/html", "<frameset><p>子</p>");
  await until(() => text().textContent.trim() === "子", "a text behind a set of frames");
  text().innerHTML = "<div><br></div>";
  getSelection().setPosition(text().firstElementChild, 0);
  paste("text/html", "<table><colgroup width=74></colgroup><tr><td>甲</td></tr></table>");
  await find("colgroup");
  type("乙");
  same(parsed().querySelectorAll(".qx-mail > br").length, 0, "ends of lines that receivers find outside of the table");
  same([...text().children].map(one => one.innerText.trim()), ["甲", "乙"], "what is written behind a pasted table");
  text().innerHTML = "<div><br></div>";
  getSelection().setPosition(text().firstElementChild, 0);
  const table = "<table><tr><td>甲</td></tr></table>";
  paste("text/html", `<blockquote type="cite"><div><blockquote type="cite"><div>子</div>${table}</blockquote></div></blockquote>`);
  await find("table");
  type("乙");
  ok(!parsed().querySelector("blockquote"), "own text within a quotation out of which some words were copied");
  same(text().lastElementChild.innerText.trim(), "乙", "what is written behind a table out of a quotation");
});

page("what is dragged elsewhere leaves its cells, and is one step to undo", path, { data: compose({ type: "normal" }) }, async () => {
  const cells = "<table><tr><td>a<b>b</b></td><td>c</td></tr></table>";
  const shown = () => text().innerText.replace(/\s+/g, " ").trim();
  const find = letter => {
    const nodes = document.createTreeWalker(text(), NodeFilter.SHOW_TEXT);
    while (nodes.nextNode().data !== letter);
    return nodes.currentNode;
  };
  for (const [from, to, ctrlKey, result, rows] of [
    ["b", "b", false, "a c dbe", 1],
    ["b", "b", true, "ab c dbe", 1],
    ["b", "c", false, "a d b c e", 2],
    ["e", "e", false, "ab c de", 1], // onto itself
  ]) {
    cmd.focusEditor();
    text().innerHTML = `${cells}<div>d<i>e</i></div>`;
    const before = shown();
    await wait(0);
    getSelection().setBaseAndExtent(find(from), 0, find(to), 1);
    const { left, top, height } = find("e").parentElement.getBoundingClientRect();
    const place = { clientX: left, clientY: top + height / 2, bubbles: true, cancelable: true };
    text().dispatchEvent(new DragEvent("dragstart", { bubbles: true }));
    const dataTransfer = new DataTransfer();
    dataTransfer.setData("text/plain", "x");
    text().dispatchEvent(new DragEvent("drop", { ...place, ctrlKey, dataTransfer }));
    text().dispatchEvent(new DragEvent("dragend", { bubbles: true }));
    await wait(0);
    same([shown(), text().querySelectorAll("tr").length], [result, rows], `${from} to ${to}, ${ctrlKey}`);
    same([...text().querySelector("tr").cells].length, 2, "cells");
    press("z", { ctrlKey: true });
    same(shown(), before, "undone");
    await wait(0);
  }
});

page(
  "what stands behind pasted lines stays in the mail, also where they part bold text of a template without lines",
  path,
  { data: compose({ type: "normal", htmlContent: "a<b>bc</b>d<div>e</div>" }) },
  async () => {
    cmd.focusEditor();
    getSelection().collapse(text().querySelector("b").firstChild, 1);
    await wait(0);
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/html", "<p>X</p><p>Y</p>");
    text().dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
    await until(() => text().textContent.includes("X"));
    same(parsed().body.textContent.trim(), "abXYcde");
  },
);

page("what is dropped from elsewhere comes in after a picture was moved", path, { data: compose({ type: "normal" }) }, async () => {
  cmd.focusEditor();
  text().innerHTML = `<div>a${picture(9, 9)}</div><div>d<i>e</i></div>`;
  await wait(0);
  const { left, top, height } = text().querySelector("i").getBoundingClientRect();
  const place = { clientX: left, clientY: top + height / 2, bubbles: true, cancelable: true };
  const moved = text().querySelector("img");
  moved.dispatchEvent(new DragEvent("dragstart", { bubbles: true }));
  text().dispatchEvent(new DragEvent("drop", { ...place, dataTransfer: new DataTransfer() }));
  moved.dispatchEvent(new DragEvent("dragend", { bubbles: true })); // it no longer stands in the text
  ok(!moved.isConnected, "the picture stays where it was");
  const dataTransfer = new DataTransfer();
  dataTransfer.setData("text/plain", "x");
  text().dispatchEvent(new DragEvent("drop", { ...place, dataTransfer }));
  await until(() => text().innerText === "a\ndxe", "what is dropped");
});

page(
  "marks of a quoted mail that look like the editor's own take nothing away",
  path,
  {
    data: compose(
      { type: "reply", reference },
      `<p>o<b id="squire-selection-start">p</b><b id="squire-selection-end">q</b><img data-mark="0" accesskey="0"></p><p>r</p>`,
    ),
  },
  async () => {
    writeMail.cursorFocus();
    type("a");
    webui("insertAtElement", { name: "bcd", email: "b@x.example" });
    type("ef");
    press("Backspace");
    same(text().firstElementChild.textContent, "a@bcd\u00A0e");
    getSelection().collapse([...text().querySelectorAll("blockquote p")].at(-1).firstChild, 1);
    await wait(0);
    cmd.indent();
    same(text().querySelector("blockquote").innerText, "opq\n\nr");
    same([text().querySelectorAll("blockquote img").length, text().querySelectorAll("input").length], [1, 0]);
    const mention = text().querySelector(".qx-at").firstChild;
    getSelection().setBaseAndExtent(mention, 1, mention, 3);
    await wait(0);
    const { left, top, height } = text().querySelector("blockquote b").getBoundingClientRect();
    const place = { clientX: left, clientY: top + height / 2, bubbles: true, cancelable: true };
    text().dispatchEvent(new DragEvent("dragstart", { bubbles: true }));
    text().dispatchEvent(new DragEvent("drop", { ...place, ctrlKey: true, dataTransfer: new DataTransfer() }));
    same(text().querySelector("blockquote").innerText, "o@bcdpq\n\nr", "after a part of a mention was dragged there, it");
    getSelection().setBaseAndExtent(mention, 1, mention, 3);
    await wait(0);
    press("Backspace");
    same(text().firstElementChild.textContent, "a\u00A0e", "after a part of a mention was selected and deleted, the line");
  },
);

page("a list, an indent or an alignment takes the chosen lines alone", path, { data: compose({ type: "normal" }) }, async () => {
  const shape = row => `${row.nodeName} ${row.style.marginLeft || row.style.textAlign} ${row.innerText.trim()}`.replace(/ +/g, " ");
  const lines = "a<br><b>b<br>c</b><br>d";
  const list = () => cmd.insertOrderedList();
  const centre = () => webui("alignContent", { align: "center" });
  for (const [html, from, to, act, rows] of [
    [`<table><tr><td>${lines}</td></tr></table>`, "b", "b", list, ["DIV a", "OL b", "DIV c\nd"]],
    [`<table><tr><td>${lines}</td></tr></table>`, "b", "c", list, ["DIV a", "OL b\nc", "DIV d"]],
    [`<p>${lines}</p>`, "d", "d", list, ["P a\nb\nc", "OL d"]],
    [`<p>${lines}</p>`, "b", "c", cmd.indent, ["P a", "P 2em b\nc", "P d"]],
    [`<div>a</div>b<br>c<div>d</div>`, "c", "c", centre, ["DIV a", "DIV b", "DIV center c", "DIV d"]],
    ["<div>a</div><div>b</div><div>c</div>", "a", null, list, ["OL a", "DIV b", "DIV c"]], // with the end of its line
    ['<div>a<span class="qx-macro"></span>b</div>', "b", "b", centre, ["DIV center ab"]],
  ]) {
    cmd.focusEditor();
    text().innerHTML = html;
    const before = text().innerText;
    await wait(0);
    const nodes = document.createTreeWalker(text(), NodeFilter.SHOW_TEXT);
    const found = {};
    while (nodes.nextNode()) found[nodes.currentNode.data] = nodes.currentNode;
    getSelection().setBaseAndExtent(found[from], 0, to ? found[to] : text().children[1], to ? 1 : 0);
    act();
    await wait(0);
    same([...(text().querySelector("td") ?? text()).children].map(shape), rows, html);
    press("z", { ctrlKey: true });
    same(text().innerText, before, `${html}, undone`);
    await wait(0);
  }
});

page(
  "keys do among the lines, pictures and mentions of any mail what they do in every editor",
  path,
  { data: compose({ type: "normal" }) },
  async () => {
    const at = name => `<span class="qx-at" contenteditable="false">@${name}</span>`;
    const own = `<div>ab</div><div>cd${picture(18, 18)}e</div><div>${at("y")} f</div>`;
    const mail = `<table><tr><td>Dear Lin,<br><br>1. When?<br>2. How many ${picture(40, 20)} are you?<br>Tom</td></tr></table>`;
    const shown = () => {
      const copy = text().cloneNode(true);
      for (const one of copy.querySelectorAll("img")) one.replaceWith("◆");
      for (const end of copy.querySelectorAll("br")) end.replaceWith("/");
      return [...copy.children].map(row => row.textContent.replaceAll("\u00A0", " ")).join("|");
    };
    const behind = words => {
      const nodes = document.createTreeWalker(text(), NodeFilter.SHOW_TEXT);
      while (!nodes.nextNode().data.includes(words));
      getSelection().collapse(nodes.currentNode, nodes.currentNode.data.indexOf(words) + words.length);
    };
    const write = letter => (press(letter), type(letter));
    const breakLine = () =>
      text().dispatchEvent(new InputEvent("beforeinput", { inputType: "insertLineBreak", bubbles: true, cancelable: true }));
    const take = () => text().querySelector("img").click();
    for (const [html, what, act, result] of [
      [mail, "an answer between the lines", () => (behind("When?"), enter(), write("x")), "Dear Lin,//1. When?/x/2. How many ◆ are you?/Tom"],
      [own, "an end of a line alone", () => (behind("ab"), breakLine(), write("x")), "ab/x|cd◆e|@y f"],
      [own, "Delete on an emoji", () => (take(), press("Delete")), "ab|cde|@y f"],
      [mail, "Delete on a picture", () => (take(), press("Delete")), "Dear Lin,//1. When?/2. How many  are you?/Tom"],
      [own, "a letter on an emoji", () => (take(), write("x")), "ab|cdxe|@y f"],
      [own, "lines joined before a mention", () => (behind("e"), press("Delete"), write("x")), "ab|cd◆ex@y f"],
      [own, "a mention taken back", () => (behind("@y"), getSelection().collapse(text().lastChild, 1), press("Backspace"), write("x")), "ab|cd◆e|x f"],
      ['<div><br></div><div class="qx-signature">Lin</div>', "Delete above a signature", () => (getSelection().collapse(text().firstChild, 0), press("Delete"), write("x")), "x|Lin"],
      [own + mail, "a letter on all of it", () => (getSelection().selectAllChildren(text()), write("x")), "x"],
      [mail, "a line pasted between others", () => (behind("When?"), webui("insertText", { content: "x" }), write("y")), "Dear Lin,//1. When?xy/2. How many ◆ are you?/Tom"],
    ]) {
      text().innerHTML = html;
      cmd.focusEditor();
      await wait(0);
      text().dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
      const before = shown();
      act();
      await wait(0);
      same(shown(), result, what);
      for (let i = 0; i < 3 && shown() !== before; ++i) press("z", { ctrlKey: true });
      same(shown(), before, `${what}, undone:`);
      await wait(0);
    }
    ok(!content().content.includes("var("), "a colour that only this page knows");
  },
);

page("the quotation mark before bold Western words is as narrow as others", path, { data: compose({ type: "normal" }) }, async () => {
  const width = () => {
    const nodes = document.createTreeWalker(text(), NodeFilter.SHOW_TEXT);
    while (!nodes.nextNode().data.includes("“"));
    const range = document.createRange();
    const start = nodes.currentNode.data.indexOf("“");
    range.setStart(nodes.currentNode, start);
    range.setEnd(nodes.currentNode, start + 1);
    return Math.round(range.getBoundingClientRect().width);
  };
  await document.fonts.ready;
  for (const [word, begin] of [
    ["fine", () => (type("He said “"), cmd.setBold(), type("f"), type("ine"))],
    ["fine", () => (type("He said “fine"), getSelection().setBaseAndExtent(text().firstChild.firstChild, 9, text().firstChild.firstChild, 13), cmd.setBold())],
    ["数据", () => (type("Excel “"), cmd.setBold(), type("数据"))],
  ]) {
    text().innerHTML = "<div><br></div>";
    cmd.focusEditor();
    getSelection().collapse(text().firstChild, 0);
    await wait(0);
    begin();
    await wait(50);
    same([text().querySelector("b").textContent.replace("\u200B", ""), width() < 10], [word, word === "fine"]);
  }
});

page("undo and redo lead to what they change, and show it", path, { data: compose({ type: "normal" }) }, async () => {
  cmd.focusEditor();
  text().innerHTML = `<div>甲</div>${"<div>-</div>".repeat(100)}<div>乙</div>`;
  await wait(0);
  for (const [row, letter] of [[text().firstChild, "子"], [text().lastChild, "丑"]]) {
    text().dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
    getSelection().collapse(row.firstChild, 1);
    text().dispatchEvent(new InputEvent("beforeinput", { inputType: "insertText", bubbles: true }));
    type(letter);
    await wait(0);
  }
  for (const [letter, row, place] of [["z", "乙", 1], ["z", "甲", 1], ["y", "甲子", 2], ["y", "乙丑", 2]]) {
    press(letter, { ctrlKey: true });
    const { anchorNode, anchorOffset } = getSelection();
    same([anchorNode.data, anchorOffset], [row, place], `the caret after Ctrl+${letter}`);
    const { top, bottom } = anchorNode.parentElement.getBoundingClientRect();
    ok(top >= 0 && bottom <= innerHeight, `${row} is out of sight`);
    await wait(0);
  }
});

page("an address ends where Chinese goes on, and pasted tabs are seen", path, { data: compose({ type: "normal" }) }, async () => {
  cmd.focusEditor();
  type("看https://a.example/b?c=1。谢谢");
  enter();
  const link = await find("a");
  same([link.getAttribute("href"), link.nextSibling.data], ["https://a.example/b?c=1", "。谢谢"]);
  type("https://a.example/Köln");
  enter();
  await until(() => document.querySelectorAll("a").length === 2, "another link");
  same(document.querySelectorAll("a")[1].textContent, "https://a.example/Köln");
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/plain", "if a:\n\tb");
  text().dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  await until(() => text().textContent.includes("\u00A0".repeat(4) + "b"), "a tab that is seen");
});

page("who writes before the window is ready goes on there", path, { data: compose({ type: "normal" }) }, async () => {
  cmd.focusEditor();
  type("一");
  writeMail.cursorFocus();
  type("二");
  same(text().textContent, "一二");
});

page("the keys that lead a page on are the engine's", path, { data: compose({ type: "normal" }) }, async () => {
  cmd.focusEditor();
  text().innerHTML = "<div>a</div><div>b</div><div>c</div>";
  getSelection().setPosition(text().children[1].firstChild, 0);
  for (const name of ["PageDown", "PageUp"]) press(name);
  same(getSelection().anchorNode.textContent, "b");
});

page(
  "a picture is put in, chosen without a change, and taken over",
  path,
  { data: compose({ type: "normal" }) },
  async () => {
    const dot = "data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==";
    cmd.focusEditor();
    writeMail.addInlineAttachment([{ id: "-3", name: "00-u1f642.png", url: dot, type: 1 }], true);
    const picture = await find(".writing img");
    await until(() => changes() > 0, "the change");
    await wait(50);
    const before = changes();
    picture.click();
    await wait(50);
    same(
      [changes(), document.querySelectorAll(".qx-handles:not([hidden])").length],
      [before, 1],
      "changes, and handles",
    );
    writeMail.addInlineAttachment([{ id: "-4", name: "夜 (1).gif", url: dot, type: 1 }], false);
    same(
      [...parsed().querySelectorAll("img")].map(one => one.outerHTML),
      ['<img src="quorvane://webui/mailvpart/0/-4/%E5%A4%9C%20%281%29.gif" alt="🙂">'],
    );
  },
);

page(
  "huge files go up, fail, are offered again",
  path,
  {
    data: compose({ type: "normal" }),
    answers: {
      "ui.writeMailEvent": ({ uploadHugeAttachment }) =>
        !uploadHugeAttachment
          ? "{}"
          : calls("uploadHugeAttachment").length > 1
            ? { hugeLink: "https://f.example/1?a&b", fileId: "f", hugeExpiredDate: 1900000000, fileSize: 2048 }
            : Promise.reject(new Error("no net")),
    },
  },
  async () => {
    webui("addHugeAttachment", {
      hugeAttachments: [{ id: "-2", name: "照片 <1>.zip", size: "2048", type: 3, url: "" }],
    });
    await until(() => !document.querySelector(".file [title=重试]").hidden, "the offer to try again");
    same(parsed().getElementById("divBrellinBigAttach"), null);
    await click(".file [title=重试]");
    const link = await until(() => parsed().querySelector("#divBrellinBigAttach a"));
    same(
      ["href", "download", "expiretime", "filesize", "filename"].map(name => link.getAttribute(name)),
      ["https://f.example/1?a&b", "https://f.example/1?a&b", "1900000000", "2048", "照片 <1>.zip"],
    );
    webui("removeAllHugeAttach");
    same([calls("ui.removeAttachment").length, content().attachmentIds], [1, []]);
  },
);

page(
  "pasted text keeps what its classes say, and its pictures",
  path,
  {
    data: compose({ type: "normal" }),
    answers: {
      "ui.writeMailEvent": ({ takePicture }) =>
        takePicture?.url.includes("there") ? "quorvane://webui/mailvpart/0/-9/a.png" : "",
    },
  },
  async () => {
    cmd.focusEditor();
    const clipboardData = new DataTransfer();
    clipboardData.setData(
      "text/html",
      `<html><style><!-- p.small, li.small { font-size: 11pt; color: rgb(1, 2, 3) } p { color: red; margin: 0 } --></style>
       <body><!--StartFragment--><p class=small style="color: blue">甲</p><p class=small>乙</p>
       <img src="file:///tmp/there.png"><img src="file:///tmp/gone.png">
       <img src="/mailpart/1/57/private.png"><p style="position: fixed; color: red">丁</p>
       <img data-clipboard-picture="&#102;ile:///tmp/there.png"><!--EndFragment-->`,
    );
    document.activeElement.dispatchEvent(
      new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
    );
    await until(() => document.querySelectorAll(".qx-lost").length === 2, "marks of what does not come along");
    await find("img[src^=quorvane]");
    const mail = parsed();
    same(
      [...mail.querySelectorAll("p")].map(({ style }) => [style.color, style.fontSize, style.marginTop]),
      [
        ["blue", "11pt", "0px"],
        ["rgb(1, 2, 3)", "11pt", "0px"],
        ["red", "", "0px"],
      ],
    );
    ok(!content().content.includes("fixed"), "it lies over the text");
    same(calls("takePicture").length, 3, "a website may mark a picture, too: those asked for");
    same(
      [mail.querySelectorAll("img[src]").length, mail.querySelectorAll(".qx-lost").length, content().lostPictures],
      [1, 0, 2],
      "pictures that leave, marks of those that cannot, and what is said before",
    );
    const seen = changes();
    await wait(50);
    same(changes(), seen, "nothing was written: changes");
    type("丙");
    await wait(50);
    press("z", { ctrlKey: true });
    await wait(50);
    same(text().textContent.replace(/[^一-龥]/g, "").slice(0, 2), "甲乙", "undone with what was written behind it");
    ok(!text().textContent.includes("丙"), "not undone");
  },
);

for (const [type, html] of [
  ["reply", `<style>p { display: none }</style><body>${"<p>.</p>".repeat(2500)}<p id=quoted>原文</p></body>`],
  ["forward", '<body style="display: none"><p id=quoted>原文</p></body>'],
]) {
  page(
    `what goes along with a ${type} can be read, though its sender's styles hide it`,
    path,
    { data: compose({ type, reference, layout: type === "reply" ? 1 : 0 }, html) },
    async () => ok((await until(() => document.getElementById("quoted"))).offsetHeight > 0, "it is hidden"),
  );
}

page("copied text keeps every blank and takes no marks along", path, { data: compose({ type: "normal" }) }, async () => {
  cmd.focusEditor();
  for (const kind of ["copy", "cut"]) {
    text().innerHTML = "<div><b>ab</b> <i>\u200Bcd</i>&nbsp; e</div><div>f</div>";
    getSelection().selectAllChildren(text());
    const clipboardData = new DataTransfer();
    text().dispatchEvent(new ClipboardEvent(kind, { clipboardData, bubbles: true, cancelable: true }));
    same(clipboardData.getData("text/plain"), "ab cd  e\nf", kind);
    same(clipboardData.getData("text/html").includes("\u200B"), false);
  }
});

page(
  "what is copied out of the answered mail is the user's text, however often",
  path,
  { data: compose({ type: "reply", reference, signature: "旧" }, "<div style='color: red'><p>甲</p><p>乙</p></div>") },
  async () => {
    const send = (kind, clipboardData) =>
      text().dispatchEvent(new ClipboardEvent(kind, { clipboardData, bubbles: true, cancelable: true }));
    const depthOf = one => (one === text() ? 0 : 1 + depthOf(one.parentElement));
    const depth = () => Math.max(...[...text().querySelectorAll("p")].map(depthOf));
    cmd.focusEditor();
    const before = depth();
    for (let i = 0; i < 8; ++i) {
      const clipboardData = new DataTransfer();
      const [first, next] = text().querySelectorAll("p");
      getSelection().setBaseAndExtent(first.firstChild, 0, next.firstChild, 0);
      send("copy", clipboardData);
      if (i === 0) getSelection().collapse(text().firstChild, 0);
      const length = text().textContent.length;
      send("paste", clipboardData);
      await until(() => i > 0 || text().textContent.length > length, "the copy");
      await wait(20);
    }
    ok(depth() <= before + 8, `each copy brings all that it stood in: ${before}, then ${depth()}`);
    writeMail.fillMailTemplate({ signature: "新" });
    const own = [...text().children].map(one => one.className.split(" ")[0] || "own").join(" ");
    ok(/^own.* qx-signature qx-original$/.test(own), own);
  },
);

page(
  "a mail that is pasted into its own table again and again is whole, and the page goes on",
  path,
  { data: compose({ type: "reply", reference }, "<table><tr><td>甲<br>乙<td><b>丙</b><td><b>丁</b></table>") },
  async () => {
    const send = (kind, clipboardData) =>
      text().dispatchEvent(new ClipboardEvent(kind, { clipboardData, bubbles: true, cancelable: true }));
    const tablesAround = one => (one ? 1 + tablesAround(one.parentElement.closest("table")) : 0);
    const count = letter => text().textContent.split(letter).length - 1;
    cmd.focusEditor();
    for (let times = 2; times <= 128; times *= 2) {
      const clipboardData = new DataTransfer();
      getSelection().selectAllChildren(text());
      send("copy", clipboardData);
      getSelection().collapse([...text().querySelectorAll("td")].find(cell => !cell.querySelector("td")), 0);
      send("paste", clipboardData);
      await until(() => count("甲") === times, `${times} copies`);
      same([count("乙"), count("丙"), count("丁")], [times, times, times]);
    }
    ok(!/丙丁/.test(text().innerText), "two cells are one line");
    ok(Math.max(...[...text().querySelectorAll("table")].map(tablesAround)) <= 15, "tables within tables within tables");
  },
);

page(
  "a line copied out of the answered mail keeps its look, and words of it go on with the user's own",
  path,
  {
    data: compose(
      { type: "reply", reference },
      '<table><tr><td style="background: rgb(0, 0, 80); color: rgb(255, 255, 255)">甲 <a href="https://a.example/">乙</a></td></tr></table>',
    ),
  },
  async () => {
    const cell = text().querySelector("td");
    const copy = end => {
      const clipboardData = new DataTransfer();
      getSelection().setBaseAndExtent(cell.firstChild, 0, ...end);
      text().dispatchEvent(new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true }));
      return clipboardData;
    };
    cmd.focusEditor();
    same(copy([cell.firstChild, 1]).getData("text/html"), "", "a word");
    const line = copy([cell.querySelector("a").firstChild, 1]);
    getSelection().collapse(text().firstChild, 0);
    document.execCommand("insertText", false, "我");
    text().dispatchEvent(new ClipboardEvent("paste", { clipboardData: line, bubbles: true, cancelable: true }));
    const link = await until(() => text().firstChild.querySelector("a"), "the copy");
    const { color, backgroundColor } = getComputedStyle(link.parentElement);
    same(`${link.href} ${color} ${backgroundColor}`, "https://a.example/ rgb(255, 255, 255) rgb(0, 0, 80)");
  },
);

page("the format brush is undone at once", path, { data: compose({ type: "normal" }) }, async () => {
  cmd.focusEditor();
  text().innerHTML = '<div><b><i><span class="color" style="color: red">甲</span></i></b></div><div>乙</div>';
  getSelection().collapse(text().querySelector("span").firstChild, 1);
  await wait(50);
  cmd.setFormatBrush();
  const plain = text().lastChild.innerHTML;
  getSelection().selectAllChildren(text().lastChild);
  text().dispatchEvent(new PointerEvent("pointerup", { bubbles: true }));
  await until(() => text().lastChild.querySelector("b i, i b"), "bold and slanted letters");
  press("z", { ctrlKey: true });
  same(text().lastChild.innerHTML, plain);
});

page("a click below the text ends the selection", path, { data: compose({ type: "normal" }) }, async () => {
  cmd.focusEditor();
  text().innerHTML = "<div>ab</div>";
  getSelection().selectAllChildren(text());
  document.getElementById("page").dispatchEvent(new MouseEvent("mousedown", { bubbles: true, cancelable: true }));
  type("c");
  same(text().textContent, "abc");
});

page("who clicks below the text writes on at its end", path, { data: compose({ type: "normal" }) }, async () => {
  const signature = '<div class="qx-signature">Lin</div>';
  const last = "<div>a</div><div>b</div>";
  const cases = [
    [last, "abX"],
    [last + signature, "abXLin"],
    [`${last}<div><br></div>${signature}`, "abXLin", 3],
    [`${last}<div class="qx-original">old</div>`, "Xabold"],
  ];
  for (const [html, expected, lines] of cases) {
    cmd.focusEditor();
    text().innerHTML = html;
    getSelection().collapse(text().firstChild.firstChild, 0);
    const below = { clientY: text().getBoundingClientRect().bottom + 5, bubbles: true, cancelable: true };
    document.getElementById("page").dispatchEvent(new MouseEvent("mousedown", below));
    type("X");
    same(text().textContent, expected, html);
    if (lines) same(text().children[lines - 1].textContent, "X");
  }
});

page("the Tab key indents, and leads out backwards", path, { data: compose({ type: "normal" }) }, async () => {
  cmd.focusEditor();
  const line = () => text().firstElementChild;
  const goesOn = more => press("Tab", more); // the page leaves the key to the engine
  same([goesOn(), line().style.marginLeft], [false, "2em"]);
  type("a");
  same([goesOn(), line().textContent], [false, "a" + "\u00A0".repeat(4)]);
  same([goesOn({ shiftKey: true }), line().style.marginLeft], [false, ""]);
  same(goesOn({ shiftKey: true }), true);
});
