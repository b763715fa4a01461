import { beginsOtherMail, isQuotedLine } from "../../../../../shared/reading/quoted-mail.ts";
import { markPatternIn } from "../../../../../shared/search/search-term.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";

interface Paragraph {
  readonly _id: number;
  readonly content: string;
  readonly isFound: number;
}

/** All heads of mails are shorter. */
const HEAD_CHARACTERS = 500;

const PARAGRAPHS = `
  SELECT found._id, part._id = found._id AS isFound,
    iif(part._id = found._id, part.content, substr(part.content, 1, ${HEAD_CHARACTERS})) AS content
  FROM json_each(?) AS wanted CROSS JOIN block AS found ON found._id = wanted.value
    CROSS JOIN block AS part INDEXED BY idx_block_container_sequence
    ON part.container = found.container AND part.sequence <= found.sequence
  WHERE instr(found.metadata, '"blockType":"email-body"')
    AND (part._id = found._id OR instr(substr(part.content, 1, ${HEAD_CHARACTERS}), ':') OR part.content GLOB '--*')`;

/**
 * Those of the blocks that hold what a mail quotes. Where its sender answers line by line, the lines with the terms that
 * were searched for decide.
 */
export function findQuoted(
  db: QueryConnection,
  blockIds: readonly number[],
  terms: readonly string[] = [],
): ReadonlySet<number> {
  const paragraphs = db.all<Paragraph>(PARAGRAPHS, JSON.stringify(blockIds));
  const quoted = paragraphs.filter(
    ({ content, isFound }) => beginsOtherMail(content) || (isFound === 1 && isQuote(content, terms)),
  );
  return new Set(quoted.map(({ _id }) => _id));
}

function isQuote(text: string, terms: readonly string[]): boolean {
  const lines = text.split("\n").filter((line) => line.trim());
  const ownLines = lines.filter((line) => !isQuotedLine(line));
  if (ownLines.length === lines.length) return false;
  if (ownLines.length === 0) return true;
  const own = ownLines.join("\n");
  return terms.length > 0 && !terms.some((term) => new RegExp(markPatternIn(own, term), "iu").test(own));
}
