import Database from "better-sqlite3";
import { isNoticeable } from "../../../features/import-v2/blocks/is-noticeable.ts";
import type { EmbeddingSource, SourceBlock } from "./embedding-source.ts";
import type { EmbeddedBlock } from "./embedding-text-context.ts";
import { BLANKS, hasText } from "./has-text.ts";

const BLOCK = `
  new.source_uid, new.content, new.annotations_text, new.metadata, new.is_boundary, new.container,
  new.structure_type`;

// Sources may repeat a block: the one that counts is in the hierarchy.
const CHANGED = `
  diff_result AS diff LEFT JOIN hierarchy ON hierarchy.source_uid = diff.source_uid
  CROSS JOIN new_state AS new ON new.id = coalesce(
    hierarchy.new_state_id, (SELECT min(id) FROM new_state WHERE source_uid = diff.source_uid))`;

// It is always the first change that tells of another name.
const PREVIOUS_UID = `
  iif(diff.changes ->> '$[0].property' = 'source_uid', diff.changes ->> '$[0].oldValue', NULL)`;

// As people wouldn't notice most changes, the vector tells the same as before. Under another name, it is that of another text.
const IS_OUTDATED = `(${PREVIOUS_UID} IS NOT NULL OR is_noticeable(diff.changes, new.is_boundary, new.is_entry))`;

const HAS_TEXT = hasText("new");
const blanks = BLANKS;

/** What an import has changed, or a datastore's way back to an earlier state. */
export class ImportSource implements EmbeddingSource {
  readonly isWhole = false;
  readonly #tempDb: Database.Database;
  readonly #findBlock: Database.Statement<[string], EmbeddedBlock>;
  readonly #findRepetition: Database.Statement<unknown[], string>;
  readonly #onlyRemovals: boolean;

  /** Where nothing is embedded, the vectors of changed blocks go too, since they tell of the old text. */
  constructor(tempDbPath: string, onlyRemovals: boolean) {
    this.#onlyRemovals = onlyRemovals;
    this.#tempDb = new Database(tempDbPath, { readonly: true, fileMustExist: true });
    this.#tempDb.function("is_noticeable", (changes, is_boundary, is_entry) =>
      Number(
        isNoticeable({
          changes: JSON.parse(String(changes)),
          is_boundary: Boolean(is_boundary),
          is_entry: Boolean(is_entry),
        }),
      ),
    );
    try {
      this.#findBlock = this.#tempDb.prepare(
        `SELECT ${BLOCK} FROM new_state AS new WHERE new.source_uid = ? LIMIT 1`,
      );
      this.#findRepetition = this.#tempDb
        .prepare<unknown[], string>(
          "SELECT source_uid FROM new_state WHERE container = @sourceUid AND trim(content, @blanks) = @text LIMIT 1",
        )
        .pluck();
    } catch (error) {
      this.#tempDb.close();
      throw error;
    }
  }

  *removedBlocks(): Iterable<string> {
    const select = (sql: string) => this.#tempDb.prepare<unknown[], string>(sql).pluck();
    yield* select("SELECT source_uid FROM diff_result WHERE diff_type = 'deleted'").iterate();
    yield* select(
      `SELECT diff.source_uid FROM ${CHANGED}
        WHERE diff.diff_type = 'modified' AND (@onlyRemovals AND ${IS_OUTDATED} OR NOT ${HAS_TEXT})`,
    ).iterate({ blanks, onlyRemovals: Number(this.#onlyRemovals) });
    if (this.#hasTable("removed_source_uids")) {
      yield* select("SELECT source_uid FROM removed_source_uids").iterate();
    }
  }

  *formerNames(): Iterable<string> {
    yield* this.#tempDb
      .prepare<[], string>(
        `SELECT name FROM (SELECT ${PREVIOUS_UID} AS name FROM diff_result AS diff WHERE diff_type = 'modified')
          WHERE name IS NOT NULL AND NOT EXISTS (SELECT 1 FROM new_state WHERE source_uid = name)`,
      )
      .pluck()
      .iterate();
  }

  /** The position is the kind of change, then the block. */
  *blocksAfter(position: string | undefined): Iterable<SourceBlock> {
    if (this.#onlyRemovals) return;
    const statement = this.#tempDb.prepare<unknown[], Omit<SourceBlock, "position">>(
      `SELECT ${BLOCK}, hierarchy.idPath AS id_path, ${PREVIOUS_UID} AS previous_uid FROM ${CHANGED}
        WHERE diff.diff_type = @type AND diff.source_uid > @after AND ${HAS_TEXT} ORDER BY diff.source_uid`,
    );
    const [lastType, lastUid = ""] = position === undefined ? [] : splitOnce(position);
    for (const type of ["added", "modified"]) {
      if (lastType === "modified" && type === "added") continue;
      const after = type === lastType ? lastUid : "";
      for (const block of statement.iterate({ blanks, type, after })) {
        yield { ...block, position: `${type}:${block.source_uid}` };
      }
    }
  }

  findBlock(sourceUid: string): EmbeddedBlock | undefined {
    return this.#findBlock.get(sourceUid);
  }

  findRepetition(sourceUid: string, text: string): string | undefined {
    return this.#findRepetition.get({ sourceUid, text, blanks });
  }

  close(): void {
    this.#tempDb.close();
  }

  #hasTable(name: string): boolean {
    return this.#tempDb.prepare("SELECT 1 FROM sqlite_master WHERE name = ?").get(name) !== undefined;
  }
}

function splitOnce(position: string): [string, string] {
  const colon = position.indexOf(":");
  return [position.slice(0, colon), position.slice(colon + 1)];
}
