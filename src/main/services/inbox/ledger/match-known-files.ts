import { basename } from "node:path";
import type { FileIdentity } from "./candidate-ledger.ts";

/** A file as a row of the ledger tells of it. */
export interface PlacedFile extends FileIdentity {
  readonly id: number;
}

/** Some drives round times to it. A file that is written once more has not been left alone for as long. */
const TIME_STEP_MS = 2000;

/**
 * Finds the row of each of these files of a vault's own inbox, also where it tells of the vault's former place or of the
 * time before it was rounded.
 */
export function matchKnownFiles<File extends FileIdentity>(
  files: readonly File[],
  rows: readonly PlacedFile[],
): Map<File, PlacedFile> {
  const byKey = Map.groupBy(rows, ({ artifactPath, sizeBytes }) => keyOf(placeOf(artifactPath), sizeBytes));
  const known = new Map<File, PlacedFile>();
  for (const file of files) {
    const candidates = byKey.get(keyOf(`Inbox/${basename(file.artifactPath)}`, file.sizeBytes)) ?? [];
    const row = candidates.findLast(({ mtimeMs }) => Math.abs(mtimeMs - file.mtimeMs) < TIME_STEP_MS);
    if (row) known.set(file, row);
  }
  return known;
}

// A vault may have come from another system, which separates folders and writes accents in its own way.
const placeOf = (path: string): string => path.split(/[\\/]/).slice(-2).join("/");
const keyOf = (place: string, sizeBytes: number): string => `${sizeBytes} ${place.normalize()}`;
