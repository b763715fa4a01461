// Builds what `npm start` runs, the main part and the window, as far as it is out of date.
// It runs on any Node from 18 on.
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { dirname, join, relative } from "node:path";
import { fileURLToPath } from "node:url";

export const root = dirname(dirname(fileURLToPath(import.meta.url)));

const PARTS = [
  {
    name: "main",
    title: "main part",
    config: "vite.main.config.ts",
    sources: ["src/main", "src/shell", "src/workers", "shared", "package.json"],
  },
  {
    name: "workers",
    title: "worker scripts",
    config: "vite.main.config.ts",
    mode: "workers",
    sources: ["src/main", "src/workers", "shared", "package.json"],
  },
  {
    name: "mcp-bridge",
    title: "bridge to AI programs",
    config: "src/mcp-bridge/vite.config.ts",
    sources: ["src/mcp-bridge", "shared/mcp-bridge", "shared/logging"],
  },
  { name: "renderer", title: "window", config: "vite.config.ts", sources: ["src/renderer", "shared"] },
];
const DIST = join(root, "dist");
const TEST = /\.test\.tsx?$/;
/** An application that runs on still loads files of the build that it was started from. */
const KEPT_AFTER_REPLACEMENT_MS = 3 * 24 * 60 * 60 * 1000;

export default async function buildOutdated() {
  await Promise.all(PARTS.map(buildIfOutdated));
}

async function buildIfOutdated(part) {
  const stamp = join(DIST, `.built-${part.name}`);
  const target = join(DIST, part.name);
  const sources = fingerprintSources(part);
  const [built, ...files] = readIfThere(stamp)?.split("\n") ?? [];
  if (built === sources + fingerprintEntries(target)) return;
  const now = new Date();
  for (const file of files.map((name) => join(target, name)).filter((each) => existsSync(each))) {
    utimesSync(file, now, now);
  }
  try {
    await build(part, sources, target, stamp);
    removeForgotten(target);
  } catch (error) {
    if (fingerprintSources(part) === sources) throw error;
    // Somebody was about to save several files.
    await buildIfOutdated(part);
  }
}

// Several may build at once, and each may be killed at any moment.
async function build({ title, config, mode = "production" }, sources, target, stamp) {
  console.log(`Building the ${title}…`);
  mkdirSync(DIST, { recursive: true });
  const folder = mkdtempSync(join(DIST, "building-"));
  try {
    const vite = join(root, "node_modules/vite/bin/vite.js");
    // Vite refuses to build twice at once, for which there is no reason: each build has its own folder.
    const options = [
      "--mode",
      mode,
      "--outDir",
      folder,
      "--emptyOutDir",
      "--bypass-lock",
      "--logLevel",
      "warn",
    ];
    const node = join(root, "node_modules/node/bin/node");
    // Whatever mode the caller runs in, such as a test's: all share what is built.
    const env = { ...process.env, NODE_ENV: "production" };
    const [status] = await once(
      spawn(node, [vite, "build", "--config", config, ...options], { cwd: root, stdio: "inherit", env }),
      "close",
    );
    if (status !== 0) throw new Error(`The ${title} could not be built; see above.`);
    // Another build may replace the entries before the stamp is written, which then fits them no more.
    const built = [
      sources + fingerprintEntries(folder),
      ...filesBelow(folder).map((file) => relative(folder, file)),
    ];
    publish(folder, target);
    writeFileSync(stamp, built.join("\n"));
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Whoever reads an entry at any time finds the files that it names. */
function publish(folder, target) {
  const files = filesBelow(folder).sort((a, b) => Number(isEntry(a)) - Number(isEntry(b)));
  for (const file of files) {
    const place = join(target, relative(folder, file));
    mkdirSync(dirname(place), { recursive: true });
    renameSync(file, place);
  }
  const places = new Set(files.map((file) => join(target, relative(folder, file))));
  const isGone = (file) => isEntry(file) && !places.has(file);
  for (const file of filesBelow(target).filter(isGone)) rmSync(file, { force: true });
}

/** Under a name of its own that others know, such as a page. The rest is named by its content. */
function isEntry(file) {
  return !/[\\/]assets[\\/]|\.[\w-]{8}\.js(?:\.map)?$/.test(file);
}

function removeForgotten(target) {
  const isOld = (path) =>
    Date.now() - (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0) > KEPT_AFTER_REPLACEMENT_MS;
  const cutOff = readdirSync(DIST).filter((name) => name.startsWith("building-"));
  for (const path of [...filesBelow(target), ...cutOff.map((name) => join(DIST, name))]) {
    if (isOld(path)) rmSync(path, { recursive: true, force: true });
  }
}

function fingerprintSources({ config, sources }) {
  const files = sources.flatMap((source) => filesBelow(join(root, source)));
  return fingerprint(root, [
    ...files.filter((file) => !TEST.test(file)),
    ...[config, "package-lock.json", "scripts/build.mjs"].map((name) => join(root, name)),
  ]);
}

function fingerprintEntries(folder) {
  return fingerprint(folder, filesBelow(folder).filter(isEntry));
}

export function fingerprint(folder, files) {
  const hash = createHash("sha256");
  // Editors make files that are gone a moment later.
  for (const file of files.filter((each) => existsSync(each)).sort()) {
    hash.update(file.slice(folder.length)).update("\0").update(readFileSync(file));
  }
  return hash.digest("hex");
}

function filesBelow(path) {
  const found = statSync(path, { throwIfNoEntry: false });
  if (!found?.isDirectory()) return found ? [path] : [];
  return readdirSync(path).flatMap((name) => filesBelow(join(path, name)));
}

export function readIfThere(path) {
  return existsSync(path) ? readFileSync(path, "utf8") : undefined;
}
