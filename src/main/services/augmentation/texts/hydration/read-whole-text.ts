import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { withReadableContent } from "../../../../database/vault/readable-content.ts";
import { selectTextsToRead } from "../../../vault-query/documents/queries/select-texts-to-read.ts";
import type { SourceBlock } from "./load-blocks-for-hydration.ts";

const MOST_BLOCKS = 1000;
const MOST_LEVELS = 50;

const TEXTS = `
  SELECT _id, content FROM json_each(?) AS wanted JOIN block ON block._id = wanted.value ORDER BY wanted.key`;

export interface WholeText {
  readonly text: string;
  /** There may be more. */
  readonly isCut: boolean;
}

/** Mostly, an entry itself is no more than its title: what it says lies in the blocks below it. */
export function readWholeText(vault: QueryConnection, { id }: Pick<SourceBlock, "id">): WholeText {
  const walk = { rootId: id, maxDepth: MOST_LEVELS, isBounded: true };
  const range = { limit: MOST_BLOCKS, offset: 0, mostChars: Number.POSITIVE_INFINITY };
  const { ids, isWhole } = selectTextsToRead(vault, walk, range);
  const blocks = vault.all<{ _id: number; content: string }>(TEXTS, JSON.stringify(ids));
  const texts = withReadableContent(vault.raw, blocks, { isMessageOpen: () => true }).map(
    ({ content }) => content,
  );
  return { text: texts.filter((text) => text.trim() !== "").join("\n"), isCut: !isWhole };
}
