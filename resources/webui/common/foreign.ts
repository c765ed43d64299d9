// HTML of strangers: shown in frames without scripts, or cleaned before it comes into the page.
import DOMPurify from "dompurify";
import { tell } from "./bridge";
import { el } from "./dom";
import { read } from "./mail/read";

const rules = {
  ADD_ATTR: ["target"],
  FORBID_TAGS: ["form", "input", "button", "select", "textarea", "option", "optgroup", "fieldset", "dialog"],
  FORBID_ATTR: ["contenteditable", "autofocus", "tabindex", "accesskey"],
  // Applied to all attributes: without the last two branches width="600" and color="red" would go.
  ALLOWED_URI_REGEXP: /^(?:(?:https?|ftp|mailto|tel|cid|quorvane):|[^a-z]|[a-z][a-z\d+.\-]*(?:[^a-z\d+.\-:]|$))/i,
};

// The address of a picture is its "src". <image> becomes one while it is read, and would keep what it had.
DOMPurify.addHook("uponSanitizeAttribute", (element, attribute) => {
  if (attribute.attrName.endsWith("href") && element.matches("img, audio, video, source, track"))
    attribute.keepAttr = false;
});

// A set of frames would take the place of the body, and nothing of the text would come.
export const withBody = (html: string) => html.replace(/<frameset/gi, "<div");

// A piece: pasted text, signature, template.
export function purify(html: string): DocumentFragment {
  const piece = DOMPurify.sanitize(withBody(html), {
    ...rules,
    FORBID_TAGS: [...rules.FORBID_TAGS, "style"],
    RETURN_DOM_FRAGMENT: true,
  }) as unknown as DocumentFragment;
  return document.importNode(piece, true);
}

const ownScope = /^\.qx-[0-9a-f]{8}(?![\w-])/;

// Where one of these marks stands outside of brackets and quotes, or the end.
function findOutside(text: string, marks: string, start = 0): number {
  let depth = 0,
    quoted = "";
  for (let i = start; i < text.length; ++i) {
    const c = text[i];
    if (c === "\\") ++i;
    else if (quoted) quoted = c === quoted ? "" : quoted;
    else if (c === '"' || c === "'") quoted = c;
    else if (c === "(" || c === "[") ++depth;
    else if (c === ")" || c === "]") --depth;
    else if (!depth && marks.includes(c)) return i;
  }
  return text.length;
}

function splitSelectors(text: string): string[] {
  const found: string[] = [];
  for (let start = 0, end; start <= text.length; start = end + 1) {
    end = findOutside(text, ",", start);
    found.push(text.slice(start, end).trim());
  }
  return found;
}

// "": it means nothing within the mail.
function scopeSelector(selector: string, scope: string): string {
  return splitSelectors(selector)
    .map(one => {
      // "html body.x p" and "html > body.x p": the page's own elements are one here.
      const rest = one.replace(
        /^(?:(?:html|:root)(?![\w-])[^\s>]*\s*>?\s*)?body(?![\w-])|^(?:html|:root)(?![\w-])/i,
        "\0",
      );
      const scoped = ownScope.test(one) ? one : rest.startsWith("\0") ? `.${scope}${rest.slice(1)}` : `.${scope} ${one}`;
      // Beside a page is nothing, but beside its text stands here what the user writes.
      return /^\s*[+~]/.test(scoped.slice(findOutside(scoped, " +~>"))) ? "" : scoped;
    })
    .filter(Boolean)
    .join(", ");
}

// Without the sender's own fonts: they have no scope, and one by the name of the user's would change his text.
function scopeRules(list: CSSRuleList, scope: string): string {
  const kept: string[] = [];
  for (const rule of list) {
    if (rule instanceof CSSStyleRule) {
      const selector = scopeSelector(rule.selectorText, scope);
      if (selector) kept.push(`${selector} { ${rule.style.cssText} }`); // without rules inside of it
    } else if (rule instanceof CSSMediaRule) {
      kept.push(`@media ${rule.media.mediaText} {${scopeRules(rule.cssRules, scope)}}`);
    } else if (rule instanceof CSSSupportsRule) {
      kept.push(`@supports ${rule.conditionText} {${scopeRules(rule.cssRules, scope)}}`);
    } else if (rule instanceof CSSKeyframesRule && !rule.name.startsWith("qx-")) {
      kept.push(rule.cssText); // that begins so belongs to our own pages
    }
  }
  return kept.join("\n");
}

function scopeStyles(text: string, scope: string): string {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(text);
  // The text goes through HTML once more, where a "</style>" in a CSS string would end it.
  return scopeRules(sheet.cssRules, scope).replaceAll("<", "\\3c ");
}

