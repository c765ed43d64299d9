// Names and addresses of a mail's head.
import { tell } from "../bridge";
import { el } from "../dom";
import { nameOf, type Address, type Mail } from "./types";

const same = (a = "", b = "") => a.toLowerCase() === b.toLowerCase();

export function shownName(address: Address | undefined, mail: Mail): string {
  return address && same(address.mail, mail.accountEmail) ? "我" : nameOf(address);
}

export function viewContact(mail: Mail, address: Address, doubleClick: boolean): void {
  tell("ui.viewContact", { accountId: mail.accountId, email: address.mail, name: address.name ?? "", doubleClick });
}

function person(address: Address, mail: Mail, full: boolean): HTMLElement {
  const name = el(
    "button",
    {
      className: "person",
      title: address.mail,
      onclick: () => viewContact(mail, address, false),
      ondblclick: () => viewContact(mail, address, true),
    },
    shownName(address, mail),
  );
  return full && address.mail !== nameOf(address)
    ? el("span", null, name, el("span.address", null, ` <${address.mail}>`))
    : name;
}

const kinds: [keyof Mail, string][] = [
  ["to", "收件人"],
  ["cc", "抄送"],
  ["bcc", "密送"],
];
const few = 6;

// Those that stand there at first.
export function recipientNames(mail: Mail): string[] {
  return kinds.flatMap(([key]) => ((mail[key] ?? []) as Address[]).slice(0, few).map(one => shownName(one, mail)));
}

// 收件人：我　抄送：许南乔、陈予安 … and all of them, with their addresses, once opened.
export function recipients(mail: Mail): HTMLElement {
  const groups = kinds
    .map(([key, label]) => ({ label, list: (mail[key] ?? []) as Address[] }))
    .filter(group => group.list.length);
  const element = el("div", { className: "to" });
  const draw = (all: boolean) => {
    element.classList.toggle("all", all);
    element.replaceChildren(
      ...groups.map(({ label, list }) => {
        const shown = all ? list : list.slice(0, few);
        return el(
          "span.group",
          null,
          el("span.label", null, `${label}：`),
          shown.map((address, i) =>
            el("span", null, person(address, mail, all), all || i === shown.length - 1 ? "" : "、"),
          ),
          shown.length < list.length ? ` 等${list.length}人` : "",
        );
      }),
    );
    if (groups.length) {
      element.append(
        el(
          "button",
          {
            className: "link more",
            "aria-expanded": all,
            onclick: () => {
              draw(!all);
              element.querySelector<HTMLElement>(".more")!.focus({ preventScroll: true });
            },
          },
          all ? "收起" : "详情",
        ),
      );
    }
  };
  draw(false);
  return element;
}
