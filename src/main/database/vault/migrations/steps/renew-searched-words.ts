import type { QueryConnection } from "../../../connection/query-connection.ts";
import { REBUILD_BLOCK_FULL_TEXT } from "../../schema/block-full-text.ts";
import { createBlockFts } from "../../schema/create-vault-schema.ts";
import { type StoredWords, searchedWordsOf } from "../../searched-words-of.ts";

/** Of texts that are long, or of many that are short. */
const CHARACTERS_STORED_AT_ONCE = 4_000_000;
const TEXTS_STORED_AT_ONCE = 1000;
/**
 * Documents of projects keep their Markdown as the text of their properties, and texts made from others have none. The
 * files of a project's assistant are imported like any others.
 */
const OF_IMPORTS = `(source_uid GLOB 'agent-workspace:*' OR datastore NOT IN (
  SELECT _id FROM datastore WHERE source_domain = 'project'
    OR _id IN (SELECT datastore_id FROM project)
    OR datasource IN (SELECT _id FROM datasource WHERE name = 'Kestrune')))`;

interface StoredBlock extends StoredWords {
  readonly _id: number;
  readonly property_text: string;
  readonly searched_text: string | null;
}

interface RenewedWords {
  readonly id: number;
  readonly propertyText: string;
  readonly searchedText: string | null;
}

/** Gives imported blocks the texts that an import would store by now. The text index has to be built after it. */
export function renewSearchedWords(connection: QueryConnection): void {
  console.info("[VaultMigration] Collecting the words by which blocks are found");
  const store = connection.raw.prepare(
    "UPDATE block SET property_text = @propertyText, searched_text = @searchedText WHERE _id = @id",
  );
  for (const blocks of findOutdatedWords(connection)) for (const words of blocks) store.run(words);
}

export function renewTextIndex(connection: QueryConnection): void {
  console.info("[VaultMigration] Rebuilding the full-text index; large vaults take some minutes");
  createBlockFts(connection);
  connection.run(REBUILD_BLOCK_FULL_TEXT);
}

/** Some at a time: nothing can be stored while blocks are being read, and a vault has millions of them. */
function* findOutdatedWords(connection: QueryConnection): Generator<RenewedWords[]> {
  const blocksAfter = connection.raw.prepare<[number], StoredBlock>(
    `SELECT _id, content, annotations_text, metadata, property_text, searched_text FROM block
     WHERE _id > ? AND ${OF_IMPORTS} ORDER BY _id`,
  );
  let last = Number.MIN_SAFE_INTEGER;
  let isAtEnd = false;
  while (!isAtEnd) {
    const outdated: RenewedWords[] = [];
    let characters = 0;
    isAtEnd = true;
    for (const block of blocksAfter.iterate(last)) {
      last = block._id;
      const { propertyText, searchedText } = searchedWordsOf(block);
      if (propertyText === block.property_text && searchedText === block.searched_text) continue;
      outdated.push({ id: block._id, propertyText, searchedText });
      characters += propertyText.length + (searchedText?.length ?? 0);
      isAtEnd = outdated.length < TEXTS_STORED_AT_ONCE && characters < CHARACTERS_STORED_AT_ONCE;
      if (!isAtEnd) break;
    }
    yield outdated;
  }
}
