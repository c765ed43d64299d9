// The compose page: the text, the mail it answers, and the files.
import { ask, data, expose, onLeave, ready, tell } from "../../common/bridge";
import { AD_TAIL } from "../../common/config";
import { byId, el } from "../../common/dom";
import { placeCaret, readCaret } from "../../common/editor/caret";
import { Editor, lineHeight, textOf, withFallback } from "../../common/editor/editor";
import { line } from "../../common/editor/lines";
import {
  fillMarks,
  findMarks,
  findOwn,
  focusCursorMark,
  keepSignatureInMind,
  makeMention,
  makeSignature,
  replaceOwnText,
  replaceWord,
  type TemplateValues,
} from "../../common/editor/marks";
import { writeAtOnce } from "../../common/editor/tabs";
import { keepShapes, purify, showHidden } from "../../common/foreign";
import type { Attachment, Mail } from "../../common/mail/types";
import { takeTyped } from "./ahead";
import { FileArea } from "./files";
import { handleGround } from "./ground";
import { Layout, makeOriginal, unwrapDraft } from "./original";

interface Compose {
  fontFamily: string;
  originFontFamily: string;
  fontSize: string;
  origin: string;
  meta: TemplateValues & {
    type: "normal" | "reply" | "forward" | "edit" | "modifyMeeting";
    reference?: Mail;
    layout?: Layout; // of the mail that is answered
    attachment?: Attachment[];
    language?: string;
    isCut?: boolean; // of the original only the beginning came
    htmlContent?: string;
    caret?: number; // of a text that comes back
    atContacts?: string[]; // who is mentioned in it
    removeWebmailADs?: boolean;
  };
}

// Whatever is wrong with what native code hands in: who has begun to write goes on, and can save.
function read(): Compose {
  try {
    return data("compose");
  } catch (error) {
    console.error(`The mail cannot be read: ${error}`);
    return { fontFamily: "", originFontFamily: "", fontSize: "14px", origin: "", meta: { type: "normal" } };
  }
}

const { meta, origin, ...fonts } = read();
const files = new FileArea(byId("files"));
const text = byId("text"),
  root = byId("below"); // asked now: a mail may use the same name
text.classList.add("writing");
const options = { ...fonts, isMail: true, onChange: () => tell("ui.setEditTextChanged") };
const editor = new Editor(text, options);

// After every key the engine reads the whole text that has the focus. A long original gets an editor of its own, so
// that writing above it stays quick.
const longOriginal = 60000;
let below: Editor | null = null;
let active = editor;

function moveLongOriginal(): void {
  const original = text.querySelector(":scope > .qx-original");
  if (!original || original.innerHTML.length < longOriginal) return;
  root.classList.add("writing");
  root.hidden = false;
  below = new Editor(root, options);
  below.quietly(() => root.replaceChildren(original));
  below.forgetHistory();
  text.addEventListener("focus", () => {
    active = editor;
  });
  root.addEventListener("focus", () => {
    active = below!;
  });
}

// What was sent has mentions as mere text. Those whom the mail names get it as one that mentions them, again.
function markMentions(): void {
  const { to = [], cc = [], bcc = [] } = meta.reference ?? {};
  const names = (meta.atContacts ?? []).flatMap(email => {
    const person = [...to, ...cc, ...bcc].find(one => one.mail.toLowerCase() === email.toLowerCase());
    return [...new Set([person?.name || email, email])].map(name => ({ name, email }));
  });
  names.sort((a, b) => b.name.length - a.name.length); // one may begin like another
  for (const { name, email } of names) replaceWord(text, `@${name}`, () => makeMention(name, email));
}

