// The calls about one mail, for every page that shows mails.
import { tell } from "../bridge";
import { whenOnScreen } from "../dom";
import type { MailView } from "./mail_view";
import type { Attachment, Ids, Mail } from "./types";

type Id = string | number;
type Find = (ids: { accountId: Id; mailId: Id }) => MailView | undefined;

// Native code knows which text the page is busy with, should it never end.
export function tellLayOut({ accountId, mailId }: { accountId: Id; mailId: Id }): void {
  tell("ui.readMailEvent", { layOut: { accountId, mailId } });
}

export function mailCalls(find: Find, loaded: (ids: { accountId: Id; mailId: Id }) => void = () => {}) {
  const webui = {
    tellOnScreen: ({ number }: { number: number }) =>
      whenOnScreen(() => tell("ui.readMailEvent", { onScreen: { number } })),
    notifyReadReceiptStatusChanged: (value: Ids & { status: number }) => find(value)?.setReceipt(value.status),
    startDownloadHugeAttach: (value: Ids & { attachmentId: string }) => find(value)?.startDownload(value.attachmentId),
    notifyAttachStatusChanged: (value: Ids & { statusList: { attachmentId: string; status: number }[] }) =>
      find(value)?.setAttachmentStates(value.statusList),
    updateMailRecallStatus: (value: Ids & { statusList: []; expand: boolean }) =>
      find(value)?.setRecall(value.statusList, value.expand),
    resetAvatarUrl: (list: (Ids & { url: string })[]) => {
      for (const one of list) find(one)?.setPhoto(one.url);
    },
  };
  const window = {
    updateMailStatus: (list: (Ids & Partial<Mail>)[]) => {
      for (const { accountId, mailId, ...status } of list) find({ accountId, mailId })?.setHead(status);
    },
    resetHeader: (head: Mail, accountId: Id, mailId: Id) => find({ accountId, mailId })?.setHead(head),
    resetMailInfo: ({ mailHead, attaches, ...ids }: Ids & { mailHead?: Mail; attaches?: string }) => {
      const view = find(ids);
      if (mailHead) view?.setHead(mailHead);
      if (attaches) view?.setAttachments(JSON.parse(attaches) as Attachment[]);
    },
    resetContentSrc: (url: string, accountId: Id, mailId: Id, changed = true) => {
      const view = find({ accountId, mailId });
      if (view && (changed || !view.showsContent(url))) {
        tellLayOut(view.ids);
        view.setContent(url);
      }
      loaded({ accountId, mailId });
    },
    resetCalendarSrc: (url: string, accountId: Id, mailId: Id) => void find({ accountId, mailId })?.setCalendar(url),
    resetInlineAttachment: (id: string, url: string, accountId: Id, mailId: Id) =>
      find({ accountId, mailId })?.setPicture(id, url),
    setLoadFailed: (accountId: Id, mailId: Id, reason: number) => {
      find({ accountId, mailId })?.setFailed(reason);
      loaded({ accountId, mailId });
    },
    resetExtraInfos: (value: { accountId: Id; mailId: Id; extraInfos: { closeSysFake: boolean } }) =>
      find(value)?.setFakeClosed(value.extraInfos.closeSysFake),
  };
  return { webui, window };
}
