import type { AgentThreadSummary } from "../../../../shared/agent/agent-threads.ts";
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import { useCollections } from "../collections/use-collections.ts";

/** The collection that a conversation is about, which is read for each of its answers. */
export function useCollectionOf({ metadata }: AgentThreadSummary): ListedCollection | undefined {
  const { data: collections = [] } = useCollections();
  return collections.find(({ guid }) => guid === metadata.collectionGuid);
}
