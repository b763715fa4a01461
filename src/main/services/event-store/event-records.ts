/*
 * Describes with Zod what can be asked about stored events and what is answered, and derives the
 * types of requests and answers from the same schemas, so that check and type can't drift apart.
 * Events go out with their JSON parsed into records, while an operation keeps its column names and
 * its `data` as text.
 */
import { z } from "zod";

const MAX_PAGE_EVENTS = 1_000;

/**
 * A number counts as milliseconds since the Unix epoch once compileFilter passes it to Date;
 * "1970-01-01T00:00:03Z" becomes 3000 there.
 */
const MomentSchema = z.union([
  z.number(),
  z.string().refine((text) => !Number.isNaN(Date.parse(text)), "Not a date and time"),
]);

/** How an agent's run was meant: "live" is an ordinary one. */
export const RunModeSchema = z.string().min(1);

/** Which events are wanted: those that meet every given condition. */
export const QueryEventsRequestSchema = z.object({
  source: z.string().optional(),
  type: z.union([z.string(), z.array(z.string()).readonly()]).optional(),
  correlationId: z.string().optional(),
  executionId: z.string().optional(),
  runId: z.string().optional(),
  threadId: z.string().optional(),
  actionId: z.string().optional(),
  runMode: RunModeSchema.optional(),
  agentVersion: z.string().optional(),
  timeRange: z.object({ from: MomentSchema.optional(), to: MomentSchema.optional() }).optional(),
  /** Whether a tool found nothing. */
  empty: z.boolean().optional(),
  limit: z.int().min(1).max(MAX_PAGE_EVENTS).optional(),
  offset: z.int().min(0).optional(),
});

/**
 * The timestamp has to end in Z, since Zod accepts no offset such as +02:00 here without a further
 * option.
 */
export const QueryEventDtoSchema = z.object({
  seq: z.int(),
  type: z.string(),
  source: z.string(),
  correlationId: z.string().nullable(),
  timestamp: z.iso.datetime(),
  refs: z.record(z.string(), z.unknown()),
  data: z.record(z.string(), z.unknown()),
  summary: z.string().nullable(),
});

export const OperationSchema = z.object({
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

/**
 * `totalCount` counts all matches and not the page: 15 events at offset 40 of 55 leave `hasMore`
 * false.
 */
export const QueryEventsResponseSchema = z.object({
  events: z.array(QueryEventDtoSchema),
  totalCount: z.int(),
  hasMore: z.boolean(),
});

export type QueryEventsRequest = z.infer<typeof QueryEventsRequestSchema>;
export type QueryEventDto = z.infer<typeof QueryEventDtoSchema>;
export type QueryEventsResponse = z.infer<typeof QueryEventsResponseSchema>;
