/*
 * Finds for up to 200 entries the first text that says more than the title. A depth-first walk
 * reads the parts of a block in order, passes over nested entries, system messages and front
 * matter, and goes down where a part is empty or repeats the title. Entries that don't exist or
 * yield nothing leave no gap, so the result can't be matched to the ids by position.
 */
import { repeatsTitle } from "../../../../../shared/reading/repeats-title.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { searchedText } from "../../../database/vault/schema/searched-text.ts";

const MOST_ENTRIES = 200;
/** What comes later is no beginning. */
const LOOKED_THROUGH = 12;
const DEEPEST = 3;
const COMPARED_CHARACTERS = 400;
/**
 * The end of the text also closes it, as the cut at `COMPARED_CHARACTERS` may have taken the
 * closing line.
 */
const FRONT_MATTER = /^---\n[\s\S]*?(?:\n---\s*$|$)/;

interface Part {
  readonly _id: number;
  readonly text: string;
  readonly role: unknown;
  readonly type: unknown;
  readonly isEntry: number;
}

const SELECT_PARTS = `
  SELECT _id, substr(${searchedText("block")}, 1, ${COMPARED_CHARACTERS}) AS text, is_entry AS isEntry,
    CASE WHEN json_valid(metadata) THEN json_extract(metadata, '$.shape[3]') END AS role,
    CASE WHEN json_valid(metadata) THEN json_extract(metadata, '$.blockType') END AS type
  FROM block WHERE container = ? ORDER BY sequence, _id LIMIT ${LOOKED_THROUGH}`;

/** The ids of the texts with which these entries begin. What only repeats an entry's title isn't its beginning. */
export function listBeginnings(db: QueryConnection, entryIds: unknown): readonly number[] {
  const ids = (Array.isArray(entryIds) ? entryIds : [entryIds]).slice(0, MOST_ENTRIES);
  return ids.flatMap((id) => {
    const entry = db.get<{ title: string }>(
      `SELECT substr(${searchedText("block")}, 1, ${COMPARED_CHARACTERS}) AS title FROM block WHERE _id = ?`,
      Number(id),
    );
    return entry ? (findBeginning(db, Number(id), entry.title, 1) ?? []) : [];
  });
}

/**
 * The title stays that of the entry at each depth. In "Ferries" > "Ferries" > "When do we leave?"
 * the part at depth 1 repeats it, so the one at depth 2 is the beginning.
 */
function findBeginning(db: QueryConnection, id: number, title: string, depth: number): number | undefined {
  for (const part of db.all<Part>(SELECT_PARTS, id)) {
    // Skipped parts still count towards the twelve that the query reads.
    if (part.isEntry || part.role === "system" || part.type === "frontmatter") continue;
    const text = part.text.replace(FRONT_MATTER, "").trim();
    if (text !== "" && !repeatsTitle(text, title)) return part._id;
    const below = depth < DEEPEST ? findBeginning(db, part._id, title, depth + 1) : undefined;
    if (below !== undefined) return below;
  }
  return undefined;
}
