import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { defineAction } from "../../action-registry/define-action.ts";
import { QueryEventsRequestSchema, QueryEventsResponseSchema } from "../../event-store/event-records.ts";
import type { EventStoreQuery } from "../../event-store/event-store-query.ts";
import { INTROSPECTION_PRESET } from "./introspection-preset.ts";

export function createAgentIntrospectQueryAction({
  store,
}: {
  readonly store: Pick<EventStoreQuery, "query">;
}): ActionDefinition {
  return defineAction({
    ...INTROSPECTION_PRESET,
    id: "agent.introspect.query",
    name: "Query Agent Events",
    description: "Find stored events by run, thread, action, kind or time, page by page",
    inputSchema: QueryEventsRequestSchema,
    outputSchema: QueryEventsResponseSchema,
    vaultScoped: false,
    tags: ["agent", "observability", "introspection", "read", "query"],
    execute: async (request) => store.query(request),
  });
}
