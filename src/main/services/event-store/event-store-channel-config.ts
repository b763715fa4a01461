import { z } from "zod";
import { EventStoreIpcChannel } from "../../../../shared/channels/event-store.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import { QueryEventDtoSchema, QueryEventsRequestSchema, QueryEventsResponseSchema } from "./event-records.ts";

export const GetOperationRequestSchema = z.object({ correlationId: z.string().min(1) });
export const GetEventsByCorrelationRequestSchema = z.object({ correlationId: z.string().min(1) });

const OperationSchema = z.object({
  correlation: z.string(),
  type: z.string(),
  status: z.string(),
  actor: z.string().nullable(),
  interface: z.string().nullable(),
  vault_id: z.string().nullable(),
  started_at: z.number().nullable(),
  completed_at: z.number().nullable(),
  duration_ms: z.number().nullable(),
  summary: z.string().nullable(),
  event_count: z.int(),
  data: z.string().nullable(),
});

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
    }),
);
