// npm run check -- FOLDER…: lint, types and tests of these folders only.
import { spawnSync } from "node:child_process";
import { copyFileSync, existsSync, mkdirSync, readdirSync, renameSync, statSync } from "node:fs";
import { join, normalize } from "node:path";

const folders = process.argv.slice(2).map((folder) => normalize(folder).replace(/\/$/, ""));
if (folders.length === 0) {
  console.error("Name a folder: npm run check -- src/main/core");
  process.exit(2);
}

const lint = spawnSync("biome", ["check", "--write", "--error-on-warnings", ...folders], {
  stdio: "inherit",
});

const types = checkTypes();
const typeErrors = types.stdout
  .split(/\n(?=\S)/)
  .filter((error) => folders.some((folder) => error.startsWith(folder)));
for (const error of typeErrors) console.error(error);

const tested = folders.some(hasTests);
const tests = tested ? spawnSync("vitest", ["run", ...folders], { stdio: "inherit" }) : { status: 0 };
if (!tested) console.log("No tests here.");

const failed = lint.status !== 0 || typeErrors.length > 0 || tests.status !== 0;
console.log(failed ? "Check failed." : "Check passed.");
process.exit(failed ? 1 : 0);

/** What has not changed since the last check isn't checked again. Several checks may run at once. */
function checkTypes() {
  const cache = "node_modules/.cache";
  const known = join(cache, "types.tsbuildinfo");
  const own = join(cache, `types-${process.pid}.tsbuildinfo`);
  mkdirSync(cache, { recursive: true });
  if (existsSync(known)) copyFileSync(known, own);
  const options = ["--pretty", "false", "--incremental", "--tsBuildInfoFile", own];
  const result = spawnSync("tsc", options, { encoding: "utf8", maxBuffer: 1 << 28 });
  if (existsSync(own)) renameSync(own, known);
  return result;
}

function hasTests(path) {
  if (!statSync(path).isDirectory()) return path.includes(".test.");
  return readdirSync(path).some((name) => hasTests(join(path, name)));
}
