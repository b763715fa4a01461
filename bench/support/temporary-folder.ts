import { mkdtempSync, readdirSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { isStillRunning } from "../../src/main/features/import-v2/framework/is-still-running.ts";

const PREFIX = "kestrune-bench-";
const NAME = new RegExp(`^${PREFIX}(\\d+)-`);

/** For this process, which removes it in the end. What processes that were killed have left, often gigabytes, goes now. */
export function makeTemporaryFolder(): string {
  for (const name of readdirSync(tmpdir())) {
    const owner = NAME.exec(name)?.[1];
    if (owner) removeIfLeft(join(tmpdir(), name), Number(owner));
  }
  return mkdtempSync(join(tmpdir(), `${PREFIX}${process.pid}-`));
}

function removeIfLeft(folder: string, owner: number): void {
  const usedAt = statSync(folder, { throwIfNoEntry: false })?.mtimeMs;
  if (usedAt === undefined || isStillRunning(owner, usedAt)) return;
  rmSync(folder, { recursive: true, force: true });
}
