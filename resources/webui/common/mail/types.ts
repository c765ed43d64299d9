// What native code tells of mails. Ids are texts: as numbers they would lose digits.
export interface Address {
  mail: string;
  name?: string;
}
export interface Ids {
  accountId: string;
  mailId: string;
}
export interface Mail extends Ids {
  order?: string | number;
  date: string;
  now?: string; // what the clock shows
  subject: string;
  starred?: boolean;
  unread?: boolean;
  atMe?: boolean;
  hasAttachment?: boolean;
  requestReadReceipt?: boolean;
  readReceiptStatus?: number;
  summary?: string;
  from?: Address;
  sender?: Address;
  to?: Address[];
  cc?: Address[];
  bcc?: Address[];
  viduduzeTag?: string[];
  closeSysFake?: boolean;
  content?: string;
  accountEmail?: string;
  force_show_expired_time?: boolean;
  removeWebmailADs?: boolean;
  timedMail?: boolean;
  mailboxType?: string;
  forceHideMenu?: boolean;
  isFile?: boolean; // opened by the user, and gone with its window
  contentReady?: boolean;
  showReplyAll?: boolean;
  replied?: boolean;
  forwarded?: boolean;
  asText?: boolean; // its own layout has stopped the page before
  files?: string[]; // names, for paper
}
export interface MailSet {
  sessionType: number; // 1 conversation, 2 promotions, 3 of a rule
  title: string;
  user: string;
  mails: Mail[];
  total?: number; // with those that come later
}
export enum FileKind {
  kInText = 1,
  kListed = 2,
  kHuge = 3, // a link to a file on a server
}
export interface Attachment {
  id: string;
  name: string;
  size: number | string;
  contentType?: string;
  url?: string;
  type: FileKind;
  cid?: string;
  transferred?: boolean;
  transferredSize?: number;
  hugeExpiredDate?: number | string;
  hugeExpiredClock?: string; // what the clock shows then
  hugeLink?: string;
}

export const keyOf = (ids: { accountId: string | number; mailId: string | number }) => `${ids.accountId}+${ids.mailId}`;
export const nameOf = (address?: Address) => address?.name?.trim() || address?.mail.split("@")[0] || "（无发件人）";
export const isFake = (mail: Mail) =>
  !mail.closeSysFake && (mail.viduduzeTag ?? []).some(tag => tag.includes("%st_sys_fake%"));
