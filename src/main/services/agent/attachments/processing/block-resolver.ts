import { isRecord } from "../../../../../../shared/values.ts";
import { DIContainer } from "../../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { vaultDatabaseNames } from "../../../../database/vault-names.ts";
import { estimateTokens } from "../../../../libs/estimate-tokens.ts";
import { fetchVisibleBlocks } from "../../../reading-scope/fetch-visible-blocks.ts";
import { READS_FOR_AI, toReadingScope } from "../../../reading-scope/reading-scope.ts";
import type { BlockWithDatastore } from "../../../vault-query/fetch-blocks-by-id.ts";
import { readBeginningOfEntry } from "../../../vault-query/reading/read-entry.ts";
import { type HasTool, type ReadsOn, readOnBy, tellPart } from "../../../vault-query/reading/tell-part.ts";
import { isWithinTimeRange } from "../../memory/context/is-within-time-range.ts";
import { projectResolvedBlock } from "../../memory/project-resolved-block.ts";
import type { ContextOwner } from "../../memory/scope/find-owner-boundary-violations.ts";
import type { ScopeTimeRange } from "../../memory/scope/scope-params.ts";
import type { AttachmentContentItem, AttachmentSpec } from "./attachment-spec.ts";

export type ResolvedBlock = Pick<BlockWithDatastore["block"], "_id" | "content" | "ctime" | "metadata">;

type BlockAttachment = AttachmentSpec<"block">;

interface Room {
  readonly mostChars: number;
  readonly hasTool: HasTool;
}

/** What most models read of attachments, files among them. */
const MOST_TOKENS = 24_000;
/** A token is about four characters, and entries leave half of the room to files. */
const CHARS_PER_TOKEN = 2;
const LEAST_CHARS_PER_TOKEN = 3;

/** Reads blocks for a model. Those that the user keeps away from the AI are not there. */
export class BlockResolver {
  getVaultDb(vaultId: string): QueryConnection {
    const { connectionManager } = DIContainer.getInstance().resolve(ServiceTokens.DatabaseInfra);
    return connectionManager.getConnection(vaultDatabaseNames(vaultId).blocks);
  }

  fetchBlocks(blockIds: readonly string[], vaultId: string): Map<string, ResolvedBlock> {
    const found = this.#fetch(blockIds, vaultId).map((row) => projectResolvedBlock(row).block);
    return new Map(found.map((block) => [String(block._id), block]));
  }

  fetchBlock(blockId: string, vaultId: string): ResolvedBlock | null {
    return this.fetchBlocks([blockId], vaultId).get(blockId) ?? null;
  }

  /** Where a block lies, which decides about who may read it. One that isn't from this time is not there. */
  findOwner(blockId: string, vaultId: string, timeRange?: ScopeTimeRange): ContextOwner | null {
    const [row] = this.#fetch([blockId], vaultId);
    if (!row || !isWithinTimeRange(row.block, timeRange)) return null;
    const sql = "SELECT tag_id FROM tag_item_block WHERE block_id = ?";
    const tags = this.getVaultDb(vaultId).all<{ tag_id: number }>(sql, row.block._id);
    return {
      vaultId,
      datastoreId: row.datastore._id,
      datasourceId: row.datasource._id,
      tagIds: tags.map(({ tag_id }) => tag_id),
    };
  }

  resolveBatch(
    attachments: readonly BlockAttachment[],
    vaultId: string,
    {
      maxTokens = MOST_TOKENS,
      hasTool,
    }: { readonly maxTokens?: number | undefined; readonly hasTool: HasTool },
  ): Map<string, AttachmentContentItem[]> {
    const blockIds = attachments.map(({ config }) => config.blockId);
    const blocks = this.fetchBlocks(blockIds, vaultId);
    // All blocks that are attached together share the room.
    const mostChars = Math.floor((maxTokens * CHARS_PER_TOKEN) / attachments.length);
    const room = { mostChars, hasTool };
    const read = (block: ResolvedBlock) =>
      maxTokens < MOST_TOKENS
        ? this.#readWithinTokens(block, vaultId, room)
        : this.#read(block, vaultId, room);
    const contents = new Map<string, AttachmentContentItem[]>();
    for (const { config } of attachments) {
      const block = blocks.get(config.blockId);
      if (!block) continue;
      const text = config.includeText ? read(block) : "";
      contents.set(config.blockId, describeBlock(block, config, text));
    }
    return contents;
  }

  resolveBlock(attachment: BlockAttachment, vaultId: string): AttachmentContentItem[] {
    const { blockId } = attachment.config;
    try {
      const items = this.resolveBatch([attachment], vaultId, { hasTool: () => false }).get(blockId);
      if (!items) throw new Error(`Block ${blockId} not found`);
      return items;
    } catch (error) {
      logger.error(`[BlockResolver] Failed to resolve block ${blockId}:`, { error });
      throw error;
    }
  }

  /** Each sign of Chinese can be a token, which only large models have room for. */
  #readWithinTokens(block: ResolvedBlock, vaultId: string, room: Room): string {
    const text = this.#read(block, vaultId, room);
    const surplus = (estimateTokens(text) * LEAST_CHARS_PER_TOKEN) / room.mostChars;
    if (surplus <= 1) return text;
    return this.#read(block, vaultId, { ...room, mostChars: Math.floor(room.mostChars / surplus) });
  }

  #read(block: ResolvedBlock, vaultId: string, { mostChars, hasTool }: Room): string {
    const { _id, content } = block;
    const length = content?.length ?? 0;
    if (content && length > mostChars) {
      return tellPart(content, { most: mostChars, readsOn: readsOnIn(_id, hasTool) });
    }
    const room = { reader: toReadingScope(true, undefined, vaultId), mostChars: mostChars - length };
    const { text, goesOn, restAt } = readBeginningOfEntry(this.getVaultDb(vaultId), block, room);
    return tellPart(text, { goesOn, readsOn: readsOnIn(_id, hasTool, restAt) });
  }

  #fetch(blockIds: readonly string[], vaultId: string): BlockWithDatastore[] {
    const ids = blockIds.filter((id) => /^\d+$/.test(id)).map(Number);
    if (ids.length === 0) return [];
    return fetchVisibleBlocks(this.getVaultDb(vaultId), { blockIds: ids, reader: READS_FOR_AI });
  }
}

/** Has the model read the rest of an entry: all of it, unless so many of its blocks can be passed over. */
export function readsOnIn(blockId: number | string, hasTool: HasTool, offset = 0): ReadsOn {
  return readOnBy(hasTool, "vault.getDocument", `rootId ${blockId}${offset > 0 ? `, offset ${offset}` : ""}`);
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.attachments");

function describeBlock(
  { _id, ctime, metadata }: ResolvedBlock,
  { includeMetadata }: BlockAttachment["config"],
  text: string,
): AttachmentContentItem[] {
  const blockId = String(_id);
  const items: AttachmentContentItem[] = [];
  if (text) items.push({ type: "text", content: text, metadata: { blockId, createdAt: ctime } });
  if (includeMetadata && metadata) items.push(describeMetadata(blockId, metadata));
  return items;
}

function describeMetadata(blockId: string, stored: string): AttachmentContentItem {
  try {
    const parsed: unknown = JSON.parse(stored);
    const metadata = { blockId, ...(isRecord(parsed) && parsed) };
    return { type: "metadata", content: JSON.stringify(parsed, null, 2), metadata };
  } catch {
    return { type: "metadata", content: stored, metadata: { blockId } };
  }
}
