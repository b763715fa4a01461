/*
 * Looks up blocks by id in the database of a vault and turns them into text and metadata items for
 * a model. Every lookup goes through one private fetch that reads with the scope for the AI, so a
 * hidden block and a missing one look alike to callers. The text is cut to a number of tokens and,
 * where the model has the tool, comes with directions for reading the rest. The resolver keeps no
 * state: the vault is named in each call and the connection is asked for anew.
 */
import { isRecord } from "../../../../../../shared/values.ts";
import { DIContainer } from "../../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { vaultDatabaseNames } from "../../../../database/vault-names.ts";
import { fetchVisibleBlocks } from "../../../reading-scope/fetch-visible-blocks.ts";
import { READS_FOR_AI, toReadingScope } from "../../../reading-scope/reading-scope.ts";
import type { BlockWithDatastore } from "../../../vault-query/fetch-blocks-by-id.ts";
import { readBeginningOfEntry } from "../../../vault-query/reading/read-entry.ts";
import { type HasTool, type ReadsOn, readOnBy } from "../../../vault-query/reading/tell-part.ts";
import { beginningsOf, type ToldText, tellBeginning } from "../../../vault-query/reading/tell-within-room.ts";
import { isWithinTimeRange } from "../../memory/context/is-within-time-range.ts";
import { projectResolvedBlock } from "../../memory/project-resolved-block.ts";
import type { ContextOwner } from "../../memory/scope/find-owner-boundary-violations.ts";
import type { ScopeTimeRange } from "../../memory/scope/scope-params.ts";
import type { AttachmentContentItem, AttachmentSpec } from "./attachment-spec.ts";

export type ResolvedBlock = Pick<BlockWithDatastore["block"], "_id" | "content" | "ctime" | "metadata">;

type BlockAttachment = AttachmentSpec<"block">;

export interface BlockRoom {
  readonly hasTool: HasTool;
  /** Of the text of each block. */
  readonly mostTokens?: number | undefined;
}

/** What most models read at once of all that is attached. */
export const MOST_TOKENS = 24_000;

/** Reads blocks for a model. Those that the user keeps away from the AI are not there. */
export class BlockResolver {
  /**
   * Needs the database infrastructure to be registered in the container before the first block is
   * read.
   */
  getVaultDb(vaultId: string): QueryConnection {
    const { connectionManager } = DIContainer.getInstance().resolve(ServiceTokens.DatabaseInfra);
    return connectionManager.getConnection(vaultDatabaseNames(vaultId).blocks);
  }

  /**
   * The map is keyed by the id as text, the form in which attachments carry it. Ids without a
   * visible block have no key.
   */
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
    // Checked before the tags are queried, so nothing is looked up for a block that the caller may
    // not know of.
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

