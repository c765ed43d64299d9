// The signatures to choose from.
import { expose, ready, tell } from "../../../common/bridge";
import { byId, el, icon } from "../../../common/dom";
import { foreignFrame } from "../../../common/foreign";

interface Signature {
  signatureId?: string; // none: without a signature
  content?: string;
  actions?: string[]; // "modify", "delete"
}

const page = byId("page");
let chosen = "";
const items = new Map<string, { signature: Signature; element: HTMLElement }>();

const idOf = ({ signatureId = "" }: { signatureId?: string }) => String(signatureId);
const event = (action: string, { signatureId }: Signature) => tell("ui.signatureEvent", { [action]: { signatureId } });

function make(signature: Signature): HTMLElement {
  const id = idOf(signature);
  const radio = el("input", {
    type: "radio",
    name: "signature",
    value: id,
    "aria-label": "使用这个签名",
    onchange: () => {
      select(id);
      event("selectSignature", signature);
    },
  });
  const tool = (name: string, drawing: string, text: string, action: string) =>
    signature.actions?.includes(name)
      ? el(
          "button",
          { className: "t small square", title: text, "aria-label": text, onclick: () => event(action, signature) },
          icon(drawing, "i14"),
        )
      : null;
  const element = el(
    "div",
    { className: "item" },
    el("label.c", null, radio),
    el("div.content", null, signature.content ? foreignFrame(signature.content) : el("span.hint", null, "不使用签名")),
    el(
      "div.tools",
      null,
      tool("modify", "pencil", "编辑", "modifySignature"),
      tool("delete", "trash3", "删除", "deleteSignature"),
    ),
  );
  element.onclick = click => {
    if (!(click.target as Element).closest("button, input, label")) radio.click();
  };
  // A click on the signature itself comes from its frame.
  element.querySelector("iframe")?.addEventListener("ready", ready => {
    (ready.target as HTMLIFrameElement).contentDocument?.addEventListener("click", () => radio.click());
  });
  return element;
}

function put(signature: Signature): void {
  const id = idOf(signature),
    old = items.get(id);
  const whole = { ...old?.signature, ...signature };
  const element = make(whole);
  if (old) old.element.replaceWith(element);
  else page.append(element);
  items.set(id, { signature: whole, element });
  select(chosen);
}

function select(id: string): void {
  chosen = id;
  for (const [key, { element }] of items) {
    element.classList.toggle("on", key === id);
    element.querySelector("input")!.checked = key === id;
  }
  const none = page.querySelector(".none");
  if (items.size) none?.remove();
  else if (!none) page.append(el("div.none", null, "还没有签名"));
}

expose({
  webui: {
    init: ({ selectSignatureId, signatures }: { selectSignatureId: string; signatures: Signature[] }) => {
      items.clear();
      page.replaceChildren();
      chosen = String(selectSignatureId);
      signatures.forEach(put);
      select(chosen);
    },
    addSignature: put,
    updateSignature: put,
    removeSignature: (signature: Signature) => {
      items.get(idOf(signature))?.element.remove();
      items.delete(idOf(signature));
      select(chosen);
    },
    selectSignature: (signature: Signature) => select(idOf(signature)),
  },
});
ready();
