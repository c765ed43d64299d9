// Judges what keys and clicks do to a mail that is being written: by what stood there before, and by what each of them
// does in any editor. It reads the page alone and asks the editor nothing.
//   start()            when the page stands
//   prepare(step)      the point to click on, or ""
//   judge()            "wait" until the page has had its events; "" when all is right; else what is wrong
//   isBack()           has undoing led to the text of the start?
// A text that was there before has no small letter: these are the user's own.
"use strict";
const picture = `<img width="24" height="24" src="data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7">`;
const cards = [
  `<table><tbody><tr><td>${picture}</td><td>林<br>TEL 123</td></tr></tbody></table>`,
  `<div>LIN</div><div>HARBOUR 5</div>`,
];
const compose = (meta, origin = "") => ({
  data: {
    compose: {
      fontFamily: "Noto Sans CJK SC",
      originFontFamily: "Noto Serif CJK SC",
      fontSize: "14px",
      origin,
      meta: { language: "chs", signature: cards[0], ...meta },
    },
  },
  answers: { "ui.writeMailEvent": ({ takePicture }) => takePicture?.url ?? "" },
});
const reference = { from: { mail: "TOM@X.EXAMPLE" }, to: [{ mail: "ME@X.EXAMPLE" }], date: "2026-05-14", subject: "PLAN" };
const path = "/pages/write/writemail.html";
const cell = text => `<td style="border:1px solid;padding:4px 8px"><div>${text}</div></td>`;
page("a new mail", path, compose({ type: "normal" }), start);
page(
  "an answer to a mail laid out in a table",
  path,
  compose(
    { type: "reply", reference },
    `<table width="600"><tr><td>DEAR LIN,<br><br>1. WHEN?<br>2. HOW MANY? ${picture} TELL<br>3. A CAR?<br><br>TOM</td></tr></table>`,
  ),
  start,
);
page(
  "a draft with everything",
  path,
  compose(
    { type: "edit" },
    `<div class="qx-mail"><div>DEAR ANNA, THANKS 😊 FOR ${picture} THE EVENING.</div><div><br></div>` +
      `<ul><li>BREAD</li><li>WINE 👨‍👩‍👧</li></ul><div>SEE <b>YOU</b> SOON</div>` +
      `<table><tbody><tr>${cell("A1")}${cell("B1")}</tr><tr>${cell("A2")}${cell("<br>")}</tr></tbody></table>` +
      `<blockquote><div>QUOTED</div><div>LINE</div></blockquote><div>BYE</div>` +
      `<div class="qx-signature" style="margin-top:18px">${cards[0]}</div></div>`,
  ),
  start,
);
page(
  "a forwarded mail of plain lines",
  path,
  compose({ type: "forward", reference, signature: cards[1] }, `<style>p { margin: 0 }</style><p>FIRST</p><p>SECOND LINE</p><ol><li>ONE</li><li>TWO</li></ol>`),
  start,
);

const editor = { data: { editor: { fontFamily: "Noto Sans CJK SC" } } };
page("a signature", "/pages/signature/signature.html", editor, () => {
  signature.resetContent({ signature: cards[0] + "<div>HARBOUR 5 <b>GATE</b> 7</div>" });
  return start();
});
page("a template", "/pages/mailTemplate/mailTemplate.html", editor, () => {
  const mark = name => `<span class="qx-macro" data-macro="${name}">MARK</span>`;
  webui("initMailTemplate", {
    htmlContent: `<div>DEAR ${mark("receiver")},</div><div>${mark("cursor")}</div><ol><li>ONE</li></ol><div>BYE ${mark("name")}</div>`,
  });
  return start();
});
page(
  "an answer to a long mail", // which has an editor of its own
  path,
  compose({ type: "reply", reference, signature: cards[1] }, `<p>FIRST</p><p>SECOND ${picture.replace('">', "A".repeat(60000) + '">')} LINE</p><p>LAST</p>`),
  start,
);

const blocks = /^(?:DIV|P|LI|UL|OL|BLOCKQUOTE|PRE|H[1-6]|TABLE|THEAD|TBODY|TFOOT|TR|TD|TH|HR)$/;
const filled = /^(?:TD|TH|LI)$/; // one sees them without a text, too
const unseen = /[\u200B\uFEFF\n]/;
const places = "td, th, li, blockquote, table, .qx-signature, .qx-original";
const segments = new Intl.Segmenter();