function build(): void {
  const answers = meta.type === "reply" || meta.type === "forward";
  const whole = meta.type === "edit" || meta.type === "modifyMeeting";
  const parts: (Node | null)[] = [];
  if (whole) {
    parts.push(...unwrapDraft(origin));
  } else {
    parts.push(meta.htmlContent ? purify(meta.htmlContent) : line());
    if (!answers && origin) parts.push(...unwrapDraft(origin)); // the text of a mailto link
    parts.push(makeSignature(meta.signature ?? ""));
    if (answers) {
      const { reference, layout = Layout.ours, language = "chs", isCut } = meta;
      const font = withFallback(fonts.originFontFamily);
      parts.push(makeOriginal(origin, reference, layout, meta.type === "reply", language, font, isCut));
    }
  }
  editor.quietly(() => {
    text.replaceChildren(...parts.filter(part => part !== null));
    if (!text.firstChild) text.append(line());
    if (whole) markMentions();
    else if (meta.htmlContent) fillMarks(text, meta);
    editor.lock();
    keepSignatureInMind(text);
    moveLongOriginal();
  });
  const answered = answers && document.querySelector(".qx-original > :last-child");
  if (AD_TAIL && answered && meta.removeWebmailADs)
    (below ?? editor).quietly(() => answered.querySelectorAll(AD_TAIL).forEach(tail => tail.remove()));
  if (answered) (below ?? editor).quietly(() => showHidden(answered));
  for (const one of below ? [editor, below] : [editor]) keepShapes(one.root, change => one.quietly(change));
  editor.squire.moveCursorToStart();
  if (meta.caret) placeCaret(editor, meta.caret);
  editor.forgetHistory();
  files.add(meta.attachment ?? []);
}

// Without signature and the mail that is answered.
function ownText(copy: HTMLElement): string {
  const others = [...copy.querySelectorAll(".qx-original, .qx-signature")].filter(
    one => !one.parentElement!.closest(".qx-original"),
  );
  const places = others.map(other => {
    const place = document.createComment("");
    other.replaceWith(place);
    return place;
  });
  const text = copy.textContent ?? "";
  places.forEach((place, i) => place.replaceWith(others[i]));
  return text;
}

// Many a reader starts anew within a table: each gets the type that it has here.
function keepTypeOfTables(copy: HTMLElement): void {
  const shown = [editor, below].flatMap(one => (one ? [...one.root.querySelectorAll("table")] : []));
  for (const [i, { style }] of copy.querySelectorAll("table").entries()) {
    if (shown[i].closest(".qx-laid-out")) continue;
    const type = getComputedStyle(shown[i]);
    const height = parseFloat(type.lineHeight) / parseFloat(type.fontSize);
    style.fontFamily ||= type.fontFamily;
    style.fontSize ||= type.fontSize;
    style.lineHeight ||= height ? String(+height.toFixed(3)) : "normal";
  }
}

function getMailContent({ format }: { format: number }) {
  const copy = editor.copy();
  if (below) copy.append(...below.copy().childNodes);
  keepTypeOfTables(copy);
  const mentions = findOwn(copy, ".qx-at").map(at => at.dataset.email ?? "");
  const own = ownText(copy);
  const lost = findOwn(copy, ".qx-lost");
  if (format === 0) {
    // Without a signature its mark has nothing to say.
    for (const mark of [...findMarks(copy, "cursor"), ...findMarks(copy, "signature"), ...lost]) mark.remove();
    for (const mark of copy.querySelectorAll(".qx-macro, .qx-at")) mark.replaceWith(...mark.childNodes);
    for (const signature of findOwn(copy, ".qx-signature")) delete signature.dataset.given;
  }
  const mail = el("div", { className: "qx-mail" }, ...copy.childNodes, files.makeLinks());
  Object.assign(mail.style, { fontFamily: withFallback(fonts.fontFamily), fontSize: fonts.fontSize, lineHeight });
  return {
    content: `<!doctype html>${textOf(el("div", null, mail))}`, // or browsers lay it out by older rules than this page
    attachmentIds: files.ids,
    attachSignDetected: /附件|附上|attach|enclosed/i.test(own),
    lostPictures: lost.length,
    caret: readCaret(editor),
    mailList: [...new Set(mentions.filter(Boolean))],
  };
}