// Below the rules that browsers keep for texts without a document type, lengths need no unit.
const length = /(?<![\w-])((?:font-size|(?:min-|max-)?(?:width|height)|(?:margin|padding)(?:-\w+)?)\s*:)([^;{}]*)/gi;
const addUnits = (css: string) =>
  css.replace(length, (_, name, value) => name + value.replace(/(?<![\w.#%])(-?\d+(?:\.\d+)?)(?![\w.%])/g, "$1px"));

// A whole body with its styles, which reach nothing else. byOldRules: its sender counts on those.
export function quote(html: string, byOldRules = false): HTMLElement {
  const whole = DOMPurify.sanitize(html, {
    ...rules,
    WHOLE_DOCUMENT: true,
    RETURN_DOM: true,
  }) as unknown as HTMLElement;
  const body = whole.querySelector("body") ?? whole;
  const scope = `qx-${[...crypto.getRandomValues(new Uint8Array(4))].map(n => n.toString(16).padStart(2, "0")).join("")}`;
  const result = el("div", { className: `${scope} ${body.className}`.trim() });
  result.style.cssText = body.getAttribute("style") ?? "";
  if (body.dir) result.dir = body.dir;
  const [ground, ink, picture] = ["bgcolor", "text", "background"].map(name => body.getAttribute(name));
  if (ground && !result.style.backgroundColor) result.style.backgroundColor = ground;
  if (ink && !result.style.color) result.style.color = ink;
  if (picture && !result.style.backgroundImage) result.style.backgroundImage = `url(${CSS.escape(picture)})`;
  for (const name of ["position", "height", "min-height", "overflow", "float"]) result.style.removeProperty(name);
  const outside = [...whole.querySelectorAll("style")].filter(style => !body.contains(style));
  result.append(...outside, ...body.childNodes);
  for (const style of result.querySelectorAll("style")) {
    const css = style.textContent ?? "";
    const text = scopeStyles(byOldRules ? addUnits(css) : css, scope);
    if (text) style.textContent = text;
    else style.remove();
  }
  if (byOldRules) {
    for (const one of [result, ...result.querySelectorAll("[style]")]) {
      one.setAttribute("style", addUnits(one.getAttribute("style") ?? ""));
    }
  }
  // The slices of a picture meet, as below the old document types that such mails have.
  for (const picture of result.querySelectorAll("td > img, td > a > img")) {
    const cell = picture.closest("td")!;
    if (!cell.textContent!.trim()) cell.style.lineHeight = "0";
  }
  return document.importNode(result, true);
}

// text: what the link says. Native code asks the user where that is another address.
type OpenLink = (url: string, text: string) => void;
export const openLink: OpenLink = (url, text) => tell("ui.webviewLinkClicked", { url, text });

// The policy refuses a navigation by showing an error page in place of the mail, so none may begin.
export function guardLinks(inside: Document | ShadowRoot, onLink: OpenLink): void {
  const findLink = (event: Event) => (event.target as Element).closest?.("a[href], area[href]");
  const follow = (link: Element) => {
    const href = link.getAttribute("href")!;
    if (href.startsWith("#")) {
      const name = decodeURIComponent(href.slice(1));
      const goal = name && (inside.getElementById(name) ?? inside.querySelector(`[name="${CSS.escape(name)}"]`));
      if (goal) goal.scrollIntoView({ block: "start" });
    } else {
      onLink((link as HTMLAnchorElement).href, readSeen(link));
    }
  };
  const take = (event: Event) => {
    // The engine's boxes for these would ask in the name of the client.
    if ((event.target as Element).matches?.("input[type=file], input[type=color]")) return event.preventDefault();
    const link = findLink(event);
    if (!link) return;
    event.preventDefault();
    if ((event as MouseEvent).button < 2) follow(link);
  };
  // What native code's menu opens takes the same road.
  const remember = (event: Event) => {
    const link = findLink(event);
    Object.assign(window, { openMenuLink: () => link && follow(link) });
  };
  inside.addEventListener("contextmenu", remember, true);
  inside.addEventListener("click", take, true);
  inside.addEventListener("auxclick", take, true);
  inside.addEventListener("submit", event => event.preventDefault(), true);
}

// Pictures that are narrower here than their sender made them, and have a height of their own, keep their shape. All
// are measured at once: each change between has the whole text laid out anew.
function restoreShapes(pictures: HTMLImageElement[]): void {
  const before = pictures.map(({ style, offsetWidth }) => ({ width: offsetWidth, limit: style.maxWidth }));
  for (const { style } of pictures) style.maxWidth = "none";
  const sizes = pictures.map(({ offsetWidth, offsetHeight }) => [offsetWidth, offsetHeight]);
  pictures.forEach(({ style }, i) => {
    const [wide, high] = sizes[i];
    style.maxWidth = before[i].limit;
    if (before[i].width >= wide || !high) return;
    style.aspectRatio = `${wide} / ${high}`;
    style.height = "auto";
  });
}

const withHeight = "img:is([height], [style*='height']):not(table img)";

export function keepShapes(text: Document | Element, change = (apply: () => void) => apply()): void {
  change(() => restoreShapes([...text.querySelectorAll<HTMLImageElement>(withHeight)]));
  let late: HTMLImageElement[] = [];
  const restoreLate = () => {
    const pictures = late;
    late = [];
    change(() => restoreShapes(pictures));
  };
  const loaded = ({ target }: Event) => {
    const picture = target as HTMLImageElement;
    if (picture.matches?.(withHeight) && late.push(picture) === 1) requestAnimationFrame(restoreLate);
  };
  text.addEventListener("load", loaded, true);
}

// A share of the window is one of the reader's window. The frame's own height follows from the text.
function fixHeights(inside: Document): void {
  const sides: Record<string, number> = {
    vh: innerHeight,
    vmin: Math.min(innerWidth, innerHeight),
    vmax: Math.max(innerWidth, innerHeight),
  };
  // A number must match in one way only, or a long one takes for ever.
  const fix = (css: string) =>
    css.replace(
      /(^|[\s:(,*/+-])(\d+(?:\.\d+)?|\.\d+)(vh|vmin|vmax)\b/gi,
      (_, before, part, unit) => `${before}${(part * sides[unit.toLowerCase()]) / 100}px`,
    );
  for (const style of inside.querySelectorAll("style")) {
    if (/\dv(h|min|max)\b/i.test(style.textContent!)) style.textContent = fix(style.textContent!);
  }
  for (const element of inside.querySelectorAll("[style*='vh' i], [style*='vmin' i], [style*='vmax' i]")) {
    element.setAttribute("style", fix(element.getAttribute("style")!));
  }
}

// Pictures that count visitors are no content.
const isDot = (one: Element) => ["width", "height"].some(side => /^[01](px)?$/.test(one.getAttribute(side) ?? ""));

function isSeen(one: Element): boolean {
  const { width, height } = one.getBoundingClientRect();
  const { visibility, fontSize } = getComputedStyle(one);
  const isComing = one.matches("img[src^='cid:' i]"); // mail.css hides it until then
  if ((visibility !== "visible" && !isComing) || !one.getClientRects().length || !parseFloat(fontSize)) return false;
  return one.matches("img") || (width > 0 && height > 0);
}

const isText = (node: Node) =>
  node.nodeType === Node.TEXT_NODE &&
  node.nodeValue!.trim() !== "" &&
  !node.parentElement!.closest("head, style, .QXHugeAttached");
const pictures = "img, svg, video, object, [background], [style*='url(']";

// Nearly always the first text answers. What is hidden as a whole is asked once, however much lies in it.
function showsAny(one: Element): boolean {
  const { display, opacity } = getComputedStyle(one);
  if (display === "none" || opacity === "0") return false;
  if (one.matches(pictures) && !isDot(one) && isSeen(one)) return true;
  let seen: boolean | undefined;
  for (let node = one.firstChild; node; node = node.nextSibling) {
    if (node.nodeType === Node.ELEMENT_NODE ? showsAny(node as Element) : isText(node) && (seen ??= isSeen(one)))
      return true;
  }
  return false;
}

// Nothing of a mail can be seen, though it has a text: what a sender's styles show elsewhere, they hide here.
function hidesAll(root: Element): boolean {
  if (showsAny(root) || root.getAnimations({ subtree: true }).length) return false; // what moves may come into sight
  const texts = root.ownerDocument.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) if (isText(texts.currentNode)) return true;
  return false;
}

// Then its text is shown without them.
export function showHidden(root: Element): void {
  if (!root.ownerDocument.defaultView?.innerWidth || !hidesAll(root)) return; // without a place nothing can be seen
  for (const style of root.querySelectorAll("style:not([data-own])")) style.remove();
  if (!hidesAll(root)) return;
  const whole = root === root.ownerDocument.documentElement;
  for (const one of [...(whole ? [] : [root]), ...root.querySelectorAll("[style], [hidden]")]) {
    one.removeAttribute("style");
    one.removeAttribute("hidden");
  }
}

// Letters too small to be seen, or the edge of a box, stand within many an address that is to deceive.
function readSeen(link: Element): string {
  const texts = link.ownerDocument.createTreeWalker(link, NodeFilter.SHOW_TEXT);
  const seen: string[] = [];
  while (texts.nextNode()) {
    const around = texts.currentNode.parentElement!;
    if (isText(texts.currentNode) && isSeen(around) && parseFloat(getComputedStyle(around).fontSize) > 2)
      seen.push(texts.currentNode.nodeValue!);
  }
  return seen.join("");
}

// What is as wide as the frame and has edges besides would be too wide at any width: it gets less room inside. Else the
// text keeps to its place, and what is wider sticks out.
function fitWidth(frame: HTMLIFrameElement, inside: Document): void {
  const root = inside.documentElement;
  const excess = () => (inside.scrollingElement ?? root).scrollWidth - frame.clientWidth;
  if (excess() <= 1) return;
  const side = getComputedStyle(inside.body ?? root).direction === "rtl" ? "left" : "right";
  frame.style.width = "100%"; // a picture has come since it was wider
  root.style.removeProperty(side);
  const inset = (width: number) => root.style.setProperty(side, `${width}px`, "important");
  inset(excess());
  if (excess() <= 1) return;
  root.style.removeProperty(side);
  frame.parentElement!.classList.add("wide"); // may have more room then
  const place = frame.clientWidth;
  frame.style.width = `${place + excess()}px`;
  inset(frame.clientWidth - place);
}

// As high as its content, and as wide where that is wider than its place.
function fitFrame(frame: HTMLIFrameElement, inside: Document): void {
  const root = inside.documentElement;
  root.style.overflow = "hidden";
  let column = 0,
    place = 0,
    waiting = 0,
    pause = 0;
  const measure = () => {
    waiting = 0;
    const around = frame.parentElement?.parentElement?.clientWidth ?? 0;
    if (around !== column) {
      column = around;
      frame.parentElement?.classList.remove("wide");
    }
    const room = frame.parentElement?.clientWidth ?? 0;
    if (!room) return;
    if (room !== place) {
      place = room;
      frame.style.width = "100%";
      for (const side of ["left", "right"]) root.style.removeProperty(side);
    }
    fitWidth(frame, inside);
    const before = frame.clientHeight;
    let height = Math.max(Math.ceil(root.getBoundingClientRect().height), 20);
    const setHeight = (below: number) =>
      Object.assign(frame.style, { height: `${height}px`, marginBottom: `${below}px` });
    // What lies outside the flow tells how far down it goes only while the frame is lower. Nothing around it moves then.
    setHeight(Math.max(before - height, 0));
    if (root.scrollHeight > height + 1) height = root.scrollHeight;
    setHeight(0);
    // Should anything still grow with its frame, it does so ever more slowly.
    pause = height === before ? 0 : pause * 1.2 + 1;
  };
  const later = () => {
    waiting ||= setTimeout(measure, pause);
  };
  const watch = new ResizeObserver(later);
  watch.observe(root);
  if (frame.parentElement) watch.observe(frame.parentElement);
  inside.addEventListener("load", later, true); // pictures
  // The engine reports what it observes in a document that has gone as an error, with every frame it draws.
  inside.defaultView!.addEventListener("pagehide", () => watch.disconnect());
  measure();
}

export const emptyFrame = () => el("iframe", { className: "mail", sandbox: "allow-same-origin" });

// To load a document by its address takes the engine longer than to lay out most texts, and nothing tells when it
// begins. So the text is written into the frame, which tells "ready" when it stands, or "missing".
function fillFrame(frame: HTMLIFrameElement, text: Promise<string>, onLink: OpenLink): void {
  const write = (html: string) => {
    const inside = frame.contentDocument;
    if (!inside) return; // taken away meanwhile
    inside.open();
    inside.write(html);
    inside.close();
    guardLinks(inside, onLink);
    fixHeights(inside);
    fitFrame(frame, inside);
    showHidden(inside.documentElement);
    keepShapes(inside);
    frame.dispatchEvent(new Event("ready", { bubbles: true }));
  };
  text.then(write, () => frame.dispatchEvent(new Event("missing"))).catch(reportError);
}

// A mail's body by its address, into a frame that stands in the page.
export const fillWithMail = (frame: HTMLIFrameElement, url: string, onLink: OpenLink) =>
  fillFrame(frame, read(url, frame.contentWindow), onLink);

// A short text, such as a signature.
export function foreignFrame(html: string): HTMLIFrameElement {
  const text = el("div", null, purify(html)).innerHTML;
  const whole =
    `<!doctype html><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="default-src 'none'; ` +
    `img-src http: https: data:; style-src quorvane: 'unsafe-inline'; font-src quorvane: data:">` +
    ["letters", "mail"].map(name => `<link rel="stylesheet" href="/common/${name}.css">`).join("") +
    `<body>${text}`;
  const frame = emptyFrame();
  fillFrame(frame, Promise.resolve(whole), openLink); // which waits until the frame stands in the page
  return frame;
}
