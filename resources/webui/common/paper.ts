// What of a page is printed, and whether it has come.
import { el } from "./dom";
import { quote } from "./foreign";
import { replacePicture } from "./mail/read";

export type Arrival = "coming" | "missing" | "there";

// Native code asks again until nothing is coming.
export interface Paper {
  text: Arrival;
  pictures: Arrival;
}

const isMissing = (picture: HTMLImageElement) =>
  !picture.naturalWidth &&
  (/^cid:/i.test(picture.getAttribute("src")!) ||
    (picture.offsetWidth > 2 && picture.offsetHeight > 2)); // one that shows nothing counts who reads

export function arrivalOfPictures(places: ParentNode[]): Arrival {
  const pictures = places.flatMap(place => [...place.querySelectorAll<HTMLImageElement>("img[src]")]);
  for (const picture of pictures) picture.loading = "eager"; // paper is not scrolled
  if (pictures.some(picture => !picture.complete)) return "coming";
  return pictures.some(isMissing) ? "missing" : "there";
}

// What mail.css says of the text, as far as paper needs it. A fixed element stays within.
const paperStyle =
  ":host { transform: translate(0) } " +
  "img { max-width: 100% } pre { white-space: pre-wrap } .QXHugeAttached { display: none !important }";
const laidOut = 'font: medium/normal Arial, "Noto Sans CJK SC", sans-serif';
const plain = 'font: 14px/1.75 "Noto Sans CJK SC", sans-serif';
// As browsers have it in a text without a document type.
const oldTables =
  ":where(table) { font-size: medium; font-weight: normal; font-style: normal; " +
  "line-height: normal; white-space: normal; text-align: start }";

function styleFor(inside: Document): string {
  const type = inside.documentElement.classList.contains("laid-out") ? laidOut : plain;
  return `:host { ${type} } ${inside.compatMode === "BackCompat" ? oldTables : ""} ${paperStyle}`;
}

const unseen = "position: absolute; width: 100%; height: 0; overflow: hidden; visibility: hidden";

// A frame would be cut where a sheet ends: while the page prints, a copy of its content stands in its place. The copy
// loads its pictures anew, for which printing does not wait, so it is made when somebody asks for them.
export function printable(frames: () => Iterable<HTMLIFrameElement>) {
  const copies = new Map<HTMLIFrameElement, HTMLElement>();
  const prepare = () => {
    for (const frame of frames()) {
      const inside = frame.contentDocument;
      if (!inside?.body || copies.has(frame)) continue;
      const copy = el("div", { style: unseen });
      const text = quote(inside.documentElement.outerHTML, inside.compatMode === "BackCompat");
      copy.attachShadow({ mode: "open" }).append(el("style", null, styleFor(inside)), text);
      frame.after(copy);
      copies.set(frame, copy);
    }
  };
  const end = () => {
    for (const [frame, copy] of copies) {
      frame.hidden = false;
      copy.remove();
    }
    copies.clear();
  };
  addEventListener("beforeprint", () => {
    prepare();
    for (const [frame, copy] of copies) {
      copy.style.cssText = "";
      frame.hidden = true;
    }
  });
  addEventListener("afterprint", end);
  const getPictures = () => {
    prepare();
    return arrivalOfPictures([...copies.values()].map(copy => copy.shadowRoot!));
  };
  // One that has come since the copy was made.
  const setPicture = (frame: HTMLIFrameElement, id: string, url: string) => {
    const copy = copies.get(frame);
    if (copy) replacePicture(copy.shadowRoot!, id, url);
  };
  return { getPictures, setPicture, end };
}
