import { parseRecord } from "../../../../../../shared/values.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { withReadableContent } from "../../../../database/vault/readable-content.ts";
import { beginningToRead } from "../../../../libs/beginning-of.ts";
import { loadTreeRows } from "../../../data-grid/queries/document-rows.ts";
import type { ReadingScope } from "../../../reading-scope/reading-scope.ts";
import { readFinds } from "../../../reading-scope/visible-blocks.ts";
import { joinRepetitions } from "../../reading/find-repetitions.ts";
import { placeTexts } from "../../reading/place-texts.ts";
import { describeMailOrAppointment } from "../../reading/transcript.ts";
import { withPlace } from "../../reading/with-place.ts";
import type { DocumentPageRequest, FoundDocumentPage } from "./read-document-page.ts";

const MOST_LEVELS = 100;

const WITHIN_DOCUMENT = `
  WITH RECURSIVE line (passage, _id, container, height) AS (
    SELECT _id, _id, container, 0 FROM block WHERE _id IN (SELECT value FROM json_each(:passages))
    UNION ALL
    SELECT passage, block._id, block.container, height + 1
    FROM line JOIN block ON block._id = line.container WHERE line._id <> :rootId AND height < ${MOST_LEVELS})
  SELECT passage FROM line WHERE _id = :rootId`;

/** All parts of the open entries to which these blocks belong. */
const OPEN_PARTS = `
  SELECT block AS passage FROM block_entry WHERE entry IN (
    SELECT entry FROM block_entry WHERE block IN (SELECT value FROM json_each(:blocks))
    INTERSECT SELECT value FROM json_each(:entries))`;

/** What the searches of the reader's project let it see of a document. */
export function findPassagesWithin(db: QueryConnection, reader: ReadingScope, rootId: number): number[] {
  const { blocks, entries } = readFinds(db.raw, reader);
  const select = (query: string, values: Readonly<Record<string, number | string>>) =>
    db.all<{ passage: number }>(query, values).map(({ passage }) => passage);
  const selectWithin = (passages: readonly number[]) =>
    select(WITHIN_DOCUMENT, { passages: JSON.stringify(passages), rootId });
  const found = selectWithin(blocks);
  // The document may also be a piece of an entry.
  const around = { blocks: JSON.stringify([rootId, ...found]), entries: JSON.stringify(entries) };
  return [...new Set([...found, ...selectWithin(select(OPEN_PARTS, around))])];
}

/**
 * What the reader may see of a document that is closed to it otherwise: the finds of its project's searches, with the title of
 * the document and whose words they are, wherever that changes. Undefined where there are none.
 */
export function readPassages(
  db: QueryConnection,
  { rootId, reader, limit, offset, maxCharsPerBlock }: DocumentPageRequest,
): FoundDocumentPage | undefined {
  const found = findPassagesWithin(db, reader, rootId);
  if (found.length === 0) return undefined;
  const ids = joinRepetitions(db, found);
  const inOrder = loadTreeRows(db, ids, rootId, maxCharsPerBlock + 1).toSorted((one, other) =>
    one.sort_path < other.sort_path ? -1 : 1,
  );
  const end = offset + limit;
  const hasMore = end < inOrder.length;
  const rows = withReadableContent(db.raw, inOrder.slice(offset, end), {
    mostCharacters: maxCharsPerBlock + 1,
  });
  const places = placeTexts(
    db,
    rows.map(({ _id }) => _id),
    reader,
  );
  const open = new Set(readFinds(db.raw, reader).entries);
  let above = "";
  return {
    totalCount: inOrder.length,
    hasMore,
    nextOffset: hasMore ? end : null,
    blocks: rows.map(({ _id, depth, content, metadata }) => {
      const { title, speaker, date, ...place } = places.get(_id)!;
      const text = beginningToRead(content, maxCharsPerBlock);
      const heading = [title, speaker, date].filter(Boolean).join(", ");
      const frame = withPlace(heading, place);
      const isSaidAbove = frame === above;
      above = frame;
      // At the top of a mail or an appointment stands more than its title.
      const top = open.has(_id)
        ? describeMailOrAppointment(parseRecord(metadata) ?? {}, text, reader)
        : undefined;
      return {
        id: _id,
        handle: `B${_id}`,
        depth,
        content: top ?? (isSaidAbove ? text : withPlace(`${heading}: ${text}`, place)),
        truncated: content.length > maxCharsPerBlock,
      };
    }),
  };
}