const placeOf = node => (node instanceof Element ? node : node.parentElement);

function isBorder(...lines) {
  const [one, next] = lines.map(node => placeOf(node).closest(places));
  return one !== next || !!one?.matches("li");
}

// One for each visible thing and for each end of a line: what it looks like, where it stands, and what is shown there.
// An end of a line is a border when the next one does not simply follow: a key may first change what these lines are.
function read(root) {
  const signs = [];
  let lineEnd = null, // comes when another line does
    isLine = false,
    lines = 0;
  const put = (sign, node, offset, shown) => {
    if (lineEnd) signs.push({ ...lineEnd, border: isBorder(lineEnd.node, node) });
    lineEnd = null;
    if (!isLine) ++lines;
    isLine = true;
    if (sign) signs.push({ sign, node, offset, shown });
  };
  const end = (node, offset, shown = null) => {
    lineEnd = { sign: "\n", node, offset, shown };
    isLine = false;
  };
  const walk = node => {
    for (const [i, child] of [...node.childNodes].entries()) {
      if (child instanceof Text) {
        for (const { segment, index } of segments.segment(child.data)) {
          if (segment === "\u200B" && !isLine) put("", child, index); // it holds a line open
          if (unseen.test(segment)) continue;
          const shown = document.createRange();
          shown.setStart(child, index);
          shown.setEnd(child, index + segment.length);
          put(segment.replace("\u00a0", " "), child, index, shown);
        }
      } else if (child.nodeName === "BR") {
        if (!isLine) put("", node, i);
        end(node, i, child);
      } else if (child.nodeName === "IMG") {
        put("▣", node, i, child);
      } else if (child instanceof Element && child.matches("[contenteditable=false]")) {
        put("◆", node, i, child);
      } else if (child instanceof Element && child.nodeName !== "STYLE") {
        const isBlock = blocks.test(child.nodeName);
        const before = lines;
        if (isBlock && isLine) end(node, i);
        if (child.nodeName === "HR") put("―", node, i, child);
        walk(child);
        if (filled.test(child.nodeName) && lines === before) put("", child, 0);
        if (isBlock && (isLine || lineEnd?.shown?.parentNode === child)) end(child, child.childNodes.length, lineEnd?.shown);
      }
    }
  };
  walk(root);
  return signs;
}
const isPiece = sign => sign === "▣" || sign === "◆"; // a picture, or the mark of a template: a click selects it
const write = signs => signs.map(one => one.sign).join("");

function depthOf(place) {
  const around = place.closest("ul, ol, blockquote");
  return around ? 1 + depthOf(around.parentElement) : 0;
}

function look() {
  const root = document.activeElement?.closest(".writing") ?? document.getElementById("text");
  const editors = [...document.querySelectorAll(".writing:not([hidden])")];
  const end = one => ({ sign: "\n", node: one, offset: one.childNodes.length, shown: null, border: true });
  const signs = editors.flatMap((one, i) => (i ? [end(editors[i - 1]), ...read(one)] : read(one)));
  const own = signs.filter(one => root.contains(one.node));
  const range = getSelection().rangeCount ? getSelection().getRangeAt(0).cloneRange() : document.createRange();
  const mark = placeOf(range.startContainer)?.closest("[contenteditable=false]");
  if (/^(?:IMG|BR)$/.test(range.startContainer.nodeName)) range.setStartBefore(range.startContainer);
  else if (mark && range.collapsed && !range.startOffset) range.setStartBefore(mark); // where the next letter stands
  const count = start => {
    const place = range.cloneRange();
    place.collapse(start);
    return signs.filter(({ node, offset }) => place.comparePoint(node, offset) < 0).length;
  };
  const { startContainer: at, startOffset } = range;
  const around = at instanceof Element ? at : at.parentElement;
  let holder = at instanceof Text && !at.data.replaceAll("\u200B", "") ? at : null; // holds a format open
  while (holder && holder.parentElement.matches("b, span")) holder = holder.parentElement;
  const beside = holder
    ? [holder.previousSibling, holder.nextSibling]
    : at instanceof Element
      ? [at.childNodes[startOffset], at.childNodes[startOffset - 1]]
      : [];
  const isWhole = one => one instanceof Element && one.matches("table, .qx-signature");
  const [from, to] = [count(true), count(false)];
  return {
    root,
    signs,
    text: write(signs),
    ownSigns: own, // of this editor
    own: write(own),
    first: signs.indexOf(own[0]),
    isInTable: !!around.closest("td, th"),
    depth: depthOf(around),
    isInMark: !!mark,
    isInSignature: !!around.closest(".qx-signature"),
    besideTable: around.matches("table") || beside.some(isWhole), // where one writes on a line of its own
    from,
    to,
    spansCells: new Set(signs.slice(from, to).map(({ node }) => placeOf(node).closest("td, th"))).size > 1,
    tables: [...root.querySelectorAll("table")].map(table => [...table.rows].map(row => row.cells.length)).join(";"),
  };
}

