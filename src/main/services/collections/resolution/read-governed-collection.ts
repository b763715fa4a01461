/*
 * Resolves a collection to what an actor may see of it: the texts in order, their owners, what has
 * vanished, what was held back, and a receipt that counts it. One query fetches the items with
 * their candidate blocks; readable datastores and single open passages then decide which candidate
 * stands for an item. The texts are read last, since they share a budget of characters that
 * shrinks from entry to entry. Nothing is written here: gaps are reported with the reason by which
 * markVanishedItems chooses.
 */
import type { BlockRow } from "../../../../../shared/data-grid/block-row.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { withReadableContent } from "../../../database/vault/readable-content.ts";
import { buildScopeAuthority, type ScopeAuthority } from "../../agent/memory/scope/build-scope-authority.ts";
import { decideSlotState } from "../../agent/memory/scope/decide-slot-state.ts";
import { findPassagesAmong } from "../../reading-scope/visible-blocks.ts";
import { findHiddenDatastores } from "../../reading-scope/visible-datastores.ts";
import { type EntryBeginning, readBeginningOfEntry } from "../../vault-query/reading/read-entry.ts";
import { titleOf } from "../../vault-query/shorten-content.ts";
import { type CollectionRow, toCollection } from "../records/collection-rows.ts";
import { IS_BLOCK_OF_ITEM } from "../records/is-block-of-item.ts";
import type {
  CollectionActorScope,
  CollectionResolveReceipt,
  CollectionRoom,
  CollectionSource,
  CollectionTombstone,
  GovernedCollection,
  OmittedCollectionItem,
  SourceOwner,
} from "./governed-collection.ts";

export interface GovernedCollectionRequest {
  readonly vaultId: string;
  readonly guid: string;
  readonly scope: CollectionActorScope;
}

interface Datastore {
  readonly datastoreId: number;
  readonly datasourceId: number | null;
}

/**
 * One row for each pair of an item and a block that may stand for it, or a single row where there
 * is none. Content and datastore come from the same join as blockId, so they hold values only
 * where blockId isn't null.
 */
interface CandidateRow extends Datastore {
  readonly blockSourceUid: string;
  readonly position: number;
  readonly state: "live" | "tombstoned";
  readonly tombstonedAt: number | null;
  /** Null where there is no such block. */
  readonly blockId: number | null;
  readonly content: string;
  readonly ctime: number | null;
  readonly mtime: number | null;
}

// Of an item that names no source, several may hold a block.
const CANDIDATES = `
  SELECT item.block_source_uid AS blockSourceUid, item.position, item.state, item.tombstoned_at AS tombstonedAt,
    block._id AS blockId, block.content, block.ctime, block.mtime,
    datastore._id AS datastoreId, datastore.datasource AS datasourceId
  FROM vault_collection_item AS item
    LEFT JOIN block ON item.state = 'live' AND ${IS_BLOCK_OF_ITEM}
    LEFT JOIN datastore ON datastore._id = block.datastore
  WHERE item.collection_id = ? ORDER BY item.position, item._id, block._id`;

/**
 * Reads exactly the blocks that a collection names, as far as the actor may see them. It changes nothing, and looks for
 * each of the blocks: to be done in a thread.
 */
export function readGovernedCollection(
  vault: QueryConnection,
  { vaultId, guid, scope }: GovernedCollectionRequest,
): GovernedCollection | undefined {
  const row = vault.get<CollectionRow>("SELECT * FROM vault_collection WHERE guid = ?", guid);
  if (!row) return undefined;
  // The rows come sorted by position and Map.groupBy keeps the order of first appearance, so the
  // groups stay in the collection's order. No group is empty, which is why item! holds below.
  const items = [...Map.groupBy(vault.all<CandidateRow>(CANDIDATES, row._id), toUid).values()];
  const live = items.filter(([item]) => item!.state === "live");
  const authority = buildScopeAuthority(scope);
  const readable = findReadableDatastores(vault, vaultId, scope, authority);
  const passages = findPassagesAmong(
    vault.raw,
    scope.reader,
    live.flat().map(({ blockId }) => blockId),
  );
  // An item whose block exists is either shown or omitted, but not taken for vanished. The first
  // readable candidate by block id wins; where none is readable, block stays undefined and the
  // item counts as omitted.
  const found = live
    .filter(([item]) => item!.blockId !== null)
    .map((candidates) => ({
      item: candidates[0]!,
      block: candidates.find(
        ({ datastoreId, blockId }) => readable.has(datastoreId) || passages.has(blockId!),
      ),
    }));
  const visible = found.flatMap(({ block }) => (block ? { ...block, _id: block.blockId! } : []));
  // The offset skips visible entries, not positions: with a, b, c and d visible and offset 3, d
  // alone is read. The receipt counts what is visible before the cut, so projected remains 4.
  const blocks = withReadableContent(vault.raw, visible.slice(scope.room?.offset));
  const omittedItems = found.filter(({ block }) => !block).map(({ item }) => toOmittedItem(item));
  // Fresh gaps come first, then the items marked earlier, so the list as a whole isn't sorted by
  // position.
  const tombstones = [
    ...live.filter(([item]) => item!.blockId === null).map(([item]) => toGap(item!)),
    ...items.filter(([item]) => item!.state === "tombstoned").map(([item]) => toEarlierTombstone(item!)),
  ];
  // The function keeps a running budget, so it must be called once for each block, in their order.
  const read = readTexts(vault, scope, readable);
  return {
    collection: toCollection(row),
    projectionSources: blocks.map((block) => toSource(block, read(block))),
    owners: blocks.map((block) => toOwner(vaultId, block)),
    tombstones,
    omittedItems,
    receipt: {
      liveRequested: live.length,
      projected: visible.length,
      tombstoned: tombstones.length,
      omitted: omittedItems.length,
      counts: countDecisions(authority, visible.length, omittedItems.length),
      authority,
    },
  };
}

