import { randomBytes } from "node:crypto";
import { rename, rm, writeFile } from "node:fs/promises";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { readEventMetadata } from "../data-archive-marker.ts";
import { eventMetadataPath } from "../event-folders.ts";
import type { VerificationMarker } from "./verification-marker.ts";

const VERIFIED_TABLES = ["event_import", "event_update", "event_reparse"] as const;

/** No event of the vault owns the verified package. */
export class VerificationMarkerError extends Error {
  override readonly name = "VerificationMarkerError";
}

/** The event's row is what counts. The package tells it too, for whoever has only the files. */
export async function writeVerificationMarker(
  vaultDb: QueryConnection,
  { datastoreGuid, datastoreDir }: { readonly datastoreGuid: string; readonly datastoreDir: string },
  sequence: number,
  marker: VerificationMarker,
): Promise<void> {
  // A package that can't take the marker must not leave the row with one.
  await readEventMetadata(datastoreDir, sequence);
  writeEventRowVerificationMarker(vaultDb, datastoreGuid, sequence, marker);
  await writeMetadataVerificationMarker(datastoreDir, sequence, marker);
}

export function writeEventRowVerificationMarker(
  vaultDb: QueryConnection,
  datastoreGuid: string,
  sequence: number,
  marker: VerificationMarker,
): void {
  const { verifiedAt, verdict, snapshotHash, blockCount, verifierVersion } = marker;
  const changes = vaultDb.transaction(() =>
    VERIFIED_TABLES.map(
      (table) =>
        vaultDb.run(
          `UPDATE ${table}
           SET verified_at = ?, verdict = ?, snapshot_hash = ?, block_count = ?, verifier_version = ?
           WHERE datastore_guid = ? AND event_sequence = ?`,
          verifiedAt,
          verdict,
          snapshotHash,
          blockCount,
          verifierVersion,
          datastoreGuid,
          sequence,
        ).changes,
    ),
  );
  if (changes.some((count) => count > 0)) return;
  throw new VerificationMarkerError(
    `Cannot write verification marker: no typed event row owns (datastore_guid='${datastoreGuid}', event_sequence=${sequence}).`,
  );
}

/** Keeps whatever else the file tells. One that can't be understood stays as it is, and the writing fails. */
export async function writeMetadataVerificationMarker(
  datastoreDir: string,
  sequence: number,
  marker: VerificationMarker,
): Promise<void> {
  const path = eventMetadataPath(datastoreDir, sequence);
  const { snapshotHash, blockCount, verifiedAt, verifierVersion, verdict, verifiedDiffHashes } = marker;
  const verification = { snapshotHash, blockCount, verifiedAt, verifierVersion, verdict, verifiedDiffHashes };
  const metadata = { ...(await readEventMetadata(datastoreDir, sequence)), verification };
  const temporary = `${path}.${process.pid}.${randomBytes(6).toString("hex")}.tmp`;
  try {
    await writeFile(temporary, JSON.stringify(metadata, null, 2));
    await rename(temporary, path);
  } finally {
    await rm(temporary, { force: true });
  }
}
