import { hash } from "node:crypto";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import type { TempDatabase } from "../../framework/temp-database.ts";
import { keepUnrecognisedBlocks } from "../gate/keep-unrecognised-blocks.ts";
import { leaveOtherFiles } from "../gate/leave-other-files.ts";
import { findRewrittenEntries } from "./find-rewritten-entries.ts";
import { findUnmatchedBlocks } from "./find-unmatched-blocks.ts";
import { giveNewNames } from "./give-new-names.ts";
import { fileNameIn, folderIn, nameWithinEntry, respell } from "./names.ts";
import { noteMovedEntries } from "./note-moved-entries.ts";
import { pairEditedNotes } from "./pair-edited-notes.ts";
import { describeUnmatchedEntries, pairEntries } from "./pair-entries.ts";
import { pairFolders } from "./pair-folders.ts";
import { pairNamesakes } from "./pair-namesakes.ts";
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
export function pairRenamedBlocks(context: PipelineContext): void {
  if (adoptNewNames(context)) keepUnrecognisedBlocks(context);
}

/** The same where it is settled already what stays. Answers whether any block had to be found again. */
export function adoptNewNames(context: PipelineContext): boolean {
  const { tempDb } = context;
  try {
    const isAnyUnmatched = findUnmatchedBlocks(tempDb);
    if (!findRewrittenEntries(tempDb) && !isAnyUnmatched) return false;
    defineFunctions(tempDb);
    tempDb.run(CREATE_PAIRS);
    tempDb.run("CREATE INDEX IF NOT EXISTS idx_prev_state_container ON previous_state (container)");
    tempDb.run(PAIR_RESPELLED);
    describeUnmatchedEntries(tempDb);
    pairEntries(tempDb);
    // Some may have had several counterparts until now.
    if (leaveOtherFiles(context)) pairEntries(tempDb);
    pairEditedNotes(tempDb);
    pairFolders(tempDb);
    pairMovedShortTexts(tempDb);
    pairNamesakes(tempDb);
    pairTexts(tempDb);
    if (tempDb.get("SELECT 1 FROM pair LIMIT 1")) {
      giveNewNames(tempDb);
      noteMovedEntries(tempDb);
    }
    return true;
  } finally {
    for (const table of TABLES) tempDb.run(`DROP TABLE IF EXISTS temp.${table}`);
  }
}

function defineFunctions(tempDb: TempDatabase): void {
  tempDb.defineFunction("folder_in", folderIn);
  tempDb.defineFunction("file_name_in", fileNameIn);
  tempDb.defineFunction("name_within_entry", nameWithinEntry);
  tempDb.defineFunction("respell", respell);
  tempDb.defineFunction("digest", (text: string) => hash("sha256", text, "base64url"));
}
