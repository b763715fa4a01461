import { beginsOtherMail, isQuotedLine } from "../../../../../shared/reading/quoted-mail.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { holdsTerm } from "../../search/full-text/find-matched-places.ts";

interface Paragraph {
  readonly _id: number;
  readonly container: number;
  readonly sequence: number;
  readonly content: string;
}

/** All heads of mails are shorter. */
const HEAD_CHARACTERS = 500;

const PARAGRAPHS = `
  SELECT _id, container, sequence, content FROM block
  WHERE _id IN (SELECT value FROM json_each(?)) AND instr(metadata, '"blockType":"email-body"')`;

/** What may be a head, up to the last of the paragraphs that are asked for. */
const HEADS = `
  SELECT part.container, part.sequence, substr(part.content, 1, ${HEAD_CHARACTERS}) AS content
  FROM json_each(?) AS mail CROSS JOIN block AS part INDEXED BY idx_block_container_sequence
    ON part.container = mail.value ->> '$[0]' AND part.sequence <= mail.value ->> '$[1]'
  WHERE instr(substr(part.content, 1, ${HEAD_CHARACTERS}), ':') OR part.content GLOB '--*'
  ORDER BY part.container, part.sequence`;

/**
 * Those of the blocks that hold what a mail quotes. Where its sender answers line by line, a text is theirs only if their
 * lines hold all that it was found by: in doubt it is nobody's word.
 */
export function findQuoted(
  db: QueryConnection,
  blockIds: readonly number[],
  terms: readonly string[] = [],
): ReadonlySet<number> {
  const paragraphs = db.all<Paragraph>(PARAGRAPHS, JSON.stringify(blockIds));
  if (paragraphs.length === 0) return new Set();
  const otherMails = findOtherMails(db, paragraphs);
  const quoted = paragraphs.filter(
    ({ container, sequence, content }) =>
      sequence >= (otherMails.get(container) ?? Number.POSITIVE_INFINITY) || isQuote(content, terms),
  );
  return new Set(quoted.map(({ _id }) => _id));
}

/** From which of its paragraphs on a mail holds another one. */
function findOtherMails(db: QueryConnection, paragraphs: readonly Paragraph[]): ReadonlyMap<number, number> {
  const ends = Array.from(
    Map.groupBy(paragraphs, ({ container }) => container),
    ([container, wanted]) => [container, wanted.reduce((last, { sequence }) => Math.max(last, sequence), 0)],
  );
  const heads = db
    .all<Omit<Paragraph, "_id">>(HEADS, JSON.stringify(ends))
    .filter(({ content }) => beginsOtherMail(content));
  return new Map(heads.toReversed().map(({ container, sequence }) => [container, sequence]));
}

function isQuote(text: string, terms: readonly string[]): boolean {
  const lines = text.split("\n").filter((line) => line.trim());
  const ownLines = lines.filter((line) => !isQuotedLine(line));
  if (ownLines.length === lines.length) return false;
  const found = terms.filter((term) => holdsTerm(text, [term]));
  const own = ownLines.join("\n");
  return found.length === 0 || !found.every((term) => holdsTerm(own, [term]));
}
