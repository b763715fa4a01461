/*
 * Checks the change from one file to the next on real files, with limits small enough to trace by
 * hand: records of one byte, four bytes to a file and three files at most.
 */
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { SizeLimitedFile } from "./size-limited-file.ts";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "size-limited-"));
});
afterEach(() => rm(folder, { recursive: true }));

async function contents(): Promise<Record<string, string>> {
  const names = (await readdir(folder)).sort();
  return Object.fromEntries(
    await Promise.all(names.map(async (name) => [name, await readFile(join(folder, name), "utf8")])),
  );
}

// Each row gives the files after the first eleven records, and then some of those after the
// restart. Tailable files keep the newest records in log.txt; the others count upwards.
it.each([
  [
    true,
    { "log.txt": "89A", "log1.txt": "4567", "log2.txt": "0123" },
    { "log.txt": "BC", "log1.txt": "89A+" },
  ],
  [
    false,
    { "log.txt": "0123", "log1.txt": "4567", "log2.txt": "89A" },
    { "log2.txt": "89A+", "log3.txt": "BC" },
  ],
])(
  "continues a full file in the next, also after a restart (tailable: %s)",
  async (isTailable, first, then) => {
    const options = { maxBytes: 4, maxFiles: 3, isTailable, onError: vi.fn() };
    const path = join(folder, "log.txt");
    const file = new SizeLimitedFile(path, options);
    for (const record of "0123456789A") file.write(record);
    await file.flush();
    expect(await contents()).toEqual(first);

    const reopened = new SizeLimitedFile(path, options);
    // The reopened file already holds "89A", so "+" fills it to four bytes and "B" starts the next
    // one. That makes a fourth file, and the oldest, "0123", has to go.
    for (const record of "+BC") reopened.write(record);
    await reopened.flush();
    const kept = await contents();
    expect(kept).toMatchObject(then);
    expect(Object.values(kept)).toHaveLength(3);
    expect(Object.values(kept)).not.toContain("0123");
    expect(options.onError).not.toHaveBeenCalled();
  },
);

it("reports a file that can't be written, and goes on", async () => {
  const onError = vi.fn();
  // The path is that of an existing folder, so both opening and appending fail, yet flush still
  // resolves.
  const file = new SizeLimitedFile(folder, { maxBytes: 4, maxFiles: 3, isTailable: true, onError });
  file.write("a");
  await file.flush();
  expect(onError).toHaveBeenCalled();
});
