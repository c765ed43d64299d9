// Where hits are on the page, and their marks. Those lie above the mails, which stay as they are.
import { el } from "./dom";
import type { Hit } from "./find_text";

const barHeight = 60; // the find bar lies above the page, and a hit is read with what follows
const manyHits = 500;

// In the window of the page, as all places here.
function moved(rect: DOMRect, inside: Document): DOMRect {
  const frame = inside.defaultView?.frameElement?.getBoundingClientRect();
  return frame ? new DOMRect(rect.x + frame.x, rect.y + frame.y, rect.width, rect.height) : rect;
}
function placeIn(box: Element): DOMRect {
  const { x, y } = moved(box.getBoundingClientRect(), box.ownerDocument);
  return new DOMRect(x + box.clientLeft, y + box.clientTop, box.clientWidth, box.clientHeight); // without scroll bars
}
export function placeOf(hit: Hit): DOMRect {
  const range = hit.text.getRange(hit);
  return moved(range.getBoundingClientRect(), range.startContainer.ownerDocument!);
}

// What is too large for it is cut off there, or scrolls.
function cuts(box: Element): boolean {
  const { documentElement, body } = box.ownerDocument;
  const isRoot = box === documentElement || box === body;
  return !isRoot && box.clientWidth > 0 && getComputedStyle(box).overflow !== "visible"; // a piece of a line has none
}
const boxAround = (box: Element) => box.parentElement ?? box.ownerDocument.defaultView?.frameElement ?? null;

function common(one: DOMRect, other: DOMRect): DOMRect {
  const [x, y] = [Math.max(one.left, other.left), Math.max(one.top, other.top)];
  const [right, bottom] = [Math.min(one.right, other.right), Math.min(one.bottom, other.bottom)];
  return new DOMRect(x, y, Math.max(0, right - x), Math.max(0, bottom - y));
}

// One for each line of a hit, also where some of its letters are bold.
function join(places: DOMRect[]): DOMRect[] {
  const lines: DOMRect[] = [];
  for (const place of places) {
    const last = lines.at(-1);
    const gap = last && Math.max(place.left, last.left) - Math.min(place.right, last.right);
    if (!last || gap! > 1 || place.top >= last.bottom || place.bottom <= last.top) {
      lines.push(place);
      continue;
    }
    const [x, y] = [Math.min(place.left, last.left), Math.min(place.top, last.top)];
    const [right, bottom] = [Math.max(place.right, last.right), Math.max(place.bottom, last.bottom)];
    lines.splice(-1, 1, new DOMRect(x, y, right - x, bottom - y));
  }
  return lines;
}

export class Marks {
  readonly layer = el("div", { className: "hits", "aria-hidden": "true" });
  private shifted: { box: Element; change: Animation }[] = []; // the user can't scroll them back

  end(): void {
    this.layer.remove();
    this.shiftBack();
  }

  private shiftBack(): void {
    for (const { box, change } of this.shifted) {
      change.cancel();
      box.scrollLeft = box.scrollTop = 0;
    }
    this.shifted = [];
  }

  // True: the page itself has scrolled.
  bringIntoSight(hit: Hit, scroller: HTMLElement): boolean {
    this.shiftBack();
    const before = scroller.scrollTop;
    const element = hit.text.getRange(hit).startContainer.parentElement;
    for (let fold = element?.closest("details"); fold; fold = fold.parentElement?.closest("details")) fold.open = true;
    for (let box: Element | null = element; box; box = boxAround(box)) {
      const canScroll = box.scrollHeight > box.clientHeight + 1 || box.scrollWidth > box.clientWidth + 1;
      if (!canScroll || !cuts(box)) continue;
      const area = placeIn(box);
      const place = placeOf(hit);
      const edge = box === scroller ? barHeight : 0;
      const [top, bottom] = [area.top + edge, area.bottom - edge];
      if (place.top < top || place.bottom > bottom) box.scrollTop += place.top - top - (bottom - top) / 3;
      if (place.left < area.left || place.right > area.right) box.scrollLeft += place.left - area.left - area.width / 3;
      if (getComputedStyle(box).overflow !== "hidden") continue;
      // In place of the dots at its end; no attribute of the mail changes.
      this.shifted.push({ box, change: box.animate({ textOverflow: ["clip", "clip"] }, { fill: "forwards" }) });
    }
    return scroller.scrollTop !== before;
  }

  // Only those near what is in sight are made.
  draw(scroller: HTMLElement, parts: { element: HTMLElement; hits?: Hit[] }[], active?: Hit): void {
    if (this.layer.parentElement !== scroller) scroller.prepend(this.layer);
    const area = scroller.getBoundingClientRect(),
      origin = this.layer.getBoundingClientRect();
    const near = new DOMRect(area.x, area.y - area.height, area.width, 3 * area.height);
    const sights = new Map<Element, DOMRect>([[scroller, near]]);
    const sightIn = (box: Element): DOMRect => {
      let sight = sights.get(box);
      if (!sight) {
        const next = boxAround(box);
        sight = next ? sightIn(next) : near;
        if (cuts(box)) sight = common(sight, placeIn(box));
        sights.set(box, sight);
      }
      return sight;
    };
    const marks: HTMLElement[] = [];
    // False: it lies behind what is near.
    const add = (hit: Hit): boolean => {
      const range = hit.text.getRange(hit);
      const { parentElement, ownerDocument } = range.startContainer;
      const places = join([...range.getClientRects()]).map(one => moved(one, ownerDocument!));
      for (const whole of places) {
        const { x, y, width, height } = common(whole, sightIn(parentElement!));
        if (!width || !height) continue;
        const mark = el("mark", { className: hit === active ? "on" : "" });
        mark.style.cssText = `left: ${x - origin.x}px; top: ${y - origin.y}px; width: ${width}px; height: ${height}px`;
        marks.push(mark);
      }
      return !(places[0]?.top > near.bottom);
    };
    if (active) add(active);
    for (const { element, hits = [] } of parts) {
      const place = element.getBoundingClientRect();
      if (!hits.length || place.bottom < near.top || place.top > near.bottom) continue;
      for (let i = findBelow(hits, near.top); i < hits.length; ++i) {
        if (hits[i] !== active && !add(hits[i]) && hits.length > manyHits) break;
      }
    }
    this.layer.replaceChildren(...marks);
  }
}

// The first that is not above this. Many are taken to stand in the order of their lines, which those in columns do not.
export function findBelow(hits: Hit[], top: number): number {
  if (hits.length <= manyHits) {
    const first = hits.findIndex(hit => placeOf(hit).bottom >= top);
    return first < 0 ? hits.length : first;
  }
  let [low, high] = [0, hits.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (placeOf(hits[middle]).bottom < top) low = middle + 1;
    else high = middle;
  }
  return low;
}
