import type { SourceRecord } from "../inventory/source-inventory.ts";
import type { BlockTree, BlockTreeNode } from "../vault/block-tree.ts";
import { findRecordBlocks } from "./find-record-blocks.ts";
import { entityOf, originalOf, propertiesOf } from "./read-metadata.ts";

export interface MatchedRecord {
  readonly record: SourceRecord;
  readonly block: BlockTreeNode;
}

export interface RecordMatching {
  readonly matched: readonly MatchedRecord[];
  readonly unmatchedRecords: readonly SourceRecord[];
  readonly unmatchedBlocks: readonly BlockTreeNode[];
}

/** Something that a record and the block made of it have in common. */
interface Likeness {
  readonly ofRecord: (record: SourceRecord) => string | undefined;
  readonly ofBlock: (block: BlockTreeNode) => Iterable<string>;
}

/**
 * Finds for each record of a source the block that was made of it. Titles alone don't tell: many mails have the same, and
 * texts that have nothing to do with one another would be compared.
 */
export function matchRecordsToRoots(
  records: readonly SourceRecord[],
  tree: BlockTree,
  sourcePath = "",
): RecordMatching {
  const blocks = findRecordBlocks(tree);
  const blockOf = new Map<SourceRecord, BlockTreeNode>();
  const taken = new Set<BlockTreeNode>();
  for (const { ofRecord, ofBlock } of likenesses(sourcePath)) {
    if (blockOf.size === records.length) break;
    const waiting = groupByKeys(blocks, ofBlock, taken);
    for (const record of records) {
      const key = blockOf.has(record) ? undefined : ofRecord(record);
      const block = key === undefined ? undefined : takeFirst(waiting.get(key), taken);
      if (block) blockOf.set(record, block);
    }
  }
  return {
    matched: records.flatMap((record) => {
      const block = blockOf.get(record);
      return block ? [{ record, block }] : [];
    }),
    unmatchedRecords: records.filter((record) => !blockOf.has(record)),
    unmatchedBlocks: blocks.filter((block) => !taken.has(block) && !isEmptyConversation(block)),
  };
}

/** Programs list chats in which nothing was ever written. */
const isEmptyConversation = (block: BlockTreeNode): boolean =>
  entityOf(block).type === "Conversation" && block.children.length === 0;

/** From the surest to the weakest, so that nobody takes the block of another. */
const likenesses = (sourcePath: string): readonly Likeness[] => [
  { ofRecord: ({ id }) => id, ofBlock: idsOf },
  { ofRecord: ({ id }) => pathWithin(sourcePath, id), ofBlock: idsOf },
  {
    ofRecord: ({ title, timestamps: { created } }) =>
      created === undefined ? undefined : `${created} ${titleKey(title)}`,
    ofBlock: (block) => titlesOf(block).map((title) => `${block.block.ctime} ${title}`),
  },
  // Of a file whose title leaves out the day that stands in its name.
  { ofRecord: ({ id }) => titleKey(id), ofBlock: titlesOf },
  { ofRecord: ({ title }) => titleKey(title), ofBlock: titlesOf },
  // What has no title in the source gets one from its importer.
  {
    ofRecord: ({ timestamps }) => timestamps.created?.toString(),
    ofBlock: ({ block: { ctime } }) => (ctime ? [String(ctime)] : []),
  },
];

/** Under each key, the first block of the tree comes last. */
function groupByKeys(
  blocks: readonly BlockTreeNode[],
  keysOf: Likeness["ofBlock"],
  taken: ReadonlySet<BlockTreeNode>,
): Map<string, BlockTreeNode[]> {
  const groups = new Map<string, BlockTreeNode[]>();
  for (const block of blocks.toReversed()) {
    if (taken.has(block)) continue;
    for (const key of keysOf(block)) {
      const group = groups.get(key);
      if (group) group.push(block);
      else groups.set(key, [block]);
    }
  }
  return groups;
}

function takeFirst(group: BlockTreeNode[] | undefined, taken: Set<BlockTreeNode>): BlockTreeNode | undefined {
  for (let block = group?.pop(); block; block = group?.pop()) {
    if (taken.has(block)) continue;
    taken.add(block);
    return block;
  }
  return undefined;
}

function idsOf(node: BlockTreeNode): Set<string> {
  const { conversationId, chat_ROWID, filepath } = originalOf(node);
  const { conversation_id } = propertiesOf(node);
  return keySet(node.block.source_uid, conversation_id, conversationId, chat_ROWID, filepath);
}

function titlesOf(node: BlockTreeNode): string[] {
  const { title, subject, name } = propertiesOf(node);
  const titles = keySet(title, subject, name, originalOf(node).title, node.block.content);
  return [...new Set(Array.from(titles, titleKey))];
}

const keySet = (...values: readonly unknown[]): Set<string> =>
  new Set(values.filter((value) => typeof value === "string" || typeof value === "number").map(String));

/** Documents are called by their files in the source, and without the ending in the vault. */
const titleKey = (title: string): string =>
  title
    .normalize()
    .replace(/\.(?:md|markdown|docx|txt)$/i, "")
    .replace(/\s+/g, " ")
    .trim()
    .toLowerCase();

function pathWithin(sourcePath: string, id: string): string | undefined {
  if (sourcePath === "" || !id.startsWith(sourcePath)) return undefined;
  return id.slice(sourcePath.length).replaceAll("\\", "/").replace(/^\//, "");
}
