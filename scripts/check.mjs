// npm run check -- FOLDER…: lint and tests of these folders, what nothing uses of them, and the types of everything.
import { spawnSync } from "node:child_process";
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
} from "node:fs";
import { dirname, join, posix } from "node:path";
import { createFolderFilter } from "./named-folders.mjs";
import { runTool } from "./run-tool.mjs";

const folders = process.argv.slice(2);
if (folders.length === 0) {
  console.error("Name a folder: npm run check -- src/main/core");
  process.exit(2);
}

const isHere = createFolderFilter(folders);

const lint = runTool("@biomejs/biome", ["check", "--write", "--error-on-warnings", ...folders]);

const { elsewhere, here } = sortTypeErrors(checkTypes());
print("Type errors elsewhere, which don't fail this check:", elsewhere);
print("Type errors here, or in what imports from here:", here);

const unused = spawnSync(process.execPath, ["scripts/find-unused.mjs", ...folders], { stdio: "inherit" });

const tested = folders.some(hasTests);
const tests = tested ? runTool("vitest", ["run", "--reporter=minimal", ...folders]) : { status: 0 };
if (!tested) console.log("No tests here.");

const failed = here.length > 0 || [lint, unused, tests].some(({ status }) => status !== 0);
const others = elsewhere.length > 0 ? ` Type errors elsewhere, as listed above: ${elsewhere.length}.` : "";
console.log(`Check ${failed ? "failed" : "passed"}.${others}`);
process.exit(failed ? 1 : 0);

/** Somebody else may be in the middle of a change, but whoever calls what was changed here has to be looked after. */
function sortTypeErrors({ status, stdout, stderr, error }) {
  const errors = stdout.split(/\n(?=\S)/).filter((each) => each.trim());
  if (status !== 0 && errors.length === 0) errors.push(`tsc has failed: ${error ?? stderr}`);
  const isOurs = (each) => {
    const file = /^(.+?)\(\d+,\d+\): /.exec(each)?.[1];
    return !file || isHere(file) || importsFromHere(file);
  };
  const { elsewhere = [], here = [] } = Object.groupBy(errors, (each) =>
    isOurs(each) ? "here" : "elsewhere",
  );
  return { elsewhere, here };
}

function importsFromHere(file) {
  // It may have been deleted meanwhile.
  if (!existsSync(file)) return false;
  const imports = readFileSync(file, "utf8").matchAll(/\b(?:from|import) ?\(?"(\.[^"]+)"/g);
  return Array.from(imports).some(([, path]) => isHere(posix.join(dirname(file), path)));
}

function print(title, errors) {
  if (errors.length > 0) console.error([title, ...errors, ""].join("\n"));
}

/** What has not changed since the last check isn't checked again. Several checks may run at once. */
function checkTypes() {
  const cache = "node_modules/.cache";
  const known = join(cache, "types.tsbuildinfo");
  const own = join(cache, `types-${process.pid}.tsbuildinfo`);
  mkdirSync(cache, { recursive: true });
  if (existsSync(known)) copyFileSync(known, own);
  const options = ["--pretty", "false", "--incremental", "--tsBuildInfoFile", own];
  const result = runTool("typescript", options, { encoding: "utf8", maxBuffer: 1 << 28 });
  if (existsSync(own)) renameSync(own, known);
  return result;
}

function hasTests(path) {
  if (!statSync(path).isDirectory()) return path.includes(".test.");
  return readdirSync(path).some((name) => hasTests(join(path, name)));
}
