import { X_TWITTER } from "../../../../../../shared/datasources/sources/x-twitter.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";

/** As SQL: whether a text is a message of a chat or a post. Other texts are parts of a whole. */
export const isMessage = (block: string): string => `(NOT ${block}.is_entry AND ${block}.container IN (
  SELECT source_uid FROM previous_state
  WHERE is_entry AND json_valid(metadata) AND metadata ->> '$.entity.type' IN ('Conversation', 'Feed')))`;

const FIND_CHATS = `
  SELECT DISTINCT old.container AS uid FROM kept_block CROSS JOIN previous_state AS old USING (source_uid)
  WHERE ${isMessage("old")}`;

const FIND_MESSAGES = `
  SELECT new.id, new.sequence, new.ctime AS time, old.sequence AS known
  FROM new_state AS new LEFT JOIN previous_state AS old ON old.source_uid = new.source_uid AND old.container = new.container
  WHERE new.container = ? AND NOT new.is_entry ORDER BY new.sequence, old.id IS NULL, new.id`;

// Their ids tell which of one second is the later.
const NUMBER_BY_TIME = `
  UPDATE new_state SET sequence = place
  FROM (
    SELECT id AS message, row_number() OVER (ORDER BY ctime, length(source_uid), source_uid) AS place
    FROM new_state WHERE container = ? AND NOT is_entry
  )
  WHERE id = message AND sequence <> place`;

interface Message {
  readonly id: number;
  readonly sequence: number;
  readonly time: number;
  /** Where it stands in the vault. */
  readonly known: number | null;
}

/**
 * Exports number the messages that they have. Beside those that stay, each keeps the place that it had in its chat, and new
 * ones are told their place by their time. To be called while `kept_block` lists what stays.
 */
export function placeMessages({ tempDb, refs }: PipelineContext): void {
  for (const { uid } of tempDb.all<{ uid: string }>(FIND_CHATS)) {
    if (refs.datasourceName === X_TWITTER.id) {
      tempDb.run(NUMBER_BY_TIME, uid);
      continue;
    }
    const messages = tempDb.all<Message>(FIND_MESSAGES, uid);
    if (isInOrder(messages)) continue;
    tempDb.transactionSync(() => {
      for (const [id, sequence] of findPlaces(messages)) {
        tempDb.run("UPDATE new_state SET sequence = ? WHERE id = ?", sequence, id);
      }
    });
  }
}

/** Some sources number them by their time. */
function isInOrder(messages: readonly Message[]): boolean {
  const isMoved = messages.some(({ sequence, known }) => known !== null && known !== sequence);
  return !isMoved && messages.every(({ time }, index) => time >= (messages[index - 1]?.time ?? 0));
}

/** Between two known ones, a new one shares the place of the first: of equal ones, the older leads. */
function findPlaces(messages: readonly Message[]): ReadonlyMap<number, number> {
  const known = messages.filter((message) => message.known !== null);
  known.sort((one, other) => one.known! - other.known!);
  let passed = 0;
  let last = known.at(-1)?.known ?? -1;
  let latest = 0;
  const places = new Map<number, number>();
  for (const message of messages) {
    latest = Math.max(latest, message.time);
    if (message.known !== null) {
      places.set(message.id, message.known);
      continue;
    }
    // One without a date follows those before it.
    const time = message.time || latest;
    while (passed < known.length && known[passed]!.time <= time) passed++;
    if (passed === known.length) last++;
    places.set(
      message.id,
      passed === known.length ? last : (known[passed - 1]?.known ?? known[0]!.known! - 1),
    );
  }
  return places;
}
