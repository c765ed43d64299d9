// Stands in for native code: records what a page asks, and answers it. Runs before the page's own scripts.
//   page("name", "/pages/x.html?…", { data: { id: value }, answers: { method: params => text } }, async () => { … })
"use strict";
const cases = [];
const asked = []; // [{ method, params }]
let answers = {};

function page(name, path, setting, run) {
  const index = cases.push({ name, path, run, ...setting }) - 1;
  if (String(index) !== number) return;
  answers = setting.answers ?? {};
  for (const [id, value] of Object.entries(setting.data ?? {})) {
    document.getElementById(id).textContent = JSON.stringify(value);
  }
  if (setting.typed) window.name = `ahead ${setting.typed}`;
}

function appHostRequest(query) {
  const { method, params } = JSON.parse(query.request);
  asked.push({ method, params });
  const known = answers[method];
  setTimeout(async () => {
    try {
      const answer = typeof known === "function" ? await known(params) : known;
      query.onSuccess(typeof answer === "string" ? answer : answer === undefined ? "" : JSON.stringify(answer));
    } catch (error) {
      query.onFailure(-1, error.message);
    }
  });
  return asked.length;
}
function appHostRequestCancel() {}

const wait = time => new Promise(resolve => setTimeout(resolve, time));
async function until(condition, what = condition.toString()) {
  for (const end = Date.now() + 10000; Date.now() < end; await wait(10)) {
    const value = await condition();
    if (value) return value;
  }
  throw new Error(`never came: ${what}`);
}
function same(got, wanted, what = "") {
  const [a, b] = [got, wanted].map(value => JSON.stringify(value));
  if (a !== b) throw new Error(`${what} is ${a}, not ${b}`);
}
function ok(value, what) {
  if (!value) throw new Error(what);
}
// All that was asked by this name, or by this action of an event.
const calls = name =>
  asked.flatMap(({ method, params }) =>
    method === name ? [params] : method.endsWith("Event") && name in params ? [params[name]] : [],
  );
const find = selector => until(() => document.querySelector(selector), selector);
// The frame of a mail once its text stands: the page has said so, and done with it what it does with each.
const ready = new WeakSet();
document.addEventListener("ready", ({ target }) => ready.add(target));
const findText = selector =>
  until(() => {
    const frame = document.querySelector(selector);
    return ready.has(frame) && frame;
  }, `the text in ${selector}`);
const click = async selector => (await find(selector)).click();
function key(target, name, more = {}) {
  return target.dispatchEvent(new KeyboardEvent("keydown", { key: name, bubbles: true, cancelable: true, ...more }));
}

let result = "";
const number = new URLSearchParams(location.search).get("case");
document.addEventListener("readystatechange", async () => {
  const one = cases[number];
  if (!one || document.readyState !== "complete") return;
  const errors = [];
  addEventListener("error", event => errors.push(event.message));
  addEventListener("unhandledrejection", event => errors.push(String(event.reason)));
  try {
    await one.run();
    result = errors.length ? errors.join("; ") : "done";
  } catch (error) {
    result = error.stack ?? String(error);
  }
});