let before, step; // what look() has seen, and what is done next
let copied, picked, clicked; // the text on the clipboard; the place of a picture that was clicked on; the last click
let dropped; // where what was selected is dropped
let undone = null; // the text to which undoing leads next; null: nobody knows, letters are undone by words
let toolsShow = false; // what the tool has done
let onlyOwn; // how texts are compared
let hasNewLines; // by a tool or the Tab key: undoing them leads to where the selection was
let isBold; // what is typed next; undefined: nobody has said so
const histories = new Map(); // of each editor: the texts that undoing may lead to, and the place of this one
const historyOf = ({ root, own }) => histories.get(root) ?? histories.set(root, { texts: [own], at: 0 }).get(root);
const errors = [];
const heard = { keyup: 0, mouseup: 0, compositionend: 0 };
for (const kind in heard) addEventListener(kind, () => setTimeout(() => setTimeout(() => ++heard[kind])), true); // after the page's own
addEventListener("error", event => errors.push(event.message));
console.error = (...values) => errors.push(values.map(one => one?.stack ?? String(one)).join(" "));

async function start() {
  while (!document.hasFocus()) await new Promise(requestAnimationFrame); // a busy machine gives it later
  if ("writeMail" in window) writeMail.cursorFocus();
  else cmd.focusEditor();
  before = look();
  historyOf(before);
  onlyOwn = hasNewLines = false;
  isBold = undefined;
  undone = null;
  copied = "COPIED"; // by typing_test.cpp
}

const own = text => text.replace(/[^a-z你]/g, "");

const isLetter = ({ sign, shown }) => shown && !isPiece(sign) && /\S/.test(sign);

// Drags a word beside another letter that is seen at the same time. The page hears of it as of a drag by the desktop, of
// which there is none here.
function carryWord(number) {
  const { signs, root } = before;
  const letters = signs.filter(one => root.contains(one.node) && isLetter(one));
  const target = letters[number % letters.length];
  if (!target) return;
  placeOf(target.node).scrollIntoView({ block: "center" });
  const seen = letters.filter(({ shown }) => {
    const { top, bottom, right } = shown.getBoundingClientRect();
    return top >= 0 && bottom <= innerHeight && right <= innerWidth;
  });
  const from = signs.indexOf(seen[(number * 7) % seen.length]);
  let to = from + 1;
  while (to < signs.length && to < from + 5 && isLetter(signs[to]) && signs[to].node === signs[from].node) ++to;
  root.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  const last = signs[to - 1].shown;
  getSelection().setBaseAndExtent(signs[from].node, signs[from].offset, last.endContainer, last.endOffset);
  before = look();
  const behind = number % 2;
  dropped = signs.indexOf(target) + behind;
  const { left, top, width, height } = target.shown.getBoundingClientRect();
  const place = { clientX: left + width * (behind ? 0.8 : 0.2), clientY: top + height / 2 };
  for (const kind of ["dragstart", "drop", "dragend"])
    root.dispatchEvent(new DragEvent(kind, { ...place, bubbles: true, cancelable: true, dataTransfer: new DataTransfer() }));
}

