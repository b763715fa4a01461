/*
 * Checks which path `datastore.source_uri` holds after a source was moved, copied or read in part.
 * Each test imports once to create a datastore, then moves or copies the files and updates that
 * same datastore, reading the path back with `placeOf`. The steps build on each other, so an
 * expected path often comes from an earlier update.
 */
import { cpSync, mkdirSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { writeFiles } from "../framework/testing/write-files.ts";
import { writeMessages } from "../plugins/imessage/testing/write-messages.ts";
import { paragraph, writeDocx } from "../plugins/word/testing/write-docx.ts";
import { createTestVault, importInThread, runInThread, type TestVault } from "./testing/import-worker-run.ts";

let vault: TestVault;
beforeEach(async () => {
  vault = await createTestVault();
});

const placeOf = (guid: string | undefined) =>
  vault.client.db.get<{ source_uri: string }>("SELECT source_uri FROM datastore WHERE guid = ?", guid)
    ?.source_uri;

/** As it is asked for without a file, be it by hand or by a schedule. */
async function run(input: Partial<ImportInput>): Promise<string | undefined> {
  // The gate's request is answered at once with consent, so that a run isn't held up waiting for
  // somebody to confirm it.
  const { result } = await runInThread(vault, input, ({ type }, port) => {
    if (type === "commit-gate-request") port.postMessage({ type: "commit-gate-proceed" });
  });
  // A failed import throws here, or the test would go on to compare a path that the run never had
  // a chance to change.
  if (!result.data.success) throw new Error(result.data.error.message);
  return result.data.datastoreGuid;
}

it("follows a folder that was moved, though nothing else has changed, and no part of it", async () => {
  const [old, moved, copy, letter] = ["old", "moved", "copy", "letter.md"].map((name) =>
    join(vault.folder, name),
  );
  writeFiles(vault.folder, { "old/Rye.md": "Rye", "old/Oats.md": "Oats", "old/trips/Plan.md": "Plan" });
  writeFiles(vault.folder, { "copy/trips/Plan.md": "Plan", "letter.md": "Dear" });
  const { datastoreGuid } = await importInThread(vault, "markdown", old!);
  renameSync(old!, moved!);
  // The count of modified blocks comes along to show that the path is updated even when it is 0.
  const update = async (path: string) => {
    const { statistics } = await importInThread(vault, "markdown", path, datastoreGuid);
    return [placeOf(datastoreGuid), statistics.activity.blocksModified];
  };
  expect(await update(moved!)).toEqual([moved, 0]);
  // `trips` and `copy` hold just one of the three notes and `letter.md` none of them, so the path
  // must stay at the folder that the update before has set.
  expect(await update(join(moved!, "trips"))).toEqual([moved, 0]);
  expect(await update(copy!)).toEqual([moved, 0]);
  expect(await update(letter!)).toEqual([moved, 0]);
});

it("follows a folder of documents, by which it is known when most of them have changed", async () => {
  const [old, moved] = ["old", "moved"].map((name) => join(vault.folder, name));
  mkdirSync(old!);
  await writeDocx(join(old!, "Offer.docx"), paragraph("Rye"));
  const { datastoreGuid } = await importInThread(vault, "word", old!);
  // A rename rather than a copy: by the time of the update, nothing lies at the old path any more.
  renameSync(old!, moved!);
  await importInThread(vault, "word", moved!, datastoreGuid);
  expect(placeOf(datastoreGuid)).toBe(moved);
});

it("stays where it is when somebody has messages read from another Mac, unless the old ones are gone", async () => {
  const [old, copy] = ["old", "new"].map((name) => join(vault.folder, name));
  const chats = [{ ROWID: 1, guid: "ann", style: 45 }];
  const messages = [{ ROWID: 1, chat: 1, guid: "hi", text: "Hi", date: 1 }];
  // Closed before the folder is copied, so that the copy gets all that was written to the
  // database.
  writeMessages(join(old!, "chat.db"), { chats, messages }).close();
  cpSync(old!, copy!, { recursive: true });
  // The folder is handed over, not the `chat.db` in it, and it is also what `placeOf` is compared
  // with.
  const read = (iMessageDbPath: string, others: Partial<ImportInput> = {}) =>
    run({
      datasourceName: "imessage",
      source: { type: "data", data: {} },
      pluginConfig: { iMessageDbPath },
      ...others,
    });
  const datastoreId = (await read(old!, { importType: "auto" }))!;
  expect(placeOf(datastoreId)).toBe(old);
  await read(copy!, { datastoreId });
  expect(placeOf(datastoreId)).toBe(old);
  rmSync(old!, { recursive: true });
  // With the old folder gone, an automatic run still leaves the path alone, and only the run after
  // it, without `importType`, moves it. In the reverse order the automatic run would prove
  // nothing, as the path would already be that of the copy.
  await read(copy!, { datastoreId, importType: "auto" });
  expect(placeOf(datastoreId)).toBe(old);
  await read(copy!, { datastoreId });
  expect(placeOf(datastoreId)).toBe(copy);
});
