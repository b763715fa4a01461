import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { readableText } from "../../../../database/vault/schema/readable-text.ts";
import { selectDocumentIds } from "../../../data-grid/queries/document-walk.ts";
import type { SourceBlock } from "./load-blocks-for-hydration.ts";

const MOST_BLOCKS = 1000;
const MOST_LEVELS = 50;

const TEXTS = `
  SELECT ${readableText("block")} AS content
  FROM json_each(?) AS wanted JOIN block ON block._id = wanted.value ORDER BY wanted.key`;

export interface WholeText {
  readonly text: string;
  /** There may be more. */
  readonly isCut: boolean;
}

/** Mostly, an entry itself is no more than its title: what it says lies in the blocks below it. */
export function readWholeText(vault: QueryConnection, { id }: Pick<SourceBlock, "id">): WholeText {
  const page = { rootId: id, maxDepth: MOST_LEVELS, isBounded: true };
  const ids = selectDocumentIds(vault, page, { limit: MOST_BLOCKS, offset: 0 });
  const blocks = vault.all<{ content: string }>(TEXTS, JSON.stringify(ids));
  const text = blocks.flatMap(({ content }) => (content.trim() ? content : [])).join("\n");
  return { text, isCut: ids.length === MOST_BLOCKS };
}