function prepare(next) {
  step = next;
  for (const kind in heard) heard[kind] = 0;
  clicked = null;
  const [verb, number] = step.split(" ");
  hasNewLines ||= /Tab|insert|dent$/.test(step);
  if (!document.activeElement.closest(".writing")) before.root.focus(); // Shift+Tab leads out
  if (verb === "tool") {
    cmd[number]();
    toolsShow = false; // on a busy machine they learn it late
    setTimeout(() => setTimeout(() => (toolsShow = true), 40), 20);
  }
  if (verb === "signature" && "writeMail" in window) writeMail.fillMailTemplate({ signature: cards[number % cards.length] });
  if (verb === "carry") carryWord(number);
  if (verb !== "click" && verb !== "beside" && verb !== "triple") return "";
  const known = before.signs.filter(one => (one.sign === "\n") === (verb === "beside"));
  if (!known.length) return "10 300";
  const target = known[number % known.length];
  const index = before.signs.indexOf(target);
  const last = before.signs[index - 1]; // of a line beside which is clicked
  const shown = (verb === "beside" && last && last.sign !== "\n" ? last.shown : target.shown) ?? target.node;
  const around = target.node instanceof Element ? target.node : target.node.parentElement;
  around.scrollIntoView({ block: "center" });
  const { left, top, width, height } = shown.getBoundingClientRect();
  clicked = { index, verb, sign: target.sign };
  const x = verb === "beside" ? innerWidth - 30 : left + width * (number % 2 ? 0.25 : 0.75);
  return `${Math.round(x)} ${Math.round(top + height / 2)}`;
}

// The texts that may stand there now, the caret in the first of them, and whether ends of lines count.
function foresee(after) {
  const { signs, from, to } = before;
  const change = (start, end, text = "") => write(signs.slice(0, start)) + text + write(signs.slice(end));
  const same = before.text;
  const selected = from < to;
  const isWhole = from === 0 && to === signs.length; // of which nothing else may be left
  const loose = !isWhole && signs.slice(from, to).some(one => one.border);
  const insert = text => {
    const texts = [change(from, to, text)];
    const isEmpty = [signs[from - 1], signs[to]].every(one => !one || one.sign === "\n");
    // On an empty item of a list it leads out, also on one that Return itself has emptied: as Delete and Return do.
    const leadsOut = isEmpty && after.depth < before.depth;
    if (text === "\n" && (leadsOut || before.besideTable)) texts.push(change(from, to));
    if (before.besideTable)
      texts.push(change(from, to, `${text}\n`), change(from, to, `\n${text}`), change(from - 1, from - 1, text));
    if (picked !== null)
      texts.push(change(picked, picked + 1, text), change(picked, picked, text), change(picked + 1, picked + 1, text));
    return { texts, caret: from + [...segments.segment(text)].length, loose };
  };
  const remove = (start, end) => {
    if (selected && before.spansCells) return { texts: [change(from, to), same], loose }; // it may ask which cells go
    if (selected) return { texts: [change(from, to)], caret: from, loose };
    if (start < before.first || end > before.first + before.ownSigns.length) return { texts: [same] };
    const texts = [change(start, end)];
    if (signs[start].border || before.besideTable) texts.push(same);
    if (picked !== null) texts.push(change(picked, picked + 1));
    return { texts, caret: signs[start].border ? undefined : start };
  };
  const [verb, value = ""] = step.split(" ");
  if (verb === "type" || verb === "compose") return insert(value.replaceAll("_", " "));
  if (verb === "Enter" || verb === "Shift+Enter") return insert("\n");
  if (verb === "Backspace") return remove(from - 1, from);
  if (verb === "Delete") return remove(from, from + 1);
  if (verb === "Control+x") return selected ? { texts: [change(from, to)], caret: from, loose } : { texts: [same] };
  if (verb === "Control+v") return { texts: [change(from, to, copied)], loose: true };
  if (verb === "carry") {
    if (!selected || (dropped >= from && dropped <= to)) return { texts: [same] };
    const word = write(signs.slice(from, to));
    const [start, end] = [Math.min(from, dropped), Math.max(to, dropped)];
    const between = dropped < from ? word + write(signs.slice(dropped, from)) : write(signs.slice(to, dropped)) + word;
    return { texts: [change(start, end, between)], loose };
  }
  if (verb === "Tab") {
    const { texts } = insert("    ");
    return selected ? { texts: [same], loose: true } : { texts: [...texts, same], loose: before.isInTable };
  }
  if (verb === "tool") {
    const end = before.first + before.ownSigns.length; // below a list there is always a line to go on
    return { texts: [same, change(end, end, "\n")], loose: selected || before.besideTable };
  }
  const steps = { Left: -1, Right: 1 }[verb];
  if (!steps || selected || before.besideTable || before.isInMark) return { texts: [same], loose: verb === "beside" }; // which may begin a line
  const { sign = " ", border } = before.ownSigns[from - before.first + (steps < 0 ? -1 : 0)] ?? {};
  return { texts: [same], caret: sign === " " || border ? undefined : from + steps };
}

