// build.mjs FOLDER    leaves there what webui.zip holds, pages/ and common/, and NOTICES.txt
import { build } from "esbuild";
import { cp, mkdir, readFile, readdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { fileURLToPath } from "node:url";

const here = path.dirname(fileURLToPath(import.meta.url));
const out = path.resolve(process.argv[2] ?? path.join(here, "out"));
const icons = "/usr/share/bootstrap-icons/svg";
const drawings = path.join(here, "../images/drawings");
const skins = path.join(here, "../images/skins.tsv");
const engine = "chrome102";

const policy =
  "default-src 'none'; script-src 'self'; style-src 'self' 'unsafe-inline'; " +
  "img-src 'self' http: https: data:; font-src 'self' data:; connect-src 'self'; " +
  "form-action 'none'; base-uri 'none'";

// "#$accent" in a style or script becomes the colour of the default skin. The palette gets those of every skin.
const [[, ...skinNames], ...colours] = (await readFile(skins, "utf8"))
  .split("\n")
  .filter(line => line && !line.startsWith("#"))
  .map(line => line.split("\t"));
const skinStyles = skinNames.map((skin, i) => {
  const values = colours.map(([name, ...ofSkins]) => `--${name.replaceAll("_", "-")}: #${ofSkins[i]};`);
  return `${skin === "default" ? ":root" : `:root[data-skin="${skin}"]`} { ${values.join(" ")} }\n`;
});
const fillColours = {
  name: "colours",
  setup: build =>
    build.onLoad({ filter: /(common|pages)\/.*\.(css|ts)$/, namespace: "file" }, async ({ path: file }) => {
      if (file.includes("/node_modules/")) return undefined;
      let contents = await readFile(file, "utf8");
      for (const [name, value] of colours) contents = contents.replaceAll(new RegExp(`#\\$${name}\\b`, "g"), `#${value}`);
      if (file.endsWith("/palette.css")) contents += skinStyles.join("");
      return { contents, loader: path.extname(file).slice(1) };
    }),
};

async function list(folder, ending) {
  const found = [];
  for (const entry of await readdir(path.join(here, folder), { withFileTypes: true })) {
    const name = `${folder}/${entry.name}`;
    if (entry.isDirectory()) found.push(...(await list(name, ending)));
    else if (name.endsWith(ending)) found.push(name);
  }
  return found.sort();
}

async function write(name, text) {
  await mkdir(path.dirname(path.join(out, name)), { recursive: true });
  await writeFile(path.join(out, name), text);
}

// A page says <html data-page>: it gets the policy, the shared styles, and its own where it has them. Addresses are
// absolute, since native code loads some pages under the address of another.
async function finishPage(name, files) {
  let html = await readFile(path.join(here, name), "utf8");
  if (html.includes("<html data-page")) {
    const base = name.slice(0, -".html".length);
    const styles = ["common/letters.css", "common/palette.css", "common/kit.css", "common/icons.css", `${base}.css`];
    const head = [
      `<meta charset="utf-8">`,
      `<meta http-equiv="Content-Security-Policy" content="${policy}">`,
      ...styles
        .filter(file => file === "common/icons.css" || files.has(file))
        .map(file => `<link rel="stylesheet" href="/${file}">`),
    ];
    html = html.replace(/<html data-page([^>]*)>/, (_, rest) => `<html lang="zh-CN"${rest}>\n${head.join("\n")}`);
    // At the end, since the engine lets a deferred one run before the styles are there.
    if (files.has(`${base}.ts`)) html += `<script src="/${base}.js"></script>\n`;
  }
  await write(name, html);
}

// Every quoted word in the sources that is the name of an icon.
async function makeIcons(sources) {
  const known = new Map();
  for (const folder of [icons, drawings]) {
    for (const file of await readdir(folder)) {
      if (file.endsWith(".svg")) known.set(file.slice(0, -4), path.join(folder, file));
    }
  }
  const used = new Set();
  for (const file of sources) {
    const text = await readFile(path.join(here, file), "utf8");
    for (const [, name] of text.matchAll(/"([a-z0-9-]+)"/g)) if (known.has(name)) used.add(name);
  }
  const rules = await Promise.all(
    [...used].sort().map(async name => {
      const svg = await readFile(known.get(name));
      return `[data-i="${name}"]{--i:url(data:image/svg+xml;base64,${svg.toString("base64")})}`;
    }),
  );
  await write("common/icons.css", rules.join("\n") + "\n");
}

// What others wrote and the client brings along, with their terms.
async function writeNotices(inputs) {
  const texts = ["bootstrap-icons", "hunspell-en-us", "rapidjson-dev"].map(name => [name, `/usr/share/doc/${name}/copyright`]);
  const packages = inputs.map(file => /node_modules\/((@[^/]+\/)?[^/]+)/.exec(file)?.[1]);
  for (const name of new Set(packages.filter(Boolean))) {
    const folder = path.join(here, "node_modules", name);
    const terms = (await readdir(folder)).filter(file => /^(licen[cs]e|copying|notice)/i.test(file));
    if (!terms.length) throw new Error(`${name} says nothing of its licence`);
    texts.push(...terms.map(file => [name, path.join(folder, file)]));
  }
  const parts = await Promise.all(texts.map(async ([name, file]) => `==== ${name}\n\n${await readFile(file, "utf8")}`));
  await write("NOTICES.txt", parts.join("\n\n"));
}

await rm(out, { recursive: true, force: true });
const [scripts, styles, pages, shared] = [
  await list("pages", ".ts"),
  [...(await list("common", ".css")), ...(await list("pages", ".css"))],
  await list("pages", ".html"),
  await list("common", ".ts"),
];
const files = new Set([...scripts, ...styles, ...pages]);

const { metafile } = await build({
  metafile: true,
  absWorkingDir: here,
  entryPoints: scripts.filter(file => files.has(file.replace(/\.ts$/, ".html"))),
  outbase: ".",
  outdir: out,
  bundle: true,
  minify: true,
  format: "iife",
  target: engine,
  plugins: [fillColours],
  charset: "utf8",
  legalComments: "none",
  logLevel: "warning",
});
const { metafile: ofStyles } = await build({
  metafile: true,
  absWorkingDir: here,
  entryPoints: styles,
  outbase: ".",
  outdir: out,
  bundle: true,
  external: ["/common/*"],
  loader: { ".woff2": "file", ".ttf": "dataurl" }, // what stands in the style is there with the first line
  assetNames: "common/letters/[name]",
  publicPath: "/", // mails, which have styles within, have other addresses
  minify: true,
  target: engine,
  plugins: [fillColours],
  charset: "utf8",
  logLevel: "warning",
});
for (const page of pages) await finishPage(page, files);
await makeIcons([...scripts, ...pages, ...shared]);
await writeNotices(Object.keys({ ...metafile.inputs, ...ofStyles.inputs }));
for (const picture of await list("pages", ".svg")) await cp(path.join(here, picture), path.join(out, picture));
