import type { BlockTree, BlockTreeNode } from "../vault/block-tree.ts";
import { entityOf } from "./read-metadata.ts";

/** Importers put chats and posts into folders of their own, which no source has. */
const FOLDER_TYPES: ReadonlySet<unknown> = new Set(["Collection", "Feed"]);
/** Those with whom somebody wrote stand beside the conversations. */
const PERSON_TYPE = "Contact";

/** The blocks with which the vault's notes, mails and conversations begin, in the order of the tree. */
export function findRecordBlocks({ roots }: BlockTree): BlockTreeNode[] {
  const found: BlockTreeNode[] = [];
  const waiting = roots.toReversed();
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    if (FOLDER_TYPES.has(entityOf(node).type)) waiting.push(...node.children.toReversed());
    else if (entityOf(node).type !== PERSON_TYPE) found.push(node);
  }
  return found;
}
