import { renameSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { addRow } from "../../../../database/vault/testing/temp-vault.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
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

it("completes the update of a renamed folder that was killed", async () => {
  const folder = join(tempFolder(), "vault");
  const notes = join(folder, "notes");
  writeFiles(notes, { "inbox/a.md": "Dear", "inbox/b.md": "A long story. ".repeat(20) });
  const vault = await openVault(folder);
  const { datastoreGuid = "" } = await importNotes(vault);
  const collection_id = addRow(vault.client.db, "vault_collection", {});
  addRow(vault.client.db, "vault_collection_item", { collection_id, block_source_uid: "inbox/a.md" });
  const before = vault.contents();
  renameSync(join(notes, "inbox"), join(notes, "archive"));
  const images = await takeCrashImages(vault, [RENAMED, PACKAGED], datastoreGuid, () =>
    importNotes(vault, datastoreGuid),
  );
  const after = vault.contents();
  expect(Object.keys(after)).toContain("archive/a.md");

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
    const history = await readPackageHistory(datastoreDir);
    expect(history).toMatchObject([{ contents: before }, { contents: after, contentsBefore: before }]);
    expect(await importNotes(killed, datastoreGuid)).toMatchObject({ eventSequence: null });
  }
});
