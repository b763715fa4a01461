/*
 * Declares the request and answer channels for sessions, with a few shared schemas for counts,
 * times and ids. The session service derives its handler types from this configuration, so schemas
 * and handlers have to change together. It holds no event channels.
 */
import { z } from "zod";
import { SessionIpcChannel } from "../../../../shared/channels/sessions.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

/**
 * The largest page of history in one request; `offset` leads to the sessions beyond it.
 */
const MAX_PAGE = 1000;

/**
 * Whole numbers from 0 up.
 */
const count = z.int().nonnegative();
/**
 * Milliseconds since the epoch. Fractions pass, negative numbers do not.
 */
const time = z.number().nonnegative();
const id = z.string().min(1);

/**
 * Has the shape of `SearchSession`. An open session has a null `endedAt`, whereas a missing user
 * or missing metadata must be absent: null would be refused there, and `toSession` leaves those
 * keys out.
 */
const SessionSchema = z.object({
  id,
  startedAt: time,
  endedAt: time.nullable(),
  userId: z.string().optional(),
  sessionType: z.string(),
  metadata: z.record(z.string(), z.unknown()).optional(),
  totalSearches: count,
  totalActions: count,
});

/**
 * Ending an unknown session and extending one that is not current are regular answers with
 * `success` false, so `session` and `newEndTime` are optional. The current session is null, not
 * absent, when there is none, and asking for it takes no request schema.
 */
export const sessionChannelConfig = buildChannelConfig((channels) =>
  channels
    .withDirectResponseChannel(SessionIpcChannel.START_SESSION, {
      requestSchema: z.object({
        sessionType: z.string().optional(),
        userId: z.string().optional(),
        metadata: z.record(z.string(), z.unknown()).optional(),
      }),
      responseSchema: z.object({ session: SessionSchema }),
      description: "Start a search session",
    })
    .withDirectResponseChannel(SessionIpcChannel.END_SESSION, {
      requestSchema: z.object({ sessionId: id, reason: z.string().optional() }),
      responseSchema: z.object({ success: z.boolean(), session: SessionSchema.optional() }),
      description: "End a search session",
    })
    .withDirectResponseChannel(SessionIpcChannel.GET_CURRENT_SESSION, {
      responseSchema: z.object({ session: SessionSchema.nullable() }),
      description: "Get the current search session",
    })
    .withDirectResponseChannel(SessionIpcChannel.GET_SESSION_HISTORY, {
      requestSchema: z.object({
        limit: count.max(MAX_PAGE).optional(),
        offset: count.optional(),
        userId: z.string().optional(),
        startDate: time.optional(),
        endDate: time.optional(),
      }),
      responseSchema: z.object({ sessions: z.array(SessionSchema).readonly(), total: count }),
      description: "List search sessions",
    })
    .withDirectResponseChannel(SessionIpcChannel.GET_SESSION_STATS, {
      requestSchema: z.object({
        daysBack: z.number().nonnegative().optional(),
        userId: z.string().optional(),
      }),
      responseSchema: z.object({
        totalSessions: count,
        activeSessions: count,
        averageSessionDuration: z.number(),
        averageSearchesPerSession: z.number(),
        averageActionsPerSession: z.number(),
        sessionsByType: z.record(z.string(), count),
      }),
      description: "Count search sessions",
    })
    .withDirectResponseChannel(SessionIpcChannel.EXTEND_SESSION, {
      requestSchema: z.object({ sessionId: id, extendBy: z.number().nonnegative().optional() }),
      responseSchema: z.object({ success: z.boolean(), newEndTime: time.optional() }),
      description: "Keep a search session open for longer",
    }),
);
