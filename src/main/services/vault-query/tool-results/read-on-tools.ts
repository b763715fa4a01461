import { type HasTool, type ReadsOn, readOnBy, tellPart } from "../reading/tell-part.ts";

interface ToldExcerpt {
  readonly id: number;
  /** By which models know the block. "B152" without it. */
  readonly handle?: string;
  readonly excerpt: string;
}

/** How excerpts show that their text is longer. Properties that were found stand below it. */
const IS_PART = /^(?:…|\.{3})|(?:…|\.{3})$|:\/\/[^\s/]+\/…/m;

/** All that a block holds itself, however long it is. */
export function byWholeBlock(hasTool: HasTool, id: number): ReadsOn {
  return readOnBy(hasTool, "block.hydrate.content", `ids [${id}]`);
}

/** A block and all that stands below it, such as the paragraphs of an answer. */
export function byDocument(hasTool: HasTool, id: number): ReadsOn {
  return readOnBy(hasTool, "vault.getDocument", `rootId ${id}`);
}

/** What stands below a list of excerpts. How one of them is read on tells it for all. Empty where none is cut. */
export function endExcerpts(excerpts: readonly ToldExcerpt[], hasTool: HasTool): string {
  const part = excerpts.find(({ excerpt }) => IS_PART.test(excerpt));
  if (!part) return "";
  const { id, handle = `B${id}` } = part;
  const readsOn = readOnBy(hasTool, "vault.getDocument", `rootId ${id} for ${handle}`);
  return tellPart("", { goesOn: true, readsOn });
}
