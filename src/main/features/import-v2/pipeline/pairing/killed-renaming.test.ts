import { renameSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { addRow } from "../../../../database/vault/testing/temp-vault.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { readChanges } from "../../../../services/datastore/review/read-changes.ts";
import { readTimeline } from "../../../../services/datastore/review/read-timeline.ts";
import { locateNotes } from "../../../../services/datastore/rewind/testing/rewind-notes.ts";
import { writeFiles } from "../../framework/testing/write-files.ts";
import { reconcileDatastoreCommitJournals } from "../../packages/commit-journal-reconcile.ts";
import { FAULT_LABELS } from "../../packages/fault-labels.ts";
import { MarkdownPluginV2 } from "../../plugins/markdown/markdown-plugin-v2.ts";
import { takeCrashImages } from "../testing/crash-images.ts";
import { NotesVault } from "../testing/notes-import.ts";
import { readPackageHistory } from "../testing/package-history.ts";

/** The vault has the new names already, its packages don't know them yet. */
const RENAMED = FAULT_LABELS.LOCK_ACQUIRED;
const PACKAGED = FAULT_LABELS.PHASE_INDEX_WRITTEN_MARKER;

async function openVault(folder: string): Promise<NotesVault> {
  const vault = new NotesVault(folder, () => new MarkdownPluginV2());
  await vault.open();
  onTestFinished(() => vault.client.close());
  return vault;
}

function importNotes(vault: NotesVault, datastoreId?: string) {
  const source = { type: "directory", path: join(vault.folder, "notes") } as const;
  return vault.import({ source, ...(datastoreId && { datastoreId }) });
}

/** What the history says of the last event. */
async function readNews(vault: NotesVault, datastoreGuid: string) {
  const place = locateNotes(vault, datastoreGuid);
  const [event] = readTimeline({ ...place, limit: 1 }).events;
  const { addedBlocks, changedBlocks, deletedBlocks, sequence } = event!;
  const datastoreDir = join(vault.folder, "datastores", datastoreGuid);
  const page = await readChanges({ ...place, datastoreDir, eventSequence: sequence!, limit: 9 });
  const changes = page.found && page.changes.map(({ cursor: _, ...change }) => change);
  return { addedBlocks, changedBlocks, deletedBlocks, changes };
}

it("completes the update of a renamed folder that was killed", async () => {
  const folder = join(tempFolder(), "vault");
  const notes = join(folder, "notes");
  writeFiles(notes, { "inbox/a.md": "Dear", "inbox/b.md": "A long story. ".repeat(20), "inbox/c.md": "Yes" });
  const vault = await openVault(folder);
  const { datastoreGuid = "" } = await importNotes(vault);
  const collection_id = addRow(vault.client.db, "vault_collection", {});
  addRow(vault.client.db, "vault_collection_item", { collection_id, block_source_uid: "inbox/a.md" });
  const before = vault.contents();
  renameSync(join(notes, "inbox"), join(notes, "archive"));
  writeFiles(notes, { "archive/a.md": "Dear Ann" });
  const images = await takeCrashImages(vault, [RENAMED, PACKAGED], datastoreGuid, () =>
    importNotes(vault, datastoreGuid),
  );
  const after = vault.contents();
  expect(Object.keys(after)).toContain("archive/a.md");
  const news = await readNews(vault, datastoreGuid);

  for (const image of images.values()) {
    const killed = await openVault(image);
    const datastoreDir = join(image, "datastores", datastoreGuid);
    await reconcileDatastoreCommitJournals(datastoreDir);
    expect(killed.contents()).toEqual(after);
    await importNotes(killed, datastoreGuid);
    expect(killed.contents()).toEqual(after);
    expect(killed.client.db.all("SELECT block_source_uid AS uid FROM vault_collection_item")).toEqual([
      { uid: "archive/a.md" },
    ]);
    expect(await readNews(killed, datastoreGuid)).toEqual(news);
    const history = await readPackageHistory(datastoreDir);
    expect(history).toMatchObject([{ contents: before }, { contents: after, contentsBefore: before }]);
    expect(await importNotes(killed, datastoreGuid)).toMatchObject({ eventSequence: null });
  }
});
