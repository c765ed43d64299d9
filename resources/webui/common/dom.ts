// Elements made by functions. A text is always a text node, whoever wrote it.

type Child = Node | string | number | null | undefined | false | Child[];
type Properties = Record<string, unknown>;

function add(parent: Node, child: Child): void {
  if (Array.isArray(child)) for (const one of child) add(parent, one);
  else if (child instanceof Node) parent.appendChild(child);
  else if (child !== null && child !== undefined && child !== false) {
    parent.appendChild(document.createTextNode(String(child)));
  }
}

// el("button.b.main", { onclick, title, "aria-label": … }, "发送")
export function el<K extends keyof HTMLElementTagNameMap>(
  kind: K,
  properties?: Properties | null,
  ...children: Child[]
): HTMLElementTagNameMap[K];
export function el(kind: string, properties?: Properties | null, ...children: Child[]): HTMLElement;
export function el(kind: string, properties?: Properties | null, ...children: Child[]): HTMLElement {
  const [name, ...classes] = kind.split(".");
  const element = document.createElement(name);
  if (classes.length) element.className = classes.join(" ");
  for (const [key, value] of Object.entries(properties ?? {})) {
    if (value === undefined || value === null) continue;
    if (key === "style") element.style.cssText = String(value);
    else if (key === "data") Object.assign(element.dataset, value);
    else if (key in element && !key.startsWith("aria-")) (element as unknown as Properties)[key] = value;
    else element.setAttribute(key, String(value));
  }
  add(element, children);
  return element;
}

export function icon(name: string, kind = ""): HTMLElement {
  return el("i", { data: { i: name }, className: kind, "aria-hidden": "true" });
}

export function fill(parent: Element, ...children: Child[]): void {
  parent.replaceChildren();
  add(parent, children);
}

export const byId = (id: string) => document.getElementById(id)!;

// Who holds Return presses a button once. The engine would press it with each repetition.
addEventListener(
  "keydown",
  press => {
    if (press.repeat && press.key === "Enter" && (press.target as Element).closest("button")) press.preventDefault();
  },
  true,
);

// A letter on a light disc, or the photo.
export function portrait(name: string, url = "", size = 32): HTMLElement {
  const characters = [...name.trim()]; // chosen as GetInitial does it for the lists
  const first = characters.find(each => /[\p{L}\p{Nd}]/u.test(each)) ?? characters[0] ?? "?";
  const letter = [...first.toUpperCase()].length === 1 ? first.toUpperCase() : first;
  const disc = el("span", { className: `p p${letter.codePointAt(0)! % 9}`, "aria-hidden": "true" }, letter);
  if (size !== 32) disc.style.cssText = `width:${size}px;height:${size}px;font-size:${Math.round(size * 0.42)}px`;
  if (url) setPhoto(disc, url);
  return disc;
}

export function setPhoto(disc: HTMLElement, url: string): void {
  disc.querySelector("img")?.remove();
  if (!url) return;
  const photo = el("img", { alt: "", src: url });
  photo.onerror = () => photo.remove(); // the letter stands below
  disc.append(photo);
}

// Calls once, when the element comes into view.
export function whenSeen(element: Element, seen: () => void): void {
  const observer = new IntersectionObserver(entries => {
    if (!entries.some(one => one.isIntersecting)) return;
    observer.disconnect();
    seen();
  });
  observer.observe(element);
}

// In the smallest unit in which it stays below 1000. Bytes are none: what a file still on the server has is known to two
// or three of them.
export function sizeText(size: number | string): string {
  let value = Math.max(0, Number(size) || 0) / 1024;
  if (value < 1) value = Math.ceil(value);
  const units = ["KB", "MB", "GB", "TB"];
  let unit = 0;
  while (value >= 1000 && unit < units.length - 1) {
    value /= 1024;
    ++unit;
  }
  return `${unit > 0 && value < 10 ? value.toFixed(1).replace(/\.0$/, "") : Math.round(value)} ${units[unit]}`;
}

// The icon of a file, and its colour.
export function fileIcon(name: string): HTMLElement {
  const ending = name.split(".").pop()!.toLowerCase();
  const kinds: [string, string, string][] = [
    ["pdf", "file-earmark-pdf-fill", "#C0483D"],
    ["doc docx odt rtf wps", "file-earmark-word-fill", "#2463B8"],
    ["xls xlsx csv ods et", "file-earmark-excel-fill", "#2B7A4B"],
    ["ppt pptx odp dps", "file-earmark-slides-fill", "#B5571F"],
    ["png jpg jpeg gif bmp webp svg tif tiff heic", "file-earmark-image-fill", "#7A4E96"],
    ["mp3 wav flac ogg m4a", "file-earmark-music-fill", "#A9483D"],
    ["mp4 mov avi mkv webm", "file-earmark-play-fill", "#A9483D"],
    ["zip rar 7z gz tar xz bz2", "file-earmark-zip-fill", "#8F6000"],
    ["eml ics", "envelope-fill", "#$accent"],
    ["txt md log", "file-earmark-text-fill", "#556262"],
  ];
  const [, drawing, colour] = kinds.find(([endings]) => endings.split(" ").includes(ending)) ?? [
    "",
    "file-earmark-fill",
    "#556262",
  ];
  const element = icon(drawing);
  element.style.color = colour;
  return element;
}

// How it ends says what a file is, so a long name is cut before that.
export function fileName(name: string): HTMLElement {
  const longestEnding = 12;
  const dot = name.lastIndexOf(".");
  const end = dot > 0 && name.length - dot <= longestEnding ? dot : name.length;
  const room = `--ending: ${1.2 * (name.length - end)}ch`;
  return el("span.name", { style: room }, el("span", null, name.slice(0, end)), name.slice(end));
}

// The second frame begins when the first has been painted.
export const afterPaint = (work: () => void) => requestAnimationFrame(() => requestAnimationFrame(work));

// Between painting and the screen a text may take its time, while the page goes on answering. Only of its elements the
// engine says when they can be seen.
let mark: HTMLElement | undefined; // a block: the engine tells of no others
let awaited = () => {};
const engine = new PerformanceObserver(list => {
  if (list.getEntries().some(entry => (entry as any).element === mark)) awaited();
});

// Only the last one is awaited.
export function whenOnScreen(work: () => void): void {
  engine.observe({ type: "element" });
  awaited = work;
  mark?.remove();
  mark = el(
    "div",
    {
      elementtiming: "",
      "aria-hidden": "true",
      style: "position: fixed; top: 0; left: 0; color: transparent; pointer-events: none; user-select: none",
    },
    ".",
  );
  document.body.append(mark);
}
