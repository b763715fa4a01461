/*
 * Builds the action that lists the events of one run, with the run's operation and a one-line
 * summary. An agent's request is confined to its active vault and answered with facts alone; a
 * person's is not confined, and may bring back what the events hold. Both ways end in the same
 * output shape and share the summary.
 */
import { z } from "zod";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { defineAction } from "../../action-registry/define-action.ts";
import { actsForAnAgent } from "../../action-registry/gates/acts-for-an-agent.ts";
import type { EventBlobReader } from "../../event-store/event-blob-reader.ts";
import { OperationSchema, type QueryEventDto, QueryEventDtoSchema } from "../../event-store/event-records.ts";
import type { EventStoreQuery } from "../../event-store/event-store-query.ts";
import type { EventStoreReader } from "../../event-store/event-store-reader.ts";
import type { Operation } from "../../event-store/event-store-row.ts";
import { restorePayloads } from "../../event-store/restore-payloads.ts";
import { errorTypeOfEvent } from "./error-type-of-event.ts";
import { INTROSPECTION_PRESET } from "./introspection-preset.ts";
import { projectIntrospectRunResult } from "./project-introspected-events.ts";
import { toEventFacts, toOperationFacts } from "./run-facts.ts";

export interface RunEventSources {
  /**
   * Kept to the two methods in use, so that a plain object can stand in that opens its readers
   * anew for each call.
   */
  readonly store: Pick<EventStoreReader, "getOperation"> & Pick<EventStoreQuery, "query">;
  /** Knows the payloads that were too large for their events. */
  readonly blobReader?: Pick<EventBlobReader, "getPayload">;
}

const DEFAULT_PAGE_EVENTS = 100;
const MAX_PAGE_EVENTS = 500;

const InputSchema = z.object({
  runId: z.string().min(1).describe("The id of the run"),
  includePayloads: z
    .boolean()
    .default(false)
    .describe("Whether to give what the events hold. Agents never get that"),
  limit: z.int().min(1).max(MAX_PAGE_EVENTS).default(DEFAULT_PAGE_EVENTS).describe("How many events to give"),
  offset: z.int().min(0).default(0).describe("How many events to skip"),
});

const OutputSchema = z.object({
  operation: OperationSchema.nullable(),
  events: z.array(QueryEventDtoSchema),
  summary: z.string(),
  totalCount: z.int(),
  hasMore: z.boolean(),
});

export function createAgentIntrospectRunAction({ store, blobReader }: RunEventSources): ActionDefinition {
  return defineAction({
    ...INTROSPECTION_PRESET,
    id: "agent.introspect.run",
    name: "Introspect Agent Run",
    description: "List what happened in an earlier run of an agent, step by step",
    forPeople: { name: "Look back at an earlier run" },
    isQuery: true,
    inputSchema: InputSchema,
    outputSchema: OutputSchema,
    forModels: { project: projectIntrospectRunResult },
    vaultScoped: false,
    tags: ["agent", "observability", "introspection", "read"],
    async execute({ runId, includePayloads, limit, offset }, { ctx, surface }) {
      const request = { correlationId: runId, limit, offset };
      // The agent's branch doesn't look at includePayloads: asking for payloads changes nothing
      // there.
      if (actsForAnAgent(ctx.type, surface)) {
        const page = store.query(request, { runsOfVault: ctx.environment.activeVaultId ?? "" });
        // getOperation takes no vault, so the confined query has to come first: where it counts no
        // events, the run is reported as unknown, and not with its status from another vault. The
        // count decides and not the length of the page, which is also 0 for an offset past the
        // end.
        const found = page.totalCount > 0 ? store.getOperation(runId) : null;
        const operation = found && toOperationFacts(found);
        const events = page.events.map(toEventFacts);
        return { operation, ...page, events, summary: summarize(runId, operation, { ...page, offset }) };
      }
      const operation = store.getOperation(runId);
      const page = store.query(request);
      const events = includePayloads
        ? restorePayloads(page.events, blobReader)
        : page.events.map(stripPayload);
      return { operation, ...page, events, summary: summarize(runId, operation, { ...page, offset }) };
    },
  });
}

/**
 * Makes a copy whose data holds at most the error type, under one name whichever the publisher
 * used: { "kestrune.tool.error_type": "hitl-denied", … } becomes { errorType: "hitl-denied" }, and
 * data without an error becomes {}.
 */
function stripPayload(event: QueryEventDto): QueryEventDto {
  const errorType = errorTypeOfEvent(event.data);
  return { ...event, data: errorType ? { errorType } : {} };
}

interface PageOfEvents {
  readonly events: readonly unknown[];
  readonly offset: number;
  readonly totalCount: number;
  readonly hasMore: boolean;
}

function summarize(runId: string, operation: Operation | null, page: PageOfEvents): string {
  const { events, offset, totalCount, hasMore } = page;
  const run = `Run ${runId} ${operation?.status ?? "unknown"} (${totalCount} events)`;
  if (!hasMore && offset === 0) return run;
  // Offsets count from 0 and the events shown from 1, so one number is both the last event shown
  // and the next offset. With limit 2 on 3 events: "events 1 to 2, more with offset 2", then
  // "events 3 to 3".
  const next = offset + events.length;
  const shown = events.length > 0 ? `events ${offset + 1} to ${next}` : "no events from here on";
  return `${run}: ${shown}${hasMore ? `, more with offset ${next}` : ""}`;
}
