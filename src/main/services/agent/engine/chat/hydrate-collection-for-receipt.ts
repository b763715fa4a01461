import {
  type CollectionContextRequest,
  hydrateCollectionContext,
} from "../../memory/context/collection/hydrate-collection-context.ts";
import type { BlockContextSlotInput } from "../../memory/context/receipt/slot-input.ts";
import type { ChatRunnerParts } from "./chat-runner-parts.ts";

export type RunCollectionRequest = Omit<
  CollectionContextRequest,
  "collectionService" | "collectionGuid" | "threadId"
> & { readonly threadId: string };

/** The collection that the user has opened in a conversation, if there is one. */
export async function hydrateCollectionForReceipt(
  request: RunCollectionRequest,
  { threads, collectionServiceProvider }: Pick<ChatRunnerParts, "threads" | "collectionServiceProvider">,
): Promise<BlockContextSlotInput | undefined> {
  const { collectionGuid } = (await threads.getThreadMetadata(request.threadId)) ?? {};
  if (typeof collectionGuid !== "string" || collectionGuid === "") return undefined;
  const collectionService = collectionServiceProvider?.();
  return collectionService && hydrateCollectionContext({ ...request, collectionService, collectionGuid });
}
