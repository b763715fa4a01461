import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect } from "vitest";
import { runResourceInvariants } from "../../packages/resource-invariants.ts";
import { hashNameOf } from "../../packages/testing/datastore-folder.ts";
import type { Contents, NotesVault } from "./notes-import.ts";
import { readPackageHistory } from "./package-history.ts";

const SELECT_PACKAGED_EVENTS = `
  SELECT event_id, event_sequence AS sequence FROM event_import WHERE no_package = 0
  UNION ALL SELECT event_id, event_sequence FROM event_update WHERE no_package = 0 ORDER BY event_id`;

/**
 * Checks that the datastore has gone through these states, that each can be reached from the next, and that nothing is
 * left half done or lost.
 */
export async function expectSoundHistory(
  vault: NotesVault,
  datastoreGuid: string,
  states: readonly Contents[],
  attachments: readonly string[],
): Promise<void> {
  expect(vault.contents()).toEqual(states.at(-1));
  const datastoreDir = join(vault.folder, "datastores", datastoreGuid);
  const history = await readPackageHistory(datastoreDir);
  expect(history.map(({ contents }) => contents)).toEqual(states);
  expect(history.map(({ contentsBefore }) => contentsBefore)).toEqual([{}, ...states.slice(0, -1)]);
  const events = vault.client.db.all(SELECT_PACKAGED_EVENTS);
  expect(events.map(({ sequence }) => sequence)).toEqual(history.map(({ sequence }) => sequence));
  expect(vault.client.db.get("SELECT status FROM datastore")).toEqual({ status: "active" });

  const { violations } = await runResourceInvariants(datastoreDir, { level: "deep" });
  // The next who writes takes the lock of a dead process over.
  expect(violations.filter(({ code }) => code !== "stale-writer-lock")).toEqual([]);
  const files = readdirSync(datastoreDir, { recursive: true, encoding: "utf8" });
  const names = files.map((path) => path.split("/").at(-1));
  expect(names).toEqual(expect.arrayContaining(attachments.map((text) => hashNameOf(text, ".png"))));
  expect(files.filter((path) => /merge-tmp|\.import-commit|\.compaction-pending/.test(path))).toEqual([]);
  expect(readdirSync(join(vault.folder, ".import-staging"))).toEqual([]);
}
