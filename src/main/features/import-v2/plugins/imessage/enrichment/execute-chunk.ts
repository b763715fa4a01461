import { execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import { readFile, rm, writeFile } from "node:fs/promises";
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

/** What a helper program makes of the items. Nothing when it fails in any way. */
export async function executeChunk<Result>(
  items: readonly object[],
  { path, exchangeFolder }: HelperProgram,
): Promise<Result[]> {
  const name = randomUUID();
  const input = join(exchangeFolder, `imessage-enrich-in-${name}.json`);
  const output = join(exchangeFolder, `imessage-enrich-out-${name}.json`);
  try {
    await writeFile(input, JSON.stringify(items), { mode: USER_ONLY });
    await run(process.execPath, [path, "--input", input, "--output", output], {
      ...{ timeout: TIME_LIMIT_MS, maxBuffer: OUTPUT_LIMIT_BYTES, windowsHide: true },
    });
    const results: unknown = JSON.parse(await readFile(output, "utf8"));
    return Array.isArray(results) ? results : [];
  } catch {
    return [];
  } finally {
    await Promise.all([input, output].map((file) => rm(file, { force: true }).catch(() => undefined)));
  }
}
