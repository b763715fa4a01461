import { readSpeaker } from "../../../../../shared/reading/speaker.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { withReadableContent } from "../../../database/vault/readable-content.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";
import { findHiddenBlocks } from "../../reading-scope/visible-blocks.ts";

interface Message {
  readonly _id: number;
  /** As JSON text. */
  readonly metadata: string | null;
}

/** Stands in the metadata of all that answers something. */
const ANSWERS = /"(?:reply_to_uid|thread_originator_guid)":"/;
/** Enough to say which message it is. */
const READ_CHARACTERS = 200;

const ANSWERED = `
  SELECT answer.key AS position, block._id, substr(block.content, 1, ${READ_CHARACTERS}) AS content
  FROM json_each(?) AS answer CROSS JOIN block AS message ON message._id = answer.value ->> '$[0]'
    CROSS JOIN block INDEXED BY idx_block_datastore_source_uid
    ON block.datastore = message.datastore AND block.source_uid = answer.value ->> '$[1]'`;

/** The beginnings of the texts that messages answer, by the ids of these messages, as far as they are open to the reader. */
export function findAnswered(
  db: QueryConnection,
  messages: readonly Message[],
  reader: ReadingScope,
): ReadonlyMap<number, string> {
  const answers = messages.flatMap(({ _id, metadata }) => {
    const uid = metadata && ANSWERS.test(metadata) && readSpeaker(parseRecord(metadata))?.answers;
    return uid ? [[_id, uid] as const] : [];
  });
  if (answers.length === 0) return new Map();
  const found = db.all<{ position: number; _id: number; content: string }>(ANSWERED, JSON.stringify(answers));
  const ids = found.map(({ _id }) => _id);
  const hidden = findHiddenBlocks(db.raw, reader, ids);
  const open = found.filter(({ _id }) => !hidden.has(_id));
  const read = withReadableContent(db.raw, open, { mostCharacters: READ_CHARACTERS, isLine: true });
  return new Map(read.map(({ position, content }) => [answers[position]![0], content]));
}
