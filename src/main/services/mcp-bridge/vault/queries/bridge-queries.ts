/*
 * Answers the reads of a vault that run in a thread for AI programs: a search, a slice of a
 * document and the beginning of one entry. The slice and the entry first check whether the block
 * lies in a datastore hidden from AI, and then fetch, make readable and escape what they found. A
 * hidden block looks like an absent result, not like an error.
 */
import type { BoundedSlicePage } from "../../../../../../shared/data-grid/document-page.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { withReadableContent } from "../../../../database/vault/readable-content.ts";
import { getBoundedSlice } from "../../../data-grid/queries/document-queries.ts";
import { READS_FOR_AI, type ReadingScope } from "../../../reading-scope/reading-scope.ts";
import { findBlocksWithin, findHiddenDatastores } from "../../../reading-scope/visible-datastores.ts";
import { fetchBlocksById } from "../../../vault-query/fetch-blocks-by-id.ts";
import { readBeginningOfEntry } from "../../../vault-query/reading/read-entry.ts";
import { tellPart } from "../../../vault-query/reading/tell-part.ts";
import { titleOf } from "../../../vault-query/shorten-content.ts";
import { escapeVaultTexts } from "../../../vault-query/tool-results/escape-vault-texts.ts";
import { searchBridgeTexts } from "./search-bridge-texts.ts";

export interface BridgeSliceRequest {
  readonly targetBlockId: string;
  readonly maxDepth: number;
  readonly limit: number;
  readonly offset: number;
}

export interface BridgeBlockRequest {
  readonly id: string | number;
  readonly isSourceUid: boolean;
  readonly reader: ReadingScope;
}

/** What stands below the first block of an entry. Most notes and mails are shorter. */
const MOST_CHARS = 20_000;

/**
 * Stands in for the slice of a hidden block, so the answer doesn't say that something was held
 * back.
 */
const NOTHING: BoundedSlicePage = {
  targetBlock: null,
  blocks: [],
  totalCount: 0,
  hasMore: false,
  nextOffset: null,
};

/** What AI programs outside read of a vault. Each runs in a thread, where long texts are made safe for a model too. */
export const MCP_BRIDGE_QUERIES = {
  bridgeTexts: searchBridgeTexts,
  bridgeSlice: readSlice,
  bridgeBlock: readBlock,
};

/** A document lies within one datastore. */
function readSlice(db: QueryConnection, { targetBlockId, ...range }: BridgeSliceRequest): BoundedSlicePage {
  if (isHidden(db, Number.parseInt(targetBlockId, 10))) return NOTHING;
  const slice = getBoundedSlice(db, targetBlockId, range);
  const blocks = withReadableContent(db.raw, slice.blocks);
  // Taken from the readable blocks, so that the target has the same content as its copy in the
  // list. A page without a block at depth 0 has no target.
  const targetBlock = blocks.find(({ depth }) => depth === 0) ?? null;
  return escapeVaultTexts({ ...slice, targetBlock, blocks });
}

function readBlock(
  db: QueryConnection,
  { id, isSourceUid, reader }: BridgeBlockRequest,
): { readonly title: string; readonly content: string } | undefined {
  // One of two column names goes into the statement, while the id itself is bound.
  const sql = `SELECT _id FROM block WHERE ${isSourceUid ? "source_uid" : "_id"} = ?`;
  const ids = db.all<{ _id: number }>(sql, id).map(({ _id }) => _id);
  // A source_uid can match several blocks, some of them in hidden datastores. The first visible
  // one is taken, so a hidden match doesn't mask a visible one.
  const visible = ids.find((each) => !isHidden(db, each));
  const [found] = visible === undefined ? [] : fetchBlocksById(db.raw, [visible]);
  if (!found) return undefined;
  const { _id, content } = found.block;
  // The text stops at MOST_CHARS. What remains is named by restAt, which goes into the hint below
  // so that a model can read on from there.
  const { text, goesOn, restAt } = readBeginningOfEntry(db, found.block, { reader, mostChars: MOST_CHARS });
  // All programs outside have this tool.
  const readsOn = { tool: "vault.getDocument", input: `rootId ${_id}, offset ${restAt}` };
  return escapeVaultTexts({ title: titleOf(content), content: tellPart(text, { goesOn, readsOn }) });
}

function isHidden(db: QueryConnection, blockId: number): boolean {
  const hidden = findHiddenDatastores(db.raw, READS_FOR_AI);
  return !Number.isNaN(blockId) && findBlocksWithin(db.raw, hidden, [blockId]).size > 0;
}
