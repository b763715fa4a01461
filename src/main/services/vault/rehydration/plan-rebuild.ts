import { existsSync, statSync } from "node:fs";
import type { RecordCount } from "../../../../../shared/vaults/written-records.ts";
import { DATASOURCE_ALIASES } from "../../../features/import-v2/shared/datasource-aliases.ts";
import { readSourceNotes, type SourceNote } from "../manifest/source-notes.ts";
import { findRehydratableDatastores, type RehydratableDatastore } from "./find-rehydratable-datastores.ts";
import { findWrittenRecords } from "./find-written-records.ts";
import {
  type Deletion,
  type OldNumbers,
  readOldSources,
  toDeletion,
  type UnpackagedSource,
} from "./read-old-sources.ts";

/** What a vault's folder and its old database tell of its sources. */
export interface RebuildPlan {
  readonly datastores: readonly RehydratableDatastore[];
  /** These come back from the old database. */
  readonly unpackaged: readonly UnpackagedSource[];
  /** By GUID. */
  readonly notes: ReadonlyMap<string, SourceNote>;
  /** The names of the datasources that are closed to the AI. */
  readonly closedDatasources: ReadonlySet<string>;
  readonly deletions: readonly Deletion[];
  readonly numbers: OldNumbers;
  /** What there is beside the sources. Null where nothing of it can be read. */
  readonly records: readonly RecordCount[] | null;
  /** When the copy of the database was made that tells them, if the database itself can't. */
  readonly copyTime?: number;
  /**
   * The GUIDs of the datastores that were never deleted, of which the newest package has something and the database nothing.
   * Nobody else decides what is missing in a vault.
   */
  readonly missing: readonly string[];
  /** Whether the database is gone, or another one was begun where it was missing. A copy that was put back is none such. */
  readonly isDatabaseLost: boolean;
}

export interface VaultPlaces {
  readonly dataFolder: string;
  readonly databasePath: string;
}

/**
 * The old database knows better than the notes beside the packages, but what either calls closed to the AI stays so. With a
 * large database, the answer can take seconds: not for the main thread.
 */
export async function planRebuild({ dataFolder, databasePath }: VaultPlaces): Promise<RebuildPlan> {
  const noted = await readSourceNotes(dataFolder);
  const found = await findRehydratableDatastores(dataFolder);
  const packaged = new Set(found.map(({ guid }) => guid));
  const old = readOldSources(databasePath, packaged);
  const written = findWrittenRecords(databasePath);
  const hasCopyOnly = written !== undefined && written.databasePath !== databasePath;
  // Sources may have been deleted since the copy was made. What people wrote names them by its numbers.
  const { numbers, ofProjects } = hasCopyOnly ? readOldSources(written.databasePath, packaged) : old;
  const live = new Set(old.notes.datastores.map(({ guid }) => guid));
  const known = new Set(old.deletions.map(({ guid }) => guid));
  const deletions = [
    ...old.deletions,
    ...noted.deletedDatastores
      .filter((guid) => !live.has(guid) && !known.has(guid))
      .map((guid) => {
        const datastoreName = noted.datastores.find((note) => note.guid === guid)?.name;
        return toDeletion(guid, { metadata: JSON.stringify({ datastoreName }) });
      }),
  ];
  const deleted = new Set(deletions.map(({ guid }) => guid));
  // Of a project, packages hold no more than its agent's files.
  const datastores = found.filter(({ guid }) => !deleted.has(guid) && !ofProjects.has(guid));
  const missing = datastores
    .filter(({ guid, metadata }) => metadata.stats?.totalBlocks !== 0 && !old.filled.has(guid))
    .map(({ guid }) => guid);
  return {
    datastores,
    unpackaged: old.unpackaged,
    notes: joinNotes(noted.datastores, old.notes.datastores),
    closedDatasources: new Set(
      [noted, old.notes].flatMap(({ datasourceAiAccess }) =>
        Object.entries(datasourceAiAccess).flatMap(([name, access]) =>
          access === "denied" ? (DATASOURCE_ALIASES.get(name) ?? name) : [],
        ),
      ),
    ),
    deletions,
    // Since the copy, blocks had numbers that it doesn't know.
    numbers: hasCopyOnly ? { ...numbers, lastBlock: undefined } : numbers,
    records: written?.counts ?? null,
    ...(hasCopyOnly && { copyTime: statSync(written.databasePath).mtimeMs }),
    missing,
    isDatabaseLost: written
      ? !hasCopyOnly && missing.some((guid) => !live.has(guid) && old.older.has(guid))
      : !existsSync(databasePath),
  };
}

function joinNotes(
  noted: readonly SourceNote[],
  known: readonly SourceNote[],
): ReadonlyMap<string, SourceNote> {
  const notes = new Map(noted.map((note) => [note.guid, note]));
  for (const note of known) {
    const older = notes.get(note.guid);
    notes.set(note.guid, {
      ...note,
      sourceDomain: note.sourceDomain ?? older?.sourceDomain ?? null,
      sourceUri: note.sourceUri ?? older?.sourceUri ?? null,
      aiAccess: older?.aiAccess === "denied" ? "denied" : note.aiAccess,
      settings: { ...older?.settings, ...note.settings },
    });
  }
  // Where a project is lost, what is left of its files is a source like any other.
  for (const [guid, note] of notes) {
    if (note.sourceDomain === "project") notes.set(guid, { ...note, sourceDomain: null, sourceUri: null });
  }
  return notes;
}