/** A model couldn't read more at once. */
export const ROOM: CollectionRoom = { most: 200_000, mostOfEach: 4000 };
/** An entry takes that much beside its text. */
const FRAME_CHARACTERS = 200;

type TextOfEntry = Pick<EntryBeginning, "text" | "goesOn">;

/** Reads one entry after the other, as long as there is room. */
function readTexts(
  vault: QueryConnection,
  { reader, room = ROOM }: CollectionActorScope,
  readable: ReadonlySet<number>,
): (block: CandidateRow) => TextOfEntry {
  // With the default room, entries of 4000 characters take 4200 each: 47 leave 2600, so the 48th
  // is still read and overdraws the budget. The 49th then gets its own content without what lies
  // below it.
  let left = room.most;
  return ({ blockId, datastoreId, content }) => {
    const _id = blockId!;
    if (left <= 0) {
      const below = "SELECT 1 FROM block WHERE container = ? LIMIT 1";
      // Where only passages may be read, nothing is told of the others.
      return { text: content, goesOn: readable.has(datastoreId) && vault.get(below, _id) !== undefined };
    }
    const sql = "SELECT metadata, ctime FROM block WHERE _id = ?";
    const row = vault.get<Pick<BlockRow, "metadata" | "ctime">>(sql, _id)!;
    const entry = readBeginningOfEntry(
      vault,
      { ...row, _id, content },
      { reader, mostChars: room.mostOfEach },
    );
    left -= entry.text.length + FRAME_CHARACTERS;
    return entry;
  };
}

const toUid = ({ blockSourceUid }: CandidateRow) => blockSourceUid;

/** All blocks of a datastore have the same owner, so that one decision holds for them. */
function findReadableDatastores(
  vault: QueryConnection,
  vaultId: string,
  { reader, effectiveScopeParams }: CollectionActorScope,
  authority: ScopeAuthority,
): Set<number> {
  const hidden = findHiddenDatastores(vault.raw, reader);
  const sql = "SELECT _id AS datastoreId, datasource AS datasourceId FROM datastore";
  // A datastore must pass both tests: not hidden from the reader, and selected or narrowed by the
  // scope. Each is put to decideSlotState alone, hence the count of 1.
  const readable = vault.all<Datastore>(sql).filter((datastore) => {
    const { status } = decideSlotState({
      sourceType: "block-context",
      authority,
      effectiveScopeParams,
      effectiveVaultId: vaultId,
      owner: toOwner(vaultId, datastore),
      selectedCount: 1,
    });
    return !hidden.has(datastore.datastoreId) && (status === "selected" || status === "narrowed");
  });
  return new Set(readable.map(({ datastoreId }) => datastoreId));
}

/**
 * A narrowed authority moves the whole number of shown blocks from selected to narrowed: 2 shown
 * and 1 held back give selected 0, narrowed 2, denied 1, omitted 1. Denied and omitted are the
 * same items, so they must not be added up.
 */
function countDecisions(
  { decision: { status } }: ScopeAuthority,
  projected: number,
  omitted: number,
): CollectionResolveReceipt["counts"] {
  const isNarrowed = status === "narrowed";
  const shown = isNarrowed ? { selected: 0, narrowed: projected } : { selected: projected, narrowed: 0 };
  return { ...shown, denied: omitted, disabled: 0, omitted };
}

/**
 * Leaves out fields without a value instead of giving null or false. The times are compared with
 * null, so a time of 0 is kept.
 */
function toSource(
  { blockId, content, ctime, mtime }: CandidateRow,
  { text, goesOn }: TextOfEntry,
): CollectionSource {
  const title = titleOf(content);
  return {
    blockId: String(blockId),
    sourceType: "block",
    ...(title && { title }),
    content: text,
    ...(goesOn && { goesOn }),
    ...(ctime !== null && { ctime }),
    ...(mtime !== null && { mtime }),
  };
}

function toOwner(vaultId: string, { datastoreId, datasourceId }: Datastore): SourceOwner {
  return {
    vaultId,
    datastoreId: String(datastoreId),
    datasourceId: datasourceId === null ? null : String(datasourceId),
  };
}

/**
 * The time is that of this reading, not of the moment when the block went.
 */
function toGap({ blockSourceUid, position }: CandidateRow): CollectionTombstone {
  return { blockSourceUid, position, reason: "liveness-gap", tombstonedAt: Date.now() };
}

function toEarlierTombstone({ blockSourceUid, position, tombstonedAt }: CandidateRow): CollectionTombstone {
  return { blockSourceUid, position, reason: "membership-tombstone", tombstonedAt };
}

/**
 * Still carries the real source id; for a reader with limits, nameNothingLeftOut replaces it.
 */
function toOmittedItem({ blockSourceUid, position }: CandidateRow): OmittedCollectionItem {
  return { blockSourceUid, position, status: "denied", reason: "outside-effective-authority" };
}
