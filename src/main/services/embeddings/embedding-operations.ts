import { extendEmbeddingQueue } from "./runner/embedding-queue-operation.ts";
import { archiveEmbeddings, completeSwitchHistory } from "./switch/archive-embeddings.ts";

/** What the utility worker does around the embedding of a vault, by the names under which it is asked for. */
export const EMBEDDING_OPERATIONS = {
  extendEmbeddingQueue,
  archiveEmbeddings,
  completeSwitchHistory,
} as const;
