// The parts that the sections are made of.
import { ask } from "../../common/bridge";
import { el, icon } from "../../common/dom";

export const send = (name: string, value: unknown = {}) => ask("ui.settingEvent", { [name]: value });
export const request = (name: string, value: unknown = {}) =>
  void send(name, value).catch(error => console.warn(`${name}: ${error.message}`));

// What native code cannot do yet is not offered.
let unavailable = new Set<string>();
export const setUnavailable = (names: string[] = []) => void (unavailable = new Set(names));
export const offers = (name: string) => !unavailable.has(name);

type Content = HTMLElement | string | null | undefined | false;

export const card = (...rows: Content[]) => el("div.card", null, rows);
export const words = (text: string, note?: Content) =>
  el("div.words", null, text, note ? el("small", null, note) : null);
export const row = (text: string, note: Content, ...end: Content[]) =>
  el("div.row", null, words(text, note), el("span.end", null, end));

// A switch that goes back when native code refuses.
export function toggle(
  name: string,
  text: string,
  on: boolean,
  change: (on: boolean) => Promise<unknown>,
  note?: string,
): HTMLElement {
  const input = el("input", { type: "checkbox", className: "s", name, checked: on });
  input.setAttribute("role", "switch");
  input.onchange = () => {
    const wanted = input.checked;
    change(wanted).catch(() => {
      input.checked = !wanted;
    });
  };
  return el("label.row", null, words(text, note), el("span.end", null, input));
}

export function choice<T extends string | number>(
  name: string,
  options: [T, string][],
  value: T,
  change: (value: T) => void,
): HTMLSelectElement {
  const select = el(
    "select",
    { className: "f", name },
    options.map(([key, text]) => el("option", { value: String(key) }, text)),
  );
  select.value = String(value);
  if (select.selectedIndex < 0) select.selectedIndex = 0;
  select.onchange = () => change(options[select.selectedIndex][0]);
  return select;
}

export const button = (text: string, run: (event: MouseEvent) => void, more: object = {}) =>
  el("button", { className: "b small", onclick: run, ...more }, text);
export const link = (text: string, run: () => void, kind = "") =>
  el("button", { className: `link ${kind}`.trim(), onclick: run }, text);

export const actionRow = (text: string, drawing: string, run: () => void) =>
  el("div.row", null, el("button", { className: "link open", onclick: run }, icon(drawing, "i14"), text));

// A button that is replaced between press and release gets no click, so what comes meanwhile is drawn after it.
const waiting = new Map<HTMLElement, HTMLElement[]>();
let pressed = 0; // a timer: some releases are never told

function release(): void {
  clearTimeout(pressed);
  pressed = 0;
  const drawn = [...waiting];
  waiting.clear();
  for (const [section, content] of drawn) redraw(section, content);
}

function releaseAfter(ms: number): void {
  clearTimeout(pressed);
  pressed = window.setTimeout(release, ms);
}

addEventListener("pointerdown", event => (event.target as Element).closest("button") && releaseAfter(1000), true);
for (const end of ["pointerup", "pointercancel"]) addEventListener(end, () => pressed && releaseAfter(0), true);

// Draws anew without taking the caret from a field that is being filled.
export function redraw(section: HTMLElement, content: HTMLElement[]): void {
  if (pressed) return void waiting.set(section, content);
  const focused = section.contains(document.activeElement) ? (document.activeElement as HTMLInputElement) : null;
  const { name = "", value = "" } = focused ?? {};
  const typed = focused?.tagName === "INPUT" && focused.type !== "checkbox" && focused.type !== "radio";
  const [start, end] = typed ? [focused.selectionStart, focused.selectionEnd] : [0, 0];
  section.replaceChildren(...content);
  const same = `[name="${CSS.escape(name)}"]`;
  const again = section.querySelector<HTMLInputElement>(`${same}:checked`) ?? section.querySelector<HTMLInputElement>(same);
  if (!name || !again) return;
  if (typed) again.value = value;
  again.focus({ preventScroll: true });
  if (typed) again.setSelectionRange(start, end);
}
