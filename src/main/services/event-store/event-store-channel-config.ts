/*
 * Ties four channels of the event store to the schemas of their requests and answers, gathered by
 * buildChannelConfig into one configuration. The two lookups by correlation have their request
 * schemas here; finding events and comparing runs use those of the modules that define them.
 */
import { z } from "zod";
import { EventStoreIpcChannel } from "../../../../shared/channels/event-store.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import { DiffRunsRequestSchema, RunDiffResultSchema } from "../observability/comparison/diff-runs.ts";
import {
  OperationSchema,
  QueryEventDtoSchema,
  QueryEventsRequestSchema,
  QueryEventsResponseSchema,
} from "./event-records.ts";

/**
 * An empty id is refused. One that fits no operation is an ordinary request, for which the answer
 * may hold null.
 */
export const GetOperationRequestSchema = z.object({ correlationId: z.string().min(1) });
/**
 * Here an id that fits nothing can be answered with an empty list, as the array has no least
 * length.
 */
export const GetEventsByCorrelationRequestSchema = z.object({ correlationId: z.string().min(1) });

export const eventStoreChannelConfig = buildChannelConfig((channels) =>
  channels
    .withDirectResponseChannel(EventStoreIpcChannel.EVENTSTORE_QUERY_EVENTS, {
      requestSchema: QueryEventsRequestSchema,
      responseSchema: QueryEventsResponseSchema,
      description: "Find stored events",
    })
    .withDirectResponseChannel(EventStoreIpcChannel.EVENTSTORE_GET_OPERATION, {
      requestSchema: GetOperationRequestSchema,
      responseSchema: z.object({ operation: OperationSchema.nullable() }),
      description: "Get one operation",
    })
    .withDirectResponseChannel(EventStoreIpcChannel.EVENTSTORE_GET_EVENTS_BY_CORRELATION, {
      requestSchema: GetEventsByCorrelationRequestSchema,
      responseSchema: z.object({ events: z.array(QueryEventDtoSchema) }),
      description: "Get the events of one operation",
    })
    .withDirectResponseChannel(EventStoreIpcChannel.EVENTSTORE_DIFF_RUNS, {
      requestSchema: DiffRunsRequestSchema,
      responseSchema: RunDiffResultSchema,
      description: "Compare two runs",
    }),
);
