/*
 * Builds the action that searches the stored events of earlier runs, a page at a time. The caller
 * decides between two answers: a person gets the page just as the store returns it, while an agent
 * gets a page confined to the runs of its active vault, with its events cut down to facts.
 */
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { defineAction } from "../../action-registry/define-action.ts";
import { actsForAnAgent } from "../../action-registry/gates/acts-for-an-agent.ts";
import { QueryEventsRequestSchema, QueryEventsResponseSchema } from "../../event-store/event-records.ts";
import type { EventStoreQuery } from "../../event-store/event-store-query.ts";
import { INTROSPECTION_PRESET } from "./introspection-preset.ts";
import { projectIntrospectQueryResult } from "./project-introspected-events.ts";
import { toEventFacts } from "./run-facts.ts";

export function createAgentIntrospectQueryAction({
  store,
}: {
  readonly store: Pick<EventStoreQuery, "query">;
}): ActionDefinition {
  return defineAction({
    ...INTROSPECTION_PRESET,
    id: "agent.introspect.query",
    name: "Query Agent Events",
    description:
      "Find what happened in earlier runs of agents by run, thread, action, kind or time, page by page: which tools were called when, and how that ended, without any texts",
    forPeople: { name: "Search what happened in earlier runs" },
    isQuery: true,
    inputSchema: QueryEventsRequestSchema,
    outputSchema: QueryEventsResponseSchema,
    forModels: { project: projectIntrospectQueryResult },
    vaultScoped: false,
    tags: ["agent", "observability", "introspection", "read", "query"],
    async execute(request, { ctx, surface }) {
      if (!actsForAnAgent(ctx.type, surface)) return store.query(request);
      const page = store.query(request, { runsOfVault: ctx.environment.activeVaultId ?? "" });
      // Replaces just the events. The count beside them comes from the same confined query, so it
      // doesn't give away runs of other vaults: in the tests, an agent counts 5 events where a
      // person counts 9.
      return { ...page, events: page.events.map(toEventFacts) };
    },
  });
}
