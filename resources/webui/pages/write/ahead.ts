// The answer to a long mail takes a while to open, first in the page that waits, then in its own. What is typed meanwhile
// goes into a field that both have, and comes into the text when that is there.
import { byId } from "../../common/dom";

declare global {
  interface Window {
    firstKeys: string; // of first_keys.js
  }
}

const mark = "ahead "; // in the window's name, which outlives the first page
const earlier = () => (window.name.startsWith(mark) ? window.name.slice(mark.length) : "");

export function keepTyped(): void {
  const field = byId("ahead") as HTMLTextAreaElement;
  const keep = () => (window.name = mark + field.value);
  field.focus();
  field.value = window.firstKeys + field.value;
  if (field.value) keep();
  field.addEventListener("input", keep);
}

export function takeTyped(): string {
  const field = byId("ahead") as HTMLTextAreaElement;
  const typed = earlier() + window.firstKeys + field.value;
  if (earlier()) window.name = "";
  field.remove();
  return typed;
}
