import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import Database from "better-sqlite3";
import { onTestFinished } from "vitest";
import { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { createVaultTables } from "../../../../database/vault/schema/create-vault-schema.ts";
import { EVENT_TYPE_IDS } from "../../../../database/vault/schema/event-tables.ts";
import { addRow } from "../../../../database/vault/testing/temp-vault.ts";
import { VERIFIER_VERSION } from "../../../../features/import-v2/packages/history/verification-marker.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { hashLaterDiffs } from "../hash-later-diffs.ts";

export const SNAPSHOT = "sourceUid,content\nnote,Tea\n";
const DESCRIPTION = { datasourceName: "test", stats: { totalBlocks: 1 } };
/** Such a copy of a source tells only where it lies. */
export const ARCHIVED = JSON.stringify({
  schemaVersion: "1",
  archivedAt: "",
  importId: "",
  datasourceName: "test",
  archive: { type: "manifest", rootPath: "/notes", totalSizeBytes: 0, containsEmbeddedMedia: false },
});

/** A datastore in a folder of its own, with a vault that knows its history. */
export class PrunableDatastore {
  readonly datastoreGuid = "notes";
  readonly folder = tempFolder();
  readonly datastoreDir = join(this.folder, "datastores", "notes");
  readonly vaultDbPath = join(this.folder, "vault.db");
  readonly vaultDb: QueryConnection;

  constructor() {
    const raw = new Database(this.vaultDbPath);
    onTestFinished(() => void raw.close());
    raw.pragma("synchronous = OFF");
    this.vaultDb = new QueryConnection(raw);
    createVaultTables(this.vaultDb);
  }

  /** What a thread is told of it. */
  get task() {
    const { datastoreDir, datastoreGuid, vaultDbPath } = this;
    return { datastoreDir, datastoreGuid, vaultDbPath, datasourceName: "test", manifestOnlyOptIn: false };
  }

  addEvent(sequence: number, rewind?: { target_sequence: number; source_tip_sequence: number }): void {
    const type = rewind ? "rewind" : "update";
    const event_id = addRow(this.vaultDb, "event", { type: EVENT_TYPE_IDS[type], ctime: sequence });
    addRow(this.vaultDb, `event_${type}`, {
      event_id,
      datastore_guid: this.datastoreGuid,
      event_sequence: sequence,
      ...rewind,
    });
    this.write(sequence, "metadata.json", JSON.stringify({ ...DESCRIPTION, sequence }));
    this.write(sequence, "blocks.csv", SNAPSHOT);
    this.write(sequence, "blocks_diff.csv", `sourceUid\n${sequence}`);
    this.write(sequence, "data/source-manifest.json", ARCHIVED);
  }

  /** Notes the proof of these events, as the verification would. */
  async verify(sequences: readonly number[]): Promise<void> {
    for (const sequence of sequences) {
      this.vaultDb.run(
        `UPDATE event_update SET verdict = 'v2-invertibility', verifier_version = ?, verified_at = 1000
         WHERE event_sequence = ?`,
        VERIFIER_VERSION,
        sequence,
      );
      const verifiedDiffHashes = await hashLaterDiffs(this.datastoreDir, sequence);
      const fields = { snapshotHash: `hash-${sequence}`, verifierVersion: VERIFIER_VERSION };
      const metadata = { ...DESCRIPTION, sequence, verification: { ...fields, verifiedDiffHashes } };
      this.write(sequence, "metadata.json", JSON.stringify(metadata));
    }
  }

  write(sequence: number, name: string, content: string): void {
    const path = join(this.datastoreDir, "events", String(sequence), name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
  }
}

/** One whose events are numbered from 1, and all are verified that can be. */
export async function createVerifiedDatastore(events: number): Promise<PrunableDatastore> {
  const datastore = new PrunableDatastore();
  const sequences = Array.from({ length: events }, (_, index) => index + 1);
  for (const sequence of sequences) datastore.addEvent(sequence);
  await datastore.verify(sequences.slice(0, -1));
  return datastore;
}
