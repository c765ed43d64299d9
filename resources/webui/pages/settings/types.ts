// What native code tells of the settings. Ids are texts.
export interface Account {
  accountId: string; // "": only the cloud account knows this address
  email: string;
  displayName?: string;
  accountType?: number;
  hasOwnRules?: boolean; // on its server: ours leave its mails alone
  cloudSenderName?: string;
  useSignature?: boolean;
  cloudSignatureInfo?: string;
  mailTemplate?: TemplateChoice;
  authentication?: boolean;
  photo?: string; // set here
}
export interface TemplateChoice {
  writeTempId: string;
  replyTempId: string;
  forwardTempId: string;
}
export interface CloudProfile {
  login: boolean;
  profile?: { avatar?: string; nickname: string; job: string; isVip: boolean; vipExpirationText?: string };
  bind?: Record<string, string>;
}
export interface Templates {
  custom: { name: string; id: string }[];
  common: { name: string; id: string }[];
}
export interface Rule {
  conditions: { type: string; condition: string; value: string }[];
  operations: { type: string; value?: string }[];
  disable: boolean;
  invalid: boolean;
}
export interface AccountCalendar {
  accountId: string;
  accountName: string;
  accountEmail: string;
  enabled: boolean;
  status: string;
}
export interface Shortcut {
  ctrl: boolean;
  shift: boolean;
  alt: boolean;
  keyCode: number; // -1 none
  state?: number; // 1 taken, 2 double
}
export interface Proxy {
  type: number;
  server: string;
  port: number;
  username: string;
  password: string;
}
export interface Settings {
  cloudProfile: CloudProfile;
  accounts: Account[];
  selectedAccountId?: string;
  unavailable?: string[]; // names of requests
  mailTemplates: Templates;
  safeLock: boolean;
  choosePrefixLan: number;
  customDpi: number;
  quitApp: boolean;
  version: string;
  copyright: string;
  classification: Record<string, Rule[]>;
  calendarSetting: Record<string, boolean | number>;
  accountCalendars: AccountCalendar[];
  shortcutSetting: Record<string, Shortcut>;
  proxySetting: { appliedProxy: number; http?: Proxy; socks4?: Proxy; socks5?: Proxy };
  relocationPath?: string;
  [flag: string]: unknown;
}
