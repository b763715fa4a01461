/*
 * Builds one container block for each folder row that is shown, with its name, dates and place in
 * the tree. Both the nesting and the dates rest on one walk up the parent links, which ends at a
 * missing parent or at a folder it has already met. Rows are first indexed by Z_PK, then the dates
 * of notes are gathered for each folder above them, and only then are the visible folders mapped
 * to blocks. Hidden folders get no block, yet the walk still passes through them, so what lies
 * below is attached to the next shown folder.
 */
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { sourceTimeOrEpoch } from "../../../framework/source-time-or-epoch.ts";
import { DatasourceSubtypes } from "../../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { StructuralShapes } from "../../../shared/vocabulary/shapes.ts";
import { convertAppleTimestamp } from "../entities/note-entities.ts";
import type { FolderRow, NoteRow } from "../source/notes-rows.ts";

/** When the first and the last of these notes was written, as the database counts time. */
export type NoteDates = Pick<NoteRow, "ZFOLDER" | "ZCREATIONDATE3" | "ZMODIFICATIONDATE1">;

/**
 * Both numbers count as the database does. While no note has brought a creation date, created is
 * infinity, so test it before use.
 */
export interface FolderDateSummary {
  created: number;
  modified: number;
}

const SMART_FOLDER = 2;

/**
 * Also names the container of child blocks, so a change here alters both ends of the link
 * together. A row with Z_PK 5 and a null ZIDENTIFIER gives folder-5.
 */
export const folderUidOf = ({ ZIDENTIFIER, Z_PK }: FolderRow): string => `folder-${ZIDENTIFIER ?? Z_PK}`;

export const buildFolderName = ({ ZTITLE2, ZNAME }: FolderRow): string =>
  ZTITLE2 || ZNAME || "Untitled Folder";

/** What Notes shows in its own list, too. */
export const isVisibleFolder = ({ ZISHIDDENNOTECONTAINER, ZMARKEDFORDELETION }: FolderRow): boolean =>
  !ZISHIDDENNOTECONTAINER && !ZMARKEDFORDELETION;

/** A folder with all around it, from the inside out. Links that lead back to where they began end there. */
export function foldersAround(
  folder: number | null,
  folders: ReadonlyMap<number, FolderRow>,
): readonly FolderRow[] {
  // A set keeps the order of insertion, which gives the order from the inside out. It compares row
  // objects, not keys, so callers have to look up the very rows they compare with.
  const found = new Set<FolderRow>();
  // Null is looked up as -1. With no row under that key the walk ends at once and the result is
  // empty.
  let next = folders.get(folder ?? -1);
  while (next && !found.has(next)) {
    found.add(next);
    next = folders.get(next.ZPARENT ?? -1);
  }
  return [...found];
}

/** The block that holds what lies in a folder: the nearest around it that is shown. */
export function parentSourceUid(
  folder: number | null,
  folders: ReadonlyMap<number, FolderRow>,
): string | null {
  // With C in hidden B in shown A, the parent of C is B, the walk gives B and A, and A is chosen.
  const shown = foldersAround(folder, folders).find(isVisibleFolder);
  return shown ? folderUidOf(shown) : null;
}

/** By folder, with the notes of all folders in it. */
export function deriveFolderDateSummaries(
  folders: readonly FolderRow[],
  notes: readonly NoteDates[],
): Map<number, FolderDateSummary> {
  const byKey = new Map(folders.map((folder) => [folder.Z_PK, folder]));
  const summaries = new Map<number, FolderDateSummary>();
  for (const note of notes) {
    for (const { Z_PK } of foldersAround(note.ZFOLDER, byKey)) {
      // Infinity and 0 give way to the first real date in the minimum and maximum. The summary is
      // put in the map first and then changed in place.
      const summary = summaries.get(Z_PK) ?? { created: Number.POSITIVE_INFINITY, modified: 0 };
      summaries.set(Z_PK, summary);
      addNoteDatesToFolderSummary(summary, note);
    }
  }
  return summaries;
}

function addNoteDatesToFolderSummary(summary: FolderDateSummary, note: NoteDates): void {
  // A date of 0 counts as missing here, just as null does; otherwise it would win every minimum.
  summary.created = Math.min(summary.created, note.ZCREATIONDATE3 || Number.POSITIVE_INFINITY);
  summary.modified = Math.max(summary.modified, note.ZMODIFICATIONDATE1 ?? 0);
}

export function buildFolderBlocks(
  folders: readonly FolderRow[],
  accountNames: ReadonlyMap<number, string>,
  notes: readonly NoteDates[],
): PluginBlockOutput[] {
  const byKey = new Map(folders.map((folder) => [folder.Z_PK, folder]));
  const summaries = deriveFolderDateSummaries(folders, notes);
  return folders.filter(isVisibleFolder).map((folder) => {
    // In a loop, no folder lies above the others.
    const isInLoop = foldersAround(folder.ZPARENT, byKey).includes(folder);
    // If A lies in B and B in A, the walk from A's parent gives B and A, so A is in a loop and
    // goes to the top level. A folder that merely hangs below the loop doesn't meet itself and
    // keeps its container.
    const container = isInLoop ? null : parentSourceUid(folder.ZPARENT, byKey);
    const isSmartFolder = folder.ZFOLDERTYPE === SMART_FOLDER;
    return {
      source_uid: folderUidOf(folder),
      content: buildFolderName(folder),
      ...resolveFolderDates(folder, summaries.get(folder.Z_PK)),
      structure_type: "sequence",
      is_boundary: true,
      is_entry: false,
      container,
      sequence: folder.ZSORTORDER ?? 0,
      metadata: {
        shape: StructuralShapes.container.folder(),
        entity: {
          type: EntityType.Note,
          subtype: DatasourceSubtypes.AppleNotes.folder,
          properties: {
            title: buildFolderName(folder),
            folder_type: folder.ZFOLDERTYPE ?? 0,
            is_smart_folder: isSmartFolder,
            smart_folder_query: folder.ZSMARTFOLDERQUERYJSON,
            account_name: accountNames.get(folder.ZACCOUNT ?? -1) ?? null,
          },
        },
        original: { folder },
        processed_data: { blockType: "folder", is_smart_folder: isSmartFolder },
        display_metadata: { should_display: true, block_type: "folder" },
      },
    };
  });
}

function resolveFolderDates(
  { ZFOLDERMODIFICATIONDATE: changed }: FolderRow,
  summary: FolderDateSummary | undefined,
): Pick<PluginBlockOutput, "ctime" | "mtime"> {
  // Not finite means no notes, or none with a creation date. The folder's own change date stands
  // in then, and 0 if that is null.
  const created = Number.isFinite(summary?.created) ? summary!.created : (changed ?? 0);
  // Taking created into the maximum keeps the change from lying before the creation: with created
  // 100, modified 0 and no change date, the result is 100.
  const modified = Math.max(created, summary?.modified ?? 0, changed ?? 0);
  return {
    ctime: sourceTimeOrEpoch(convertAppleTimestamp(created)),
    mtime: sourceTimeOrEpoch(convertAppleTimestamp(modified)),
  };
}