  /**
   * Fetches all blocks at once and describes each with the same room, which holds for a single
   * block and isn't shared. Missing blocks have no key, and if two attachments name the same
   * block, the later config wins.
   */
  resolveBatch(
    attachments: readonly BlockAttachment[],
    vaultId: string,
    room: BlockRoom,
  ): Map<string, AttachmentContentItem[]> {
    const blocks = this.fetchBlocks(
      attachments.map(({ config }) => config.blockId),
      vaultId,
    );
    const found = attachments.flatMap(({ config }) => {
      const block = blocks.get(config.blockId);
      // The pair is wrapped in another array because flatMap takes one level away. An empty array
      // drops the block.
      return block ? [[config.blockId, this.#describe(block, config, vaultId, room)] as const] : [];
    });
    return new Map(found);
  }

  /**
   * The strict form for a single block: where resolveBatch leaves a missing block out, this
   * throws. It offers no tools, so a long text comes without directions for reading on.
   */
  resolveBlock(attachment: BlockAttachment, vaultId: string): AttachmentContentItem[] {
    const { blockId } = attachment.config;
    try {
      const items = this.resolveBatch([attachment], vaultId, { hasTool: () => false }).get(blockId);
      if (!items) throw new Error(`Block ${blockId} not found`);
      return items;
    } catch (error) {
      // Logged here and thrown again, so the caller still has to handle it.
      logger.error(`[BlockResolver] Failed to resolve block ${blockId}:`, { error });
      throw error;
    }
  }

  /** What is known of a block, with as much of its text as there is room for. */
  #describe(
    block: ResolvedBlock,
    config: BlockAttachment["config"],
    vaultId: string,
    { hasTool, mostTokens = MOST_TOKENS }: BlockRoom,
  ): AttachmentContentItem[] {
    const read = (mostChars: number) => this.#readBeginning(block, vaultId, { mostChars, hasTool });
    // Without includeText nothing is read beyond the block itself, and the empty text makes
    // describeBlock leave the text item out.
    return describeBlock(block, config, config.includeText ? tellBeginning(read, mostTokens) : { text: "" });
  }

  /**
   * Chooses between two ways of cutting. Content that alone exceeds the room is cut, and nothing
   * below the block is read. Otherwise the content stays whole, and the rest of the room goes to
   * the entry below it.
   */
  #readBeginning(
    block: ResolvedBlock,
    vaultId: string,
    { mostChars, hasTool }: { readonly mostChars: number; readonly hasTool: HasTool },
  ) {
    const { _id, content } = block;
    const length = content?.length ?? 0;
    if (content && length > mostChars) {
      // No offset is given, since an offset passes over whole blocks and this one is cut inside.
      // The model starts over with the same block.
      return beginningsOf(content, () => readsOnIn(_id, hasTool))(mostChars);
    }
    // With room for 600 characters and 200 in the block itself, 400 remain. This can't fall below
    // zero, because longer content has returned above.
    const room = { reader: toReadingScope(true, undefined, vaultId), mostChars: mostChars - length };
    // restAt is taken out of the result because it serves only to build the directions. If it is
    // undefined, the offset falls back to 0.
    const { restAt, ...beginning } = readBeginningOfEntry(this.getVaultDb(vaultId), block, room);
    return { ...beginning, readsOn: readsOnIn(_id, hasTool, restAt) };
  }

  #fetch(blockIds: readonly string[], vaultId: string): BlockWithDatastore[] {
    // Ids come as text from outside. "12" passes, while "", "-1" and "12a" are dropped here and
    // then count as not found.
    const ids = blockIds.filter((id) => /^\d+$/.test(id)).map(Number);
    // Spares the database a query for no ids.
    if (ids.length === 0) return [];
    return fetchVisibleBlocks(this.getVaultDb(vaultId), { blockIds: ids, reader: READS_FOR_AI });
  }
}

/** Has the model read the rest of an entry: all of it, unless so many of its blocks can be passed over. */
export function readsOnIn(blockId: number | string, hasTool: HasTool, offset = 0): ReadsOn {
  // Block 7 with offset 13 gives "rootId 7, offset 13", and with offset 0 just "rootId 7".
  return readOnBy(hasTool, "vault.getDocument", `rootId ${blockId}${offset > 0 ? `, offset ${offset}` : ""}`);
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.attachments");

function describeBlock(
  { _id, ctime, metadata }: ResolvedBlock,
  { includeMetadata }: BlockAttachment["config"],
  { text: content, readsOn }: ToldText,
): AttachmentContentItem[] {
  const blockId = String(_id);
  const items: AttachmentContentItem[] = [];
  // Empty text gives no item, so a block without text or metadata ends as an empty list.
  if (content) items.push({ type: "text", content, readsOn, metadata: { blockId, createdAt: ctime } });
  if (includeMetadata && metadata) items.push(describeMetadata(blockId, metadata));
  return items;
}

function describeMetadata(blockId: string, stored: string): AttachmentContentItem {
  try {
    const parsed: unknown = JSON.parse(stored);
    // Only a record adds its fields. For a list or a plain value the spread gets false and adds
    // nothing, though the content still shows it.
    const metadata = { blockId, ...(isRecord(parsed) && parsed) };
    return { type: "metadata", content: JSON.stringify(parsed, null, 2), metadata };
  } catch {
    // Stored text that isn't JSON is shown unchanged instead of failing the block.
    return { type: "metadata", content: stored, metadata: { blockId } };
  }
}
