// A text as finding sees it: letters without capitals, accents and widths, and all white space alike. Native code
// counts in the same way what stands in mails that are not open (shared/collation.h).

const whole: Record<string, string> = { ß: "ss", ø: "o", ł: "l", đ: "d", ı: "i", æ: "ae", œ: "oe", ς: "σ" };
const unseen = /[\u0300-\u036f\p{Default_Ignorable_Code_Point}]/u; // marks above letters, and where a word may be parted
// Letters in pieces, as some computers name their files, and all but those that stay as they are.
const special = new RegExp(
  "\\P{M}\\p{M}+|[\\uff66-\\uff9d][\\uff9e\\uff9f]|[\\u1100-\\u1112][\\u1161-\\u1175][\\u11a8-\\u11c2]?|" +
    "[^\\x00-\\x7f\\u0400-\\u045f\\u05d0-\\u05ea\\u0621-\\u064a" +
    "\\u3000-\\u3002\\u3041-\\u3096\\u30a1-\\u30fa\\u4e00-\\u9fff]",
  "gu",
);
const known = new Map<string, string>();

function foldLetter(letter: string): string {
  let folded = known.get(letter);
  if (folded === undefined) {
    folded = "";
    for (const one of letter.normalize("NFKC").toLowerCase()) {
      if (unseen.test(one)) continue;
      const isLatin = /[\u00c0-\u024f\u1e00-\u1eff]/.test(one);
      folded += whole[one] ?? (isLatin ? one.normalize("NFD")[0] : one);
    }
    known.set(letter, folded);
  }
  return folded;
}

const fold = (text: string) => text.replace(special, foldLetter).toLowerCase();

// Where each folded letter has been, and where the text ends. Null: in the same places.
function findPlaces(text: string): number[] | null {
  let places: number[] | null = null;
  let at = 0;
  for (const { 0: letter, index } of text.matchAll(special)) {
    const { length } = foldLetter(letter);
    if (length === letter.length && !places) continue;
    places ??= [];
    while (at < index!) places.push(at++);
    for (let i = 0; i < length; ++i) places.push(at + Math.min(i, letter.length - 1));
    at += letter.length;
  }
  while (places && at <= text.length) places.push(at++);
  return places;
}

// Null: there is nothing to look for.
export function makePattern(words: string): RegExp | null {
  const parts = fold(words).split(/\s+/).filter(part => part);
  if (!parts.length) return null;
  return new RegExp(parts.map(part => part.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&")).join("\\s+"), "g");
}

const blocks = new Set(
  (
    "ADDRESS ARTICLE BLOCKQUOTE BR BUTTON CENTER DD DIV DL DT FIELDSET FOOTER FORM H1 H2 H3 H4 H5 H6 HEADER HR LI " +
    "MAIN OL P PRE SECTION SUMMARY TABLE TD TH TIME TR UL"
  ).split(" "),
);
const never = new Set(["STYLE", "SCRIPT", "TITLE", "NOSCRIPT", "TEMPLATE", "TEXTAREA"]);

export interface Hit {
  text: FoundText;
  start: number;
  end: number;
}

// All that can be read below some elements, in one piece. `without`: what is no text there.
export class FoundText {
  private readonly text: string;
  private readonly nodes: Text[] = [];
  private readonly starts: number[] = [];
  private readonly places = new Map<Text, number[] | null>();
  private readonly seen = new Map<Element, boolean>(); // the text right in it
  private readonly rooms = new Map<Element, boolean>(); // whatever is in it
  private pattern: RegExp | null = null;
  private hits: Hit[] = [];

  constructor(roots: Element[], without = "") {
    const pieces: string[] = [];
    let length = 0;
    const add = (piece: string) => {
      pieces.push(piece);
      length += piece.length;
    };
    const read = (node: Node) => {
      if (node.nodeType === Node.TEXT_NODE) {
        this.nodes.push(node as Text);
        this.starts.push(length);
        add(fold(node.nodeValue!));
      } else if (node.nodeType === Node.ELEMENT_NODE) {
        const name = (node as Element).tagName;
        if (never.has(name) || (without && (node as Element).matches(without))) return;
        if (blocks.has(name)) add("\n");
        for (let child = node.firstChild; child; child = child.nextSibling) read(child);
        if (blocks.has(name)) add("\n");
      }
    };
    for (const root of roots) read(root);
    this.text = pieces.join("");
  }

  // What nobody can see is not found, unless nothing of it is in the page yet.
  find(pattern: RegExp): Hit[] {
    if (this.pattern === pattern) return this.hits;
    this.pattern = pattern;
    this.hits = [];
    pattern.lastIndex = 0;
    for (let i = 0, match; (match = pattern.exec(this.text)); ) {
      while (this.starts[i + 1] <= match.index) ++i;
      const around = this.nodes[i].parentElement!;
      if (this.isSeen(around)) this.hits.push({ text: this, start: match.index, end: pattern.lastIndex });
    }
    return this.hits;
  }

  getRange({ start, end }: Hit): Range {
    const [first, last] = [this.findNode(start), this.findNode(end - 1)].map(i => this.nodes[i]);
    const range = first.ownerDocument.createRange();
    range.setStart(first, this.findPlace(start));
    range.setEnd(last, Math.min(this.findPlace(end - 1) + 1, last.length));
    return range;
  }

  private findNode(place: number): number {
    let [low, high] = [0, this.starts.length];
    while (high - low > 1) {
      const middle = (low + high) >> 1;
      if (this.starts[middle] <= place) low = middle;
      else high = middle;
    }
    return low;
  }

  private findPlace(place: number): number {
    const i = this.findNode(place);
    const node = this.nodes[i];
    if (!this.places.has(node)) this.places.set(node, findPlaces(node.data));
    return this.places.get(node)?.[place - this.starts[i]] ?? place - this.starts[i];
  }

  private isSeen(element: Element): boolean {
    let answer = this.seen.get(element);
    if (answer === undefined) {
      const { visibility, fontSize } = getComputedStyle(element);
      answer = !element.isConnected || (visibility === "visible" && parseFloat(fontSize) > 0 && this.hasRoom(element));
      this.seen.set(element, answer);
    }
    return answer;
  }

  private hasRoom(element: Element): boolean {
    let answer = this.rooms.get(element);
    if (answer === undefined) {
      const { display, opacity, overflow } = getComputedStyle(element);
      const hasSize = ({ offsetWidth = 1, offsetHeight = 1 }: Partial<HTMLElement>) => offsetWidth > 0 && offsetHeight > 0;
      answer =
        display !== "none" &&
        opacity !== "0" &&
        (overflow === "visible" || hasSize(element as HTMLElement)) &&
        (!element.parentElement || this.hasRoom(element.parentElement));
      this.rooms.set(element, answer);
    }
    return answer;
  }
}
