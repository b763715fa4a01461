import { execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";

const TIME_LIMIT_MS = 30_000;
const OUTPUT_LIMIT_BYTES = 10 * 1024 * 1024;
const USER_ONLY = 0o600;

const run = promisify(execFile);

/** Where a helper program lies, and the folder in which it exchanges files with us. */
export interface HelperProgram {
  readonly path: string;
  readonly exchangeFolder: string;
}

/**
 * What a helper program makes of the items. Nothing when it fails in any way. It has begun when this returns: the caller
 * may keep this thread busy for long.
 */
export async function executeChunk<Result>(
  items: readonly object[],
  { path, exchangeFolder }: HelperProgram,
): Promise<Result[]> {
  const name = randomUUID();
  const input = join(exchangeFolder, `imessage-enrich-in-${name}.json`);
  const output = join(exchangeFolder, `imessage-enrich-out-${name}.json`);
  try {
    writeFileSync(input, JSON.stringify(items), { mode: USER_ONLY });
    await run(process.execPath, [path, "--input", input, "--output", output], {
      timeout: TIME_LIMIT_MS,
      maxBuffer: OUTPUT_LIMIT_BYTES,
      windowsHide: true,
    });
    const results: unknown = JSON.parse(readFileSync(output, "utf8"));
    return Array.isArray(results) ? results : [];
  } catch {
    return [];
  } finally {
    for (const file of [input, output]) rmSync(file, { force: true });
  }
}
