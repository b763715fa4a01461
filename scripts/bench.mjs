// npm run bench NAME: runs bench/NAME.ts, which prints a ratio against a bare baseline of the same run.
import { spawnSync } from "node:child_process";
import { existsSync, readdirSync } from "node:fs";
import buildOutdated from "./build.mjs";

const name = process.argv[2];
const file = `bench/${name}.ts`;
if (!name || !existsSync(file)) {
  const names = readdirSync("bench").flatMap((entry) => (entry.endsWith(".ts") ? [entry.slice(0, -3)] : []));
  console.error(`Name a benchmark: npm run bench NAME, one of ${names.join(", ")}`);
  process.exit(2);
}
await buildOutdated();
process.exit(spawnSync("node", [file, ...process.argv.slice(3)], { stdio: "inherit" }).status ?? 1);
