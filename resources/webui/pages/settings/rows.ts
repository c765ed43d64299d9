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

// Draws anew without taking the caret from a field that is being filled.
export function redraw(section: HTMLElement, content: HTMLElement[]): void {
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
