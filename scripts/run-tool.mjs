import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";

/** Runs the command of a package by its script: Windows starts what npm makes of it only through a shell. */
export function runTool(packageName, args, options = { stdio: "inherit" }) {
  const folder = join("node_modules", packageName);
  const { bin } = JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
  const [script] = Object.values(bin);
  return spawnSync(process.execPath, [join(folder, script), ...args], options);
}
