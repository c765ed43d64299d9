// The way between a page and native code. window.appHostRequest is there before any script of the page.

interface Query {
  request: string;
  onSuccess?(text: string): void;
  onFailure?(code: number, text: string): void;
}
declare global {
  interface Window {
    appHostRequest(query: Query): number;
    appHostRequestCancel(id: number): void;
  }
}

export class HostError extends Error {
  constructor(
    readonly code: number,
    text: string,
  ) {
    super(text);
  }
}

// "" when native code gives no answer: never wait for one to go on.
export function ask(method: string, params: object = {}): Promise<string> {
  return new Promise((resolve, reject) => {
    window.appHostRequest({
      request: JSON.stringify({ method, params }),
      onSuccess: text => resolve(text),
      onFailure: (code, text) => reject(new HostError(code, text)),
    });
  });
}

// An object without members when native code gives no answer.
export async function askJson<T>(method: string, params?: object): Promise<Partial<T>> {
  const text = await ask(method, params);
  return text ? JSON.parse(text) : {};
}

// For requests whose answer changes nothing here.
export function tell(method: string, params?: object): void {
  ask(method, params).catch(error => console.warn(`${method}: ${error.message}`));
}

type Calls = Record<string, (...values: any[]) => unknown>;
interface Exposed {
  webui?: Record<string, (value: any) => void>; // webui(name, value)
  window?: Calls; // window.name(…)
  groups?: Record<string, Calls>; // window.group.name(…)
  webApp?: Record<string, (param: any) => unknown>; // the reverse call; answers at once
}

// What native code calls. Expose everything, then report ready.
export function expose({ webui = {}, window: calls = {}, groups = {}, webApp = {} }: Exposed): void {
  if (isLeftOver) return;
  const target = window as unknown as Record<string, unknown>;
  const known = new Map(Object.entries(webui));
  const dispatch = (name: string, value?: unknown) => {
    const call = known.get(name);
    if (call) call(value ?? {});
    else console.warn(`This page has no "${name}"`);
  };
  target.webui = dispatch;
  for (const [group, members] of Object.entries(groups)) target[group] = { ...members };
  target.mailtemplate = { ...(target.mailtemplate as object), webui: dispatch };
  Object.assign(target, calls);
  const answers = new Map(Object.entries(webApp));
  target.webApp = ({ method, param }: { method: string; param: unknown }) => {
    const answer = answers.get(method);
    if (!answer) throw new Error(`This page has no "${method}"`);
    return JSON.stringify(answer(param));
  };
}

// The name of a window outlives its documents. Each page that native code loads has a number of its own, so this one has
// taken the place of one that was filled already, if somebody has loaded that again. Native code brings another when it
// hears of it; until then nothing here may be taken for what the user has written.
const number = new URLSearchParams(location.search).get("view");
const isLeftOver = number !== null && window.name === number;
if (isLeftOver || !window.appHostRequest) document.documentElement.inert = true;

export function ready(report: object = {}): void {
  ask("onWebReady", report).then(
    () => {
      if (number !== null) window.name = number;
    },
    error => console.warn(error.message),
  );
}

// For a page in which somebody writes: hands over what it holds when somebody loads it again.
export function onLeave(handOver: () => void): void {
  if (!isLeftOver) addEventListener("pagehide", handOver);
}

// A <script type="application/json">.
export function data<T>(id: string): T {
  return JSON.parse(document.getElementById(id)!.textContent!);
}

const skin = new URLSearchParams(location.search).get("skin");
if (skin) document.documentElement.dataset.skin = skin;
