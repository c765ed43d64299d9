import { el, icon, portrait } from "../../common/dom";
import { actionRow, button, card, choice, link, offers, request, row, send, words } from "./rows";
import type { Account, CloudProfile, Settings, Templates, TemplateChoice } from "./types";

const kinds = ["", "网页邮箱", "IMAP", "POP3", "Exchange"],
  imap = 2; // the others have no folders on a server
const bound: Record<string, string> = { mobile: "手机", weixin: "微信", qq: "QQ", weibo: "微博" };

export const opened = new Set<string>(); // accounts that show their settings

export function templateOptions({ custom = [], common = [] }: Templates): [string, string][] {
  return [["", "不使用模板"], ...[...custom, ...common].map(({ id, name }): [string, string] => [String(id), name])];
}

export function chooseTemplate(account: Account, part: keyof TemplateChoice, templates: Templates): HTMLSelectElement {
  const chosen = account.mailTemplate ?? { writeTempId: "", replyTempId: "", forwardTempId: "" };
  return choice(`${part} ${account.accountId}`, templateOptions(templates), chosen[part], id => {
    account.mailTemplate = { ...chosen, ...account.mailTemplate, [part]: id };
    request("selectMailTemplate", { accountId: account.accountId, [part]: id }); // what we know of the others may be old
  });
}

function signatureText(account: Account): string {
  if (!account.useSignature) return "不使用签名";
  const html = (account.cloudSignatureInfo ?? "").replace(/<(br|\/div|\/p)\b/gi, " <$1");
  return new DOMParser().parseFromString(html, "text/html").body.textContent!.trim() || "图片签名"; // loads and runs nothing
}

// What was typed and is not stored, by field. A field may be drawn anew meanwhile.
const unsaved = new Map<string, { value: string; failed: boolean }>();

function markUnsaved(field: HTMLInputElement): void {
  const failed = unsaved.get(field.name)?.failed === true;
  field.classList.toggle("wrong", failed);
  field.nextElementSibling!.textContent = failed ? "没有保存，请检查磁盘空间后按回车重试" : "";
}

function nameField(
  account: Account,
  label: string,
  member: "displayName" | "cloudSenderName",
  action: string,
  key: string,
  placeholder = "",
): HTMLElement {
  const name = `${member} ${account.accountId}`;
  const field = el("input", {
    className: "f",
    name,
    value: unsaved.get(name)?.value ?? account[member] ?? "",
    placeholder,
    maxLength: 100,
  });
  const save = async () => {
    const typed = { value: field.value.trim(), failed: false };
    unsaved.set(name, typed);
    typed.failed = await send(action, { accountId: account.accountId, [key]: typed.value }).then(
      () => false,
      () => true,
    );
    if (unsaved.get(name) !== typed) return;
    if (!typed.failed) {
      account[member] = typed.value;
      unsaved.delete(name);
    }
    const shown = document.querySelector<HTMLInputElement>(`[name="${CSS.escape(name)}"]`);
    if (shown) markUnsaved(shown);
  };
  field.onchange = () => void save();
  field.onkeydown = event => {
    if (event.key !== "Enter") return;
    if (unsaved.get(name)?.value === field.value.trim()) void save();
    field.blur();
  };
  const row = el("label", null, el("span", null, label), field, el("small", { className: "wrongtext", role: "alert" }));
  markUnsaved(field);
  return row;
}

function details(account: Account, settings: Settings): HTMLElement {
  const ids = { accountId: account.accountId };
  const templates = templateOptions(settings.mailTemplates).length > 1;
  return el(
    "div.more",
    null,
    nameField(account, "显示名称", "displayName", "modifyDisplayName", "displayName"),
    nameField(account, "发件人名称", "cloudSenderName", "modifySenderName", "senderName", account.email.split("@")[0]),
    offers("changeSignature") &&
      el(
        "label",
        null,
        el("span", null, "签名"),
        el(
          "button",
          {
            className: "f one",
            name: `signature ${account.accountId}`,
            onclick: () => request("changeSignature", ids),
          },
          signatureText(account),
        ),
      ),
    templates &&
      el("label", null, el("span", null, "写信模板"), chooseTemplate(account, "writeTempId", settings.mailTemplates)),
    el(
      "div.links",
      null,
      account.accountType === imap && link("文件夹设置", () => request("folderSetting", ids)),
      link("服务器设置", () => request("serverSetting", ids)),
      offers("modifyAccountPhoto") && link("更换头像", () => request("modifyAccountPhoto", ids)),
      account.useSignature ? link("停用签名", () => request("removeSignature", { ...ids, signatureId: 0 })) : null,
      offers("modifyCloudProfile") && settings.cloudProfile.login
        ? link("在本机停用", () => request("disableEmail", ids))
        : null,
      link("移除帐号", () => request("removeAccount", ids), "bad last"),
    ),
  );
}

