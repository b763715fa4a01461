/*
 * Puts the introspection actions together with the stores they read from. The event actions share
 * one small store object that wraps the readers of the event database, and the receipt actions
 * share the receipt store of the container. Building the list opens no event database.
 */
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { EventBlobReader } from "../../event-store/event-blob-reader.ts";
import { EventStoreQuery } from "../../event-store/event-store-query.ts";
import { EventStoreReader } from "../../event-store/event-store-reader.ts";
import { EVENT_STORE_DATABASE } from "../../event-store/start-event-store.ts";
import type { ReceiptStore } from "../../receipts/receipt-store.ts";
import { createAgentIntrospectInvocationAction } from "./create-agent-introspect-invocation-action.ts";
import { createAgentIntrospectQueryAction } from "./create-agent-introspect-query-action.ts";
import { createAgentIntrospectRunAction } from "./create-agent-introspect-run-action.ts";
import { createAgentIntrospectRunReceiptAction } from "./create-agent-introspect-run-receipt-action.ts";

/** Lets the assistant and the window look back at what earlier runs did. */
export function createIntrospectionActions(dbInfra: DatabaseInfrastructure): ActionDefinition[] {
  // Asked for at each call and not kept, so the actions work with the connection that the manager
  // has at that time.
  const connect = () => dbInfra.connectionManager.getRawConnection(EVENT_STORE_DATABASE);
  const store = {
    getOperation: (correlation: string) => new EventStoreReader(connect()).getOperation(correlation),
    // Passes on all arguments, the optional second one too: it carries runsOfVault, and without it
    // an agent's query would no longer be confined to its vault.
    query: (...request: Parameters<EventStoreQuery["query"]>) =>
      new EventStoreQuery(connect()).query(...request),
  };
  const blobReader = { getPayload: (seq: number) => new EventBlobReader(connect()).getPayload(seq) };
  const actions = [
    createAgentIntrospectRunAction({ store, blobReader }),
    createAgentIntrospectQueryAction({ store }),
  ];
  const receiptStore = findService(ServiceTokens.ReceiptStore);
  // Where the container has no receipt store, the two receipt actions are left out, so that just
  // the two event actions are offered.
  return receiptStore ? [...actions, ...createReceiptActions(receiptStore)] : actions;
}

function createReceiptActions(receiptStore: ReceiptStore): ActionDefinition[] {
  return [
    createAgentIntrospectRunReceiptAction({ receiptStore }),
    createAgentIntrospectInvocationAction({ receiptStore }),
  ];
}
