/*
 * Sets up the database of receipts and registers its store in the container, for callers that
 * resolve ServiceTokens.ReceiptStore. A failed open does not end the work: the error is kept and
 * handed to initializeActionWorkStore, which works on the same database object. Whatever else
 * throws on the way is logged and answered with undefined, so the caller has to reckon with a
 * missing store rather than an exception.
 */
import type { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { ReplaceableDatabase } from "../../database/replaceable-database.ts";
import { initializeActionWorkStore } from "../action-registry/work/initialize-action-work-store.ts";
import { ReceiptStore } from "./receipt-store.ts";

const DATABASE = "agent-receipts.db";

/** Opens the database of receipts and binds its store. Without it, actions leave no record but run all the same. */
export async function initializeReceiptStores(
  container: DIContainer,
  logger: NamedLogger,
): Promise<ReceiptStore | undefined> {
  try {
    const eventBus = container.resolve(ServiceTokens.CentralEventBus);
    const database = new ReplaceableDatabase(container.resolve(ServiceTokens.DatabaseInfra), eventBus, {
      database: DATABASE,
      schemaType: "agent-receipts",
      content: "The record of actions",
    });
    let migrationError: unknown;
    // Caught here and not by the outer try, so that the store is still built and bound after a
    // failed open.
    await database.open().catch((error) => {
      // Another program may only lock it for now.
      logger.warn("The receipts database is not up to date", { error });
      migrationError = error;
    });
    // Gets the same event bus as the database.
    const store = new ReceiptStore(database, eventBus);
    container.rebind(ServiceTokens.ReceiptStore, store, { type: "singleton" });
    logger.info("Agent receipt store initialized", { path: DATABASE });
    await initializeActionWorkStore(container, logger, database, DATABASE, migrationError);
    return store;
  } catch (error) {
    logger.error("The receipts database can't be opened: nothing that actions do is recorded", { error });
    return undefined;
  }
}