const trimmed = text => text.replace(/ *(\n|^|$) */g, "$1"); // of blanks that one does not see
const flat = text => text.replaceAll("\n", "");

// The part in which two texts differ.
function differ(got, wanted) {
  let start = 0;
  while (start < got.length && got[start] === wanted[start]) ++start;
  let [a, b] = [got.length, wanted.length];
  while (a > start && b > start && got[a - 1] === wanted[b - 1]) --a, --b;
  const around = (text, end) => JSON.stringify(text.slice(Math.max(0, start - 12), end + 12));
  return `${around(got, a)}, not ${around(wanted, b)}`;
}

const comparable = () => (onlyOwn ? own : text => text);
// Of a long text only the last steps are kept.
const isBack = () =>
  before.root.id !== "text" || comparable()(before.own) === comparable()(historyOf(before).texts[0]);

// Does the caret stand outside of what is different now? Of equal letters in a row it may be any.
function leavesChange(after) {
  const [now, was] = [after, before].map(({ signs }) => signs.map(one => one.sign));
  const countAlike = () => {
    const end = now.findIndex((sign, i) => sign !== was[i]);
    return end < 0 ? now.length : end;
  };
  const more = Math.max(0, now.length - was.length);
  const above = countAlike();
  now.reverse();
  was.reverse();
  const below = now.length - countAlike();
  return after.from < Math.min(above, below - more) || after.from > Math.max(above + more, below);
}

function judgeUndo(after) {
  isBold = undefined;
  const compare = comparable();
  const history = historyOf(after);
  const { texts, at } = history;
  const [known, direction] = step === "Control+z" ? [texts.slice(0, at), "earlier"] : [texts.slice(at + 1), "later"];
  const text = compare(after.own);
  if (step === "Control+z" && undone !== null && text !== compare(undone))
    return `leads further back than the last step: ${differ(after.own, undone)}`;
  const { whole = 0 } = history;
  history.whole = 0;
  if (text === compare(texts[at])) return "";
  const found = step === "Control+z" ? known.map(compare).lastIndexOf(text) : known.map(compare).indexOf(text);
  if (found < 0) return `leads to no ${direction} text: ${differ(after.own, texts[at])}`;
  if (!onlyOwn && !hasNewLines && !after.besideTable && leavesChange(after))
    return `the caret stands away from what was ${step === "Control+z" ? "undone" : "done again"}`;
  if (at > whole && found < whole) return `takes back more than what was typed last: ${differ(after.own, texts[whole])}`;
  history.at = step === "Control+z" ? found : at + 1 + found;
  return "";
}

// Of a blank at a line's start one sees nothing, and it may be gone.
const isElsewhere = ({ signs, from }, text, caret) => {
  const wanted = [...segments.segment(text)].slice(0, caret).map(({ segment }) => segment);
  return wanted.join("").replace(/\s/g, "") !== write(signs.slice(0, from)).replace(/\s/g, "");
};

// Letters look as the tools say that they will, also on the lines that follow.
function judgeBold(after) {
  const [verb, value] = step.split(" ");
  const was = isBold;
  if (verb === "type" || verb === "compose") {
    const letters = after.signs.slice(after.from - [...segments.segment(value)].length, after.from);
    const looks = letters.map(({ node }) => getComputedStyle(node.parentElement).fontWeight >= 600);
    isBold = looks.at(-1);
    if (was !== undefined && looks.some(one => one !== was)) return `what was typed is ${was ? "not " : ""}bold`;
  } else if (step === "tool setBold" && before.from === before.to) {
    isBold = !!calls("ui.setToolbarStatus").at(-1)?.bold;
    if (was !== undefined && isBold === was) return `the tool shows ${was ? "" : "no "}bold still`;
  } else if (!/Enter$/.test(step)) isBold = undefined; // it goes on with the next line
  return "";
}

