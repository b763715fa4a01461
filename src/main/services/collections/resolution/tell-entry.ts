import { type HasTool, readOnBy, tellPart } from "../../vault-query/reading/tell-part.ts";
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
    readsOn: readOnBy(hasTool, "vault.getDocument", `rootId ${blockId}`),
  });
}