// The address of a file that this mail refers to, below the id that native code gave it.
const partUrl = ({ id, name }: Attachment) =>
  `quorvane://webui/mailvpart/0/${id}/` +
  encodeURIComponent(name || "part.do").replace(/[!'()*]/g, c => `%${c.charCodeAt(0).toString(16).toUpperCase()}`);

function addInlineAttachment(list: Attachment[], atCaret: boolean): void {
  if (atCaret) {
    for (const { url, name } of list) if (url) active.commands.insertImage(url, name);
    return;
  }
  for (const one of list) {
    for (const picture of document.querySelectorAll<HTMLImageElement>(".writing img")) {
      if (picture.getAttribute("src") === one.url) picture.src = partUrl(one);
    }
  }
}

// The text that the caret stands in, and how far.
function textAtCaret(): [Text | null, number] {
  const { startContainer: node, startOffset: offset } = editor.squire.getSelection();
  if (node instanceof Text) return [node, offset];
  const before = node.childNodes[offset - 1];
  return before instanceof Text ? [before, before.length] : [null, 0];
}

// "@" after a blank or at a line's start offers the contacts, beside the caret.
function offerContacts(): void {
  const [node, offset] = textAtCaret();
  if (!node || !/(?:^|\s)@$/.test(node.data.slice(0, offset).replaceAll("\u200B", ""))) return;
  const place = document.createRange();
  place.setStart(node, offset - 1);
  place.setEnd(node, offset);
  const { left, top, width, height } = place.getBoundingClientRect();
  const [x, y, w, h] = [left, top, width, height].map(Math.round);
  void ask("ui.writeMailEvent", { getAtContact: { left: x, top: y, width: w, height: h } }).catch(() => {});
}

function insertMention({ name, email }: { name: string; email: string }): void {
  editor.change(() => {
    const [node, offset] = textAtCaret();
    const range = editor.squire.getSelection();
    if (node?.data[offset - 1] === "@") {
      node.deleteData(offset - 1, 1);
      range.setStart(node, offset - 1);
      range.collapse(true);
    }
    const blank = document.createTextNode("\u00A0");
    range.insertNode(blank);
    range.insertNode(makeMention(name, email));
    editor.setCaret(blank, 1);
  });
}

let begun = false, // has the user, by key or click, wherever he is now?
  placed = false, // the caret
  fills = false; // a template, which is one step to undo with its values and the place of the caret

build();
const ahead = takeTyped();
editor.squire.focus(); // for the next letter
if (ahead) editor.insertText(ahead);
begun = ahead !== "";
for (const kind of ["input", "pointerdown"]) byId("page").addEventListener(kind, () => (begun = true), true);
writeAtOnce(() => active);
text.addEventListener("input", event => {
  if ((event as InputEvent).data?.endsWith("@")) offerContacts();
});
const leaveSignature = handleGround(editor, byId("page"));
const useTool = (name: string, values: unknown[]) => {
  leaveSignature();
  active.commands[name](...values);
};

expose({
  webui: {
    alignContent: value => active.webui.alignContent(value),
    insertTable: value => active.webui.insertTable(value),
    useSpellCheck: on => [editor, below].forEach(one => one?.webui.useSpellCheck(on)),
    insertText: ({ content }) => active.insertText(content),
    pasteAsPlaintext: value => active.webui.pasteAsPlaintext(value),
    insertAtElement: insertMention,
    addHugeAttachment: ({ hugeAttachments }) =>
      files.add(
        hugeAttachments.map((one: Attachment) => ({ ...one, type: 3 })),
        true,
      ),
    removeAllHugeAttach: () => files.removeHuge(),
    locateAtAttachmentArea: () => files.locate(),
    senderChanged: () => {}, // the signature comes by its own call
    setFocusinTable: () => void active.squire.focus(),
    updateAttachStatus: ({ status }) => files.setStatus(status),
    spaceFull: ({ full }) => files.setSpaceFull(full),
  },
  groups: {
    cmd: Object.fromEntries(
      Object.keys(editor.commands).map(name => [name, (...values: unknown[]) => useTool(name, values)]),
    ),
    writeMail: {
      addAttachment: (list: Attachment[]) => {
        files.add(list);
        files.locate(list);
      },
      addInlineAttachment,
      changeMailTemplate: ({ htmlContent }: { htmlContent: string }) => {
        editor.change(() => {
          const content = purify(htmlContent);
          replaceOwnText(text, content.childNodes.length ? content : line());
          editor.lock();
        });
        fills = true;
      },
      fillMailTemplate: (values: TemplateValues) => {
        const fill = () => fillMarks(text, values);
        if (fills) editor.finishChange(fill);
        else editor.change(fill);
      },
      cursorFocus: () => {
        // Who has begun to write before the window was ready goes on where he is.
        if (meta.caret || (begun && !placed)) active.squire.focus();
        else focusCursorMark(editor);
        meta.caret = 0;
        placed = true;
        fills = false;
        editor.completeState();
      },
    },
  },
  webApp: { getMailContent },
});
onLeave(() => tell("ui.writeMailEvent", { leave: getMailContent({ format: 1 }) }));
ready();
