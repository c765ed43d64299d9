import { el } from "../../common/dom";
import { chooseTemplate } from "./accounts";
import { actionRow, button, card, link, offers, request, row, toggle, send } from "./rows";
import type { Account, Rule, Settings } from "./types";

const conditions: Record<string, string> = { sender: "发件人", receiver: "收件人", subject: "主题" };
const operations: Record<string, (value: string) => string> = {
  read: () => "标为已读",
  star: () => "加星标",
  move: folder => `移动到“${folder}”`,
  forward: to => `转发给 ${to}`,
  forwardAndDelete: to => `转发给 ${to} 后删除`,
  delete: () => "删除",
};

const local = (settings: Settings) => settings.accounts.filter(account => account.accountId);

// Of several senders one is enough, unless one of them is unwanted.
function whenText({ conditions: all }: Rule): string {
  const isSender = (at: number) => all[at]?.type === "sender";
  const needsAll = all.some((one, i) => isSender(i) && one.condition === "notInclude");
  return all
    .map(({ type, condition, value }, i) => {
      if (isSender(i) && isSender(i - 1) && !needsAll) return `或“${value}”`;
      const what = `${conditions[type] ?? type}${condition === "notInclude" ? "不包含" : "包含"}“${value}”`;
      return i === 0 ? what : `，${what}`;
    })
    .join("");
}
const isUnderstood = (rule: Rule) =>
  rule.conditions.every(({ type, condition = "include" }) => type in conditions && /^(i|notI)nclude$/.test(condition)) &&
  rule.operations.every(({ type }) => type in operations);
const whyInvalid = (rule: Rule) =>
  !isUnderstood(rule)
    ? "由较新的版本建立，在这台电脑上不运行"
    : rule.operations.some(({ type, value }) => type === "move" && !value)
      ? "目标文件夹已经不在了"
      : "有些条件没能导入，请先编辑";
const thenText = (rule: Rule) =>
  rule.invalid
    ? whyInvalid(rule)
    : rule.operations.map(({ type, value = "" }) => operations[type]?.(value) ?? type).join("，");

function ruleRow(account: Account, rule: Rule, classificationId: number): HTMLElement {
  const ids = { accountId: account.accountId, classificationId };
  const line = toggle(
    `rule ${account.accountId} ${classificationId}`,
    whenText(rule),
    !rule.disable,
    on => send("enableClassification", { ...ids, Enable: on }),
    thenText(rule),
  );
  if (rule.invalid) line.querySelector("small")!.className = "bad";
  line.querySelector(".end")!.prepend(
    link("编辑", () => request("modifyClassification", ids)),
    link("删除", () => request("removeClassification", ids), "bad"),
  );
  return line;
}

export function ruleSection(settings: Settings): HTMLElement[] {
  return local(settings)
    .filter(account => !account.hasOwnRules)
    .map(account =>
      card(
        row(account.displayName || account.email, account.displayName !== account.email && account.email),
        ...(settings.classification[account.accountId] ?? []).map((rule, i) => ruleRow(account, rule, i)),
        actionRow("新建规则", "plus-lg", () => request("addClassification", { accountId: account.accountId })),
      ),
    );
}

export function templateSection(settings: Settings): HTMLElement[] {
  const parts = [
    ["writeTempId", "写信"],
    ["replyTempId", "回复"],
    ["forwardTempId", "转发"],
  ] as const;
  const { custom, common } = settings.mailTemplates;
  if (!offers("manageMailTemplates") && !custom.length && !common.length) return [];
  return [
    card(
      row(
        "邮件模板",
        "写好一次，以后直接用",
        offers("manageMailTemplates") && button("管理模板", () => request("manageMailTemplates")),
      ),
    ),
    ...local(settings).map(account =>
      card(
        row(account.displayName || account.email, null),
        el(
          "div.fields.three",
          null,
          parts.map(([part, text]) =>
            el("label", null, el("span", null, text), chooseTemplate(account, part, settings.mailTemplates)),
          ),
        ),
      ),
    ),
  ];
}
