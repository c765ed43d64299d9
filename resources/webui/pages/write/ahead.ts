// The mail that is answered may take a while to come. What is typed meanwhile stands in a field of the page that waits, and
// comes into the text when that is there.
import { tell } from "../../common/bridge";
import { byId } from "../../common/dom";

const mark = "ahead "; // in the window's name, which outlives the first page

export function keepTyped(): void {
  const field = byId("ahead") as HTMLTextAreaElement;
  field.focus();
  field.addEventListener("input", () => (window.name = mark + field.value));
  tell("onWebReady"); // until then native code keeps the keys
}

export function takeTyped(): string {
  if (!window.name.startsWith(mark)) return "";
  const typed = window.name.slice(mark.length);
  window.name = "";
  return typed;
}