function accountRow(account: Account, settings: Settings, draw: () => void): HTMLElement {
  const name = account.displayName || account.email;
  const disc = portrait(name, account.photo, 36);
  if (!account.accountId) {
    return el(
      "div.account",
      null,
      el(
        "div.row",
        null,
        disc,
        words(account.email, "云帐号里的邮箱，还没有在这台电脑上使用"),
        el(
          "span.end",
          null,
          link("移除", () => request("removeCloudAccount", { email: account.email }), "bad"),
          button("启用", () => request("enableEmail", { email: account.email })),
        ),
      ),
    );
  }
  const open = opened.has(account.accountId),
    broken = account.authentication === false;
  const head = el(
    "button",
    {
      className: "open",
      name: `open ${account.accountId}`,
      "aria-expanded": open,
      onclick: () => {
        if (!opened.delete(account.accountId)) opened.add(account.accountId);
        draw();
      },
    },
    disc,
    el(
      "span",
      { className: "grow" },
      el("b", null, name),
      el(
        "small",
        { className: broken ? "bad" : "" },
        broken
          ? "登录已失效，需要重新登录"
          : [name !== account.email && account.email, kinds[account.accountType ?? 0]].filter(Boolean).join("　"),
      ),
    ),
  );
  const again = broken
    ? button("重新登录", async event => {
        const self = event.currentTarget as HTMLButtonElement;
        self.disabled = true;
        await send("reverifyAccount", { accountId: account.accountId }).catch(() => {}); // the state comes by call
        self.disabled = false;
      })
    : null;
  return el(
    "div.account",
    null,
    el("div.row", null, head, el("span.end", null, again, icon(open ? "chevron-up" : "chevron-down", "i12"))),
    open ? details(account, settings) : null,
  );
}

function cloud({ login, profile, bind = {} }: CloudProfile): HTMLElement {
  const act = (name: string) => () => request("modifyCloudProfile", { [name]: "" });
  if (!login || !profile) {
    return card(row("云帐号", "登录后，帐号、签名和模板会在你的几台电脑上保持一致", button("登录", act("login"))));
  }
  const disc = portrait(profile.nickname, profile.avatar, 36);
  if (!profile.nickname) {
    disc.classList.add("nobody");
    disc.firstChild!.replaceWith(icon("person-fill", "i20"));
  }
  const facts = [
    profile.vipExpirationText ?? "",
    ...Object.entries(bind).map(([kind, name]) => `${bound[kind] ?? kind} ${name}`),
  ];
  return card(
    el(
      "div.row",
      null,
      el(
        "button",
        { className: "portrait", title: "更换头像", "aria-label": "更换云帐号头像", onclick: act("modifyAvatar") },
        disc,
      ),
      el(
        "div.words",
        null,
        el("b", null, profile.nickname || "云帐号"),
        el("small", { className: "job", title: profile.job }, profile.job),
        el("small", null, facts.filter(Boolean).map(fact => el("span.fact", null, fact))),
      ),
      el(
        "span.end",
        null,
        link("编辑资料", act("modifyProfile")),
        link("登录方式", act("modifyBind")),
        link("退出登录", act("logout"), "bad"),
      ),
    ),
  );
}

export function accountSection(settings: Settings, draw: () => void): HTMLElement[] {
  return [
    card(
      ...settings.accounts.map(account => accountRow(account, settings, draw)),
      actionRow("添加邮箱", "plus-lg", () => request("addAccount")),
    ),
    ...(offers("modifyCloudProfile") ? [cloud(settings.cloudProfile)] : []),
  ];
}
