// npm run check -- FOLDER…: lint, types and tests of these folders only.
import { spawnSync } from "node:child_process";
import { readdirSync, statSync } from "node:fs";
import { join, normalize } from "node:path";

const folders = process.argv.slice(2).map((folder) => normalize(folder).replace(/\/$/, ""));
if (folders.length === 0) {
  console.error("Name a folder: npm run check -- src/main/core");
  process.exit(2);
}

const lint = spawnSync("biome", ["check", "--write", "--error-on-warnings", ...folders], {
  stdio: "inherit",
});

const types = spawnSync("tsc", ["--pretty", "false"], { encoding: "utf8", maxBuffer: 1 << 28 });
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

function hasTests(path) {
  if (!statSync(path).isDirectory()) return path.includes(".test.");
  return readdirSync(path).some((name) => hasTests(join(path, name)));
}
