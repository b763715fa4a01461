import { hash } from "node:crypto";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import type { TempDatabase } from "../../framework/temp-database.ts";
import { keepUnrecognisedBlocks } from "../gate/keep-unrecognised-blocks.ts";
import { findRewrittenEntries } from "./find-rewritten-entries.ts";
import { findUnmatchedBlocks } from "./find-unmatched-blocks.ts";
import { giveNewNames } from "./give-new-names.ts";
import { fileNameIn, folderIn, idInName, nameWithinEntry, respell } from "./names.ts";
import { noteMovedEntries } from "./note-moved-entries.ts";
import { pairEditedFiles } from "./pair-edited-files.ts";
import { pairEditedNotes } from "./pair-edited-notes.ts";
import { describeUnmatchedEntries, pairEntries, pairRedatedBookmarks } from "./pair-entries.ts";
import { pairFolders } from "./pair-folders.ts";
import { pairNamesakes } from "./pair-namesakes.ts";
import { pairRenamedRecordings } from "./pair-renamed-recordings.ts";
import { pairMovedShortTexts } from "./pair-short-texts.ts";
import { pairTexts } from "./pair-texts.ts";
import { selectPairs } from "./sides.ts";

const TABLES = [
  "gone_block",
  "new_block",
  "pair",
  "gone_entry",
  "new_entry",
  "folder_pair",
  "folder_member",
  "likely_pair",
  "rewritten_entry",
  "namesake",
  "changed_document",
  "entry_pair",
  "renamed",
];

const CREATE_PAIRS = "CREATE TEMP TABLE pair (old_id INTEGER PRIMARY KEY, new_id INTEGER NOT NULL UNIQUE)";

// For whoever compares the states of entries.
const NOTE_CHANGED = `
  INSERT INTO changed_entry
  SELECT entry FROM rewritten_entry UNION SELECT entry FROM new_block WHERE entry IS NOT NULL
  UNION SELECT entry FROM gone_block WHERE entry IS NOT NULL`;

const PAIR_RESPELLED = `INSERT INTO pair ${selectPairs(
  ({ blocks, unmatched }) => `
    SELECT id, respell(source_uid) AS name, place, source_uid AS uid FROM ${unmatched} CROSS JOIN ${blocks} USING (id)
    WHERE source_uid GLOB '*[^ -$&-~]*'`,
  ["name"],
)}`;

/**
 * Finds blocks of the vault again that have another name in their source now, since they were moved or renamed there, or
 * stand elsewhere in their text. From here on they are called by the new name, so that they count as the same.
 */
export function pairRenamedBlocks(context: PipelineContext, options?: PairingOptions): void {
  if (adoptNewNames(context, options)) keepUnrecognisedBlocks(context);
}

export interface PairingOptions {
  /**
   * Whether an entry that is gone from its place must be elsewhere, or deleted. Otherwise it may just not be in this export, and
   * only what has the same id or says the same is the same.
   */
  readonly isWhole?: boolean;
  /** By which entries tell the files that were read. */
  readonly readFiles?: readonly string[];
}

/** The same where it is settled already what stays. Answers whether any block had to be found again. */
export function adoptNewNames(
  context: PipelineContext,
  { isWhole = true, readFiles = [] }: PairingOptions = {},
): boolean {
  const { tempDb } = context;
  tempDb.run("DROP TABLE IF EXISTS temp.changed_entry");
  tempDb.run("CREATE TEMP TABLE changed_entry (entry TEXT)");
  try {
    const isAnyUnmatched = findUnmatchedBlocks(tempDb);
    if (!findRewrittenEntries(tempDb) && !isAnyUnmatched) return false;
    defineFunctions(tempDb);
    tempDb.run(CREATE_PAIRS);
    tempDb.run("CREATE INDEX IF NOT EXISTS idx_prev_state_container ON previous_state (container)");
    tempDb.run(PAIR_RESPELLED);
    describeUnmatchedEntries(tempDb);
    pairEntries(tempDb);
    if (isWhole) pairRedatedBookmarks(tempDb);
    pairEditedNotes(tempDb, isWhole ? undefined : readFiles);
    pairFolders(tempDb, isWhole);
    pairMovedShortTexts(tempDb);
    pairRenamedRecordings(tempDb);
    if (isWhole) pairEditedFiles(tempDb);
    pairNamesakes(tempDb, isWhole);
    pairTexts(tempDb);
    tempDb.run(NOTE_CHANGED);
    if (tempDb.get("SELECT 1 FROM pair LIMIT 1")) {
      giveNewNames(tempDb);
      // What was read elsewhere may still lie where it was.
      if (isWhole) noteMovedEntries(tempDb);
    }
    return true;
  } finally {
    for (const table of TABLES) tempDb.run(`DROP TABLE IF EXISTS temp.${table}`);
  }
}

function defineFunctions(tempDb: TempDatabase): void {
  tempDb.defineFunction("folder_in", folderIn);
  tempDb.defineFunction("file_name_in", fileNameIn);
  tempDb.defineFunction("id_in_name", idInName);
  tempDb.defineFunction("name_within_entry", nameWithinEntry);
  tempDb.defineFunction("respell", respell);
  tempDb.defineFunction("digest", (text: string) => hash("sha256", text, "base64url"));
}
