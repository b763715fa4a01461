import type Database from "better-sqlite3";
import { readText } from "../../../../shared/reading/read-text.ts";
import { nameSentFiles } from "../../../../shared/reading/text/name-sent-files.ts";
import { parseRecord } from "../../../../shared/values.ts";

interface MessageAbove {
  readonly _id: number;
  readonly metadata: string | null;
  readonly annotations_blocks: string;
  readonly firstId: number;
}

const ABOVE = `
  WITH message AS MATERIALIZED (
    SELECT DISTINCT block.container AS _id
    FROM json_each(:ids) AS wanted CROSS JOIN block ON block._id = wanted.value WHERE block.container IS NOT NULL)
  SELECT whole._id, metadata, annotations_blocks,
    (SELECT part._id FROM block AS part WHERE part.container = whole._id ORDER BY sequence, part._id LIMIT 1) AS firstId
  FROM message CROSS JOIN block AS whole ON whole._id = message._id
  WHERE whole._id NOT IN (SELECT value FROM json_each(:ids))
    AND instr(annotations_blocks, '"source":"metadata"')`;

/**
 * Of a message that begins with a long paragraph, the texts in it are read, and not its own block, which alone knows what
 * was sent with it. Names these files by the first of the texts.
 */
export function findFilesOfMessages(
  vault: Database.Database,
  blockIds: readonly number[],
  isOpen: (messageId: number) => boolean,
): ReadonlyMap<number, readonly string[]> {
  const above = vault.prepare<unknown[], MessageAbove>(ABOVE).all({ ids: JSON.stringify(blockIds) });
  const messages = above.filter(({ _id }) => isOpen(_id));
  return new Map(
    messages.map(({ metadata, annotations_blocks, firstId }) => [
      firstId,
      nameSentFiles(readText({ content: "", annotations_blocks }), parseRecord(metadata) ?? {}),
    ]),
  );
}