function judgeStep(after) {
  if (errors.length) return `error: ${errors.splice(0).join("; ")}`;
  if (step === "Control+z" || step === "Control+y") return judgeUndo(after);
  if (step.startsWith("signature")) {
    onlyOwn = true; // undoing brings the signature of then
    const [got, wanted] = [after, before].map(one => own(one.text));
    return got === wanted ? "" : `the user's own text is ${differ(got, wanted)}`;
  }
  const { texts, caret, loose } = foresee(after);
  const compare = loose ? flat : step.endsWith("_") ? text => text : trimmed;
  const found = texts.findIndex(text => compare(text) === compare(after.text));
  if (found < 0) return `the text is ${differ(after.text, texts[0])}`;
  if (!loose && after.root === before.root && after.tables !== before.tables && before.from === before.to)
    return `tables are ${after.tables}, not ${before.tables}`;
  if (found === 0 && !loose && caret !== undefined && isElsewhere(after, texts[0], caret) && picked === null && !before.besideTable) {
    const piece = (start, end) => write(after.signs.slice(Math.max(0, start), end));
    const mark = index => JSON.stringify(`${piece(index - 8, index)}|${piece(index, index + 8)}`);
    return `the caret stands at ${mark(after.from)}, not ${mark(caret)}`;
  }
  const format = judgeBold(after);
  if (format) return format;
  if (step.startsWith("triple") && clicked && !isPiece(clicked.sign)) {
    const above = write(before.signs.slice(0, clicked.index)).split("\n").length - 1;
    const line = before.text.split("\n")[above];
    const chosen = write(after.signs.slice(after.from, after.to));
    if (trimmed(chosen) !== trimmed(line)) return `three clicks choose ${JSON.stringify(chosen)}, not ${JSON.stringify(line)}`;
  }
  if (clicked && after.from === after.to) {
    if (clicked.verb === "click" && !isPiece(clicked.sign) && Math.abs(after.from - clicked.index - 0.5) > 1)
      return `the caret stands ${after.from - clicked.index} behind the click`;
    if (clicked.verb === "beside" && after.isInSignature) return "the caret stands in the signature";
  }
  return "";
}

function judge() {
  const [verb, value = ""] = step.split(" ");
  if (verb === "type" && heard.keyup < value.length) return "wait";
  if (verb === "compose" && !heard.compositionend) return "wait";
  if ((verb === "click" || verb === "beside") && !heard.mouseup) return "wait";
  if (verb === "triple" && heard.mouseup < 3) return "wait";
  if (verb === "tool" && !toolsShow) return "wait";
  if (!/^(?:type|compose|click|beside|triple|carry|signature|tool)$/.test(verb) && !heard.keyup) return "wait";
  const after = look();
  const complaint = judgeStep(after);
  if (verb === "Control+c" || verb === "Control+x") {
    if (before.from < before.to) copied = write(before.signs.slice(before.from, before.to));
  }
  const isOneStep = /^(?:compose|carry|Enter|Shift\+Enter|Backspace|Delete|Control\+[xv])/.test(step);
  if (after.text !== before.text && verb !== "Control+z" && verb !== "Control+y") {
    // Each letter made a text of its own.
    const caret = after.from - after.first;
    const without = count => write(after.ownSigns.slice(0, caret - count)) + write(after.ownSigns.slice(caret));
    const steps = verb === "type" ? [...value].map((_, i) => without(value.length - i)) : [];
    const history = historyOf(before.root === after.root ? before : after);
    history.texts.splice(history.at + 1, history.texts.length, ...steps, after.own);
    history.at = history.texts.length - 1;
    if (isOneStep) history.whole = history.at; // what is typed behind it is undone without it
  }
  undone = isOneStep && after.root === before.root && after.own !== before.own ? before.own : null;
  if (!step.startsWith("tool ")) picked = clicked && isPiece(clicked.sign) ? clicked.index : null;
  before = after;
  historyOf(after);
  return complaint;
}
