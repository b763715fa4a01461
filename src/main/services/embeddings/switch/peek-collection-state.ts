import Database from "better-sqlite3";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";

export interface CollectionStatePeek {
  readonly modelKey: string | null;
  readonly hasReadyRows: boolean;
}

/** The model of a vault's semantic database, and whether it has made any vector. Nothing where that can't be told. */
export function peekCollectionState(
  semanticDbPath: string,
  collectionKey: string,
  logger: Pick<NamedLogger, "warn">,
): CollectionStatePeek | undefined {
  let database: Database.Database | undefined;
  try {
    database = new Database(semanticDbPath, { readonly: true, fileMustExist: true });
    const collection = database
      .prepare<[string], { modelKey: string | null }>(
        "SELECT model_key AS modelKey FROM semantic_collections WHERE key = ?",
      )
      .get(collectionKey);
    if (!collection) return undefined;
    const readyItem = database
      .prepare("SELECT 1 FROM semantic_items WHERE collection_key = ? AND embedding_state = 'ready' LIMIT 1")
      .get(collectionKey);
    return { modelKey: collection.modelKey, hasReadyRows: readyItem !== undefined };
  } catch (error) {
    const details = { semanticDbPath, collectionKey, error: messageOf(error) };
    logger.warn("peekCollectionState failed; assuming no switch needed", details);
    return undefined;
  } finally {
    database?.close();
  }
}
