import { type HasTool, tellPart } from "../../vault-query/reading/tell-part.ts";
import { byDocument } from "../../vault-query/tool-results/read-on-tools.ts";
import type { CollectionSource } from "./governed-collection.ts";

/** The text of a collection's entry as a model reads it: at most so many characters, and how to read the rest. */
export function tellEntry(
  { blockId, content, goesOn }: Pick<CollectionSource, "blockId" | "content" | "goesOn">,
  hasTool: HasTool,
  most?: number,
): string {
  return tellPart(content, {
    ...(most && { most }),
    ...(goesOn && { goesOn }),
    readsOn: byDocument(hasTool, Number(blockId)),
  });
}
