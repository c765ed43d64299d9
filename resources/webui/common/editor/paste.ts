// What is pasted, on its way into the text.
import { ask } from "../bridge";
import { el } from "../dom";
import { purify, withBody } from "../foreign";
import type { Editor } from "./editor";
import { line } from "./lines";
import { makeCopiedText, partsOf } from "./marks";

const lost = "这张图片没有一起复制过来";

// Of two rules for one element the later counts, unless the first names it more closely.
function weight(selector: string): number {
  const count = (pattern: RegExp) => (selector.match(pattern) ?? []).length;
  return count(/#[\w-]+/g) * 10000 + count(/\.[\w-]+|\[|:(?!:)/g) * 100 + count(/(?:^|[\s>+~])[a-z]/gi);
}

// Office programs and spreadsheets style by class, and style sheets do not come into a mail.
function writeStylesIntoElements(page: Document): void {
  const rules: { selector: string; css: string }[] = [];
  for (const { textContent } of page.querySelectorAll("style")) {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(textContent ?? "");
    for (const rule of sheet.cssRules) {
      if (!(rule instanceof CSSStyleRule)) continue;
      for (const selector of rule.selectorText.split(",")) rules.push({ selector, css: rule.style.cssText });
    }
  }
  const styles = new Map<Element, string>();
  for (const { selector, css } of rules.sort((a, b) => weight(a.selector) - weight(b.selector))) {
    let found: Iterable<Element> = [];
    try {
      found = page.body.querySelectorAll(selector);
    } catch {
      // a comma within brackets
    }
    for (const element of found) styles.set(element, (styles.get(element) ?? "") + css);
  }
  for (const [element, css] of styles) element.setAttribute("style", css + (element.getAttribute("style") ?? ""));
}

// The user's own files are nobody's business: native code gives out only what lies on the clipboard.
const localPicture = "data-clipboard-picture";

function tidy(piece: DocumentFragment): DocumentFragment {
  // What has a place of its own would lie above the text.
  for (const placed of piece.querySelectorAll<HTMLElement>("[style*='position' i]"))
    placed.style.removeProperty("position");
  // Squire would put a line end into a group of columns that names none, and readers find that above the table.
  for (const group of piece.querySelectorAll("colgroup")) {
    if (group.querySelector("col")) continue;
    group.replaceChildren(el("col", { span: group.span, width: group.getAttribute("width") }));
  }
  return piece;
}

export function readPasted(html: string): DocumentFragment {
  if (!new RegExp(`<style|["'\\s=]file:|${localPicture}`, "i").test(html)) return tidy(purify(html));
  const page = new DOMParser().parseFromString(withBody(html), "text/html");
  writeStylesIntoElements(page);
  for (const marked of page.querySelectorAll(`[${localPicture}]`)) marked.removeAttribute(localPicture); // not by us
  for (const picture of page.querySelectorAll('img[src^="file:" i]'))
    picture.setAttribute(localPicture, picture.getAttribute("src")!);
  return tidy(purify(page.body.innerHTML));
}

export const typeNames = ["color", "background-color", "font-family", "font-size", "font-style", "font-weight"];

// Of what stood around it before.
export function inheritType({ style }: HTMLElement, around: HTMLElement, names = typeNames): void {
  for (const name of names)
    if (!style.getPropertyValue(name)) style.setProperty(name, around.style.getPropertyValue(name));
}

// A line that joins another would leave its own type behind.
export function keepTypeWithin(row: HTMLElement): void {
  const type = el("span");
  for (const name of typeNames) type.style.setProperty(name, row.style.getPropertyValue(name));
  if (/^H\d$/.test(row.nodeName)) type.style.fontWeight ||= "bold";
  if (!type.getAttribute("style")) return;
  type.append(...row.childNodes);
  row.append(type);
}

const isBlank = (node: Node) => node instanceof Text && !node.data.trim();

// A few words copied out of an answered mail bring along the quotation around them. What is written behind them would be
// sent as somebody else's.
export function takeOutOfQuotation(piece: DocumentFragment): void {
  for (let around: Node = piece; ; ) {
    const [only, ...others] = [...around.childNodes].filter(node => !isBlank(node) && node.nodeName !== "BR");
    if (others.length || !(only instanceof HTMLElement)) return;
    around = only;
    if (!only.matches("blockquote[type=cite]")) continue;
    around = el("div", { style: only.getAttribute("style") }, ...only.childNodes);
    only.replaceWith(around);
  }
}

// Or one would write on in its last cell, or in the type of what stands around it.
export function addLineBehindTable(piece: DocumentFragment): void {
  let last: Node | undefined = piece;
  while (last && last.nodeName !== "TABLE") last = [...last.childNodes].filter(node => !isBlank(node)).at(-1);
  if (last) piece.append(line());
}

// Pictures become files of this mail: embedded ones, those of another program, and those of other mails, if it was here
// that they were copied. They lose their size, so that the user sees them.
export function preparePasted(piece: DocumentFragment, editor: Editor): void {
  addLineBehindTable(piece);
  makeCopiedText(editor, partsOf(piece));
  // The ground of another mail stays there: it would be seen here, but not by who receives this one.
  for (const { style } of piece.querySelectorAll<HTMLElement>("[style*='quorvane:']")) style.backgroundImage = "";
  for (const picture of piece.querySelectorAll("img")) {
    const url = picture.getAttribute("src") ?? "";
    const elsewhere = picture.getAttribute(localPicture) ?? (url.startsWith("data:") ? url : "");
    picture.removeAttribute(localPicture);
    if (elsewhere && !url) {
      // Nor may one of the user's files be there unseen.
      picture.removeAttribute("style");
      for (const name of ["width", "height"])
        if (!(parseInt(picture.getAttribute(name) ?? "") >= 16)) picture.removeAttribute(name);
    }
    if (elsewhere && editor.isMail) void takePicture(picture, elsewhere, editor);
    else if (elsewhere && !url) picture.remove();
    if (!picture.src.startsWith("quorvane:")) continue;
    for (const name of ["style", "width", "height"]) picture.removeAttribute(name);
    if (editor.isMail) void takePicture(picture, picture.src, editor);
    else picture.remove();
  }
}

// Where one is missing stands a mark, which does not leave with the mail: it is said before.
async function takePicture(picture: HTMLImageElement, url: string, editor: Editor): Promise<void> {
  const taken = await ask("ui.writeMailEvent", { takePicture: { url } }).catch(() => null);
  if (taken === url || (!taken && url.startsWith("data:"))) return;
  editor.finishChange(() => {
    if (taken) picture.src = taken;
    else if (taken === "") picture.replaceWith(el("span", { className: "qx-lost", contentEditable: "false" }, lost));
    else picture.remove();
  });
}
