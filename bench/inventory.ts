// An inventory of 200,000 files and folders in this thread, and bare looks at the same entries by node:fs. Also tells for
// how long the thread could do nothing else.
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { mapConcurrently } from "../src/main/libs/map-concurrently.ts";
import { getFolderInventory } from "../src/main/window/inventory/get-folder-inventory.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

const FOLDERS = 1000;
const FILES_PER_FOLDER = 199;
const ROUNDS = 3;
const LOOKS_AT_ONCE = 32;

const folder = makeTemporaryFolder();
process.env.TEST_HARNESS = "true";
process.env.TEST_DATA_PATH = join(folder, "data");
// The inventory tells its progress.
const print = console.log;
console.log = () => {};

try {
  const tree = join(folder, "tree");
  for (let index = 0; index < FOLDERS; index += 1) {
    const path = join(tree, String(index));
    mkdirSync(path, { recursive: true });
    for (let file = 0; file < FILES_PER_FOLDER; file += 1) writeFileSync(join(path, `${file}.txt`), "");
  }
  let longestPauseNs = 0;
  const inventoryMs = [] as number[];
  const bareMs = [] as number[];
  for (let round = 0; round < ROUNDS; round += 1) {
    const pauses = monitorEventLoopDelay({ resolution: 1 });
    pauses.enable();
    inventoryMs.push(await measure(() => takeInventory(tree)));
    pauses.disable();
    longestPauseNs = Math.max(longestPauseNs, pauses.max);
    bareMs.push(await measure(() => look(tree)));
  }
  const inventory = Math.min(...inventoryMs);
  const bare = Math.min(...bareMs);
  print(
    `${FOLDERS * (FILES_PER_FOLDER + 1)} entries: ${Math.round(inventory)} ms, bare ${Math.round(bare)} ms`,
  );
  print(
    `Ratio ${(inventory / bare).toFixed(2)}; the longest pause took ${Math.round(longestPauseNs / 1e6)} ms`,
  );
} finally {
  rmSync(folder, { recursive: true, force: true });
}

async function takeInventory(tree: string): Promise<void> {
  const reader = await getFolderInventory(tree, "utf-8", false, true);
  await reader.tempDbWriter.dbFileDelete();
}

async function look(path: string): Promise<void> {
  const names = await readdir(path);
  const entries = await mapConcurrently(names, LOOKS_AT_ONCE, async (name) => {
    return { name, status: await lstat(join(path, name)) };
  });
  for (const { name, status } of entries) if (status.isDirectory()) await look(join(path, name));
}

async function measure(work: () => Promise<void>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}
