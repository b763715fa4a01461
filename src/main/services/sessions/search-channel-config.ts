/*
 * Declares the channels over which searches are tracked, listed and forgotten, with schemas for
 * requests and answers put together from a few small ones. Tracking events go out to the renderer
 * as broadcasts on one shared channel. The search service derives the types of its handlers from
 * this configuration, so a changed schema changes what those handlers must accept and return. The
 * widget channels at the end carry a description but no schema.
 */
import { z } from "zod";
import {
  SearchEventType,
  SearchIpcChannel,
  SearchRendererChannel,
  WidgetIpcChannel,
} from "../../../../shared/channels/sessions.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import type { ChannelPriority } from "../../interfaces/SubSystem/channel-config/subsystem-channel-config.ts";

/**
 * The largest limit a request may carry: 1000 passes, 1001 is refused.
 */
const MAX_LISTED = 1000;

/**
 * An empty text is not an id.
 */
const id = z.string().min(1);
/**
 * Whole numbers from 0 up; 1.5 and -1 are refused.
 */
const count = z.int().nonnegative();
/**
 * 0 is valid here, but the service treats it like a missing limit and uses its default.
 */
const limit = count.max(MAX_LISTED).optional();
/**
 * Fractions of a day pass, unlike with counts. For 0 the service uses its default number of days.
 */
const daysBack = z.number().nonnegative().optional();
/**
 * May be empty, unlike an `id`. The queries for recent and popular searches take an empty one as
 * no vault.
 */
const vaultId = z.string().optional();
/**
 * Admits nothing but success, since failures leave through the service's `fail` and not in this
 * shape.
 */
const succeeded = z.object({ success: z.literal(true) });

/**
 * In a request the id is left out when there is none; null is refused. Recorded searches have it
 * the other way round.
 */
const SearchContextSchema = z.object({ type: z.string(), id: z.string().optional() });
const PopularSearchSchema = z.object({ query: z.string(), count });
/**
 * The context id is null, not absent, when a search has none, because it comes straight from a
 * database column.
 */
const RecentSearchSchema = z.object({
  query: z.string(),
  context: z.object({ type: z.string(), id: z.string().nullable() }),
  timestamp: z.number(),
});

/**
 * A null session gathers the searches that belong to none. The readonly list fits the readonly
 * arrays of the record type.
 */
const EarlierSearchesSchema = z.object({
  sessionId: id.nullable(),
  searches: z.array(RecentSearchSchema).readonly(),
});

/**
 * The three tracking events differ only in priority and description. Without `as const` the
 * routing mode would widen to a plain string and no longer be a literal type.
 */
const update = (priority: ChannelPriority, description: string) => ({
  rendererChannel: SearchRendererChannel.SEARCH_UPDATES,
  routingMode: "broadcast" as const,
  batching: true,
  priority,
  description,
});

/**
 * Where searches are forgotten, a missing `sessionId` and a null one mean different things:
 * missing reaches into all sessions, null only takes searches without one. That is why the field
 * is both nullable and optional, and why `vaultId` is the required `id` there and not the optional
 * one. Clearing the cache accepts any request, as its handler reads nothing from it.
 */
export const searchChannelConfig = buildChannelConfig((channels) =>
  channels
    .withEventChannel(SearchEventType.SEARCH_TRACKED, update("medium", "Search query tracked"))
    .withEventChannel(SearchEventType.CLICK_TRACKED, update("medium", "Search click tracked"))
    .withEventChannel(SearchEventType.SUCCESS_TRACKED, update("low", "Search success signal tracked"))
    .withDirectResponseChannel(SearchIpcChannel.TRACK_SEARCH, {
      description: "Track a search query",
      requestSchema: z.object({
        query: z.string(),
        sessionId: id.optional(),
        context: SearchContextSchema.optional(),
        vaultId,
      }),
      responseSchema: z.object({
        searchId: id,
        cached: z.boolean(),
        results: z.array(z.unknown()).readonly().optional(),
      }),
    })
    .withDirectResponseChannel(SearchIpcChannel.TRACK_CLICK, {
      description: "Track a result click",
      requestSchema: z.object({ searchId: id, resultId: id, resultType: z.string(), position: count }),
      responseSchema: succeeded,
    })
    .withDirectResponseChannel(SearchIpcChannel.TRACK_SUCCESS, {
      description: "Track a success signal",
      requestSchema: z.object({ searchId: id, signal: id, confidence: z.number().min(0).max(1).optional() }),
      responseSchema: succeeded,
    })
    .withDirectResponseChannel(SearchIpcChannel.GET_RECENT_SEARCHES, {
      description: "Get recent searches",
      requestSchema: z.object({ limit, vaultId }),
      responseSchema: z.object({ searches: z.array(RecentSearchSchema) }),
    })
    .withDirectResponseChannel(SearchIpcChannel.GET_POPULAR_SEARCHES, {
      description: "Get popular searches",
      requestSchema: z.object({ limit, daysBack, vaultId }),
      responseSchema: z.object({ searches: z.array(PopularSearchSchema) }),
    })
    .withDirectResponseChannel(SearchIpcChannel.GET_INSIGHTS, {
      description: "Get search insights",
      requestSchema: z.object({ daysBack }),
      responseSchema: z.object({
        successRate: z.number(),
        deadEndQueries: z.array(z.string()).readonly(),
        popularSearches: z.array(PopularSearchSchema).readonly(),
        similarQueries: z.array(z.string()).readonly(),
        suggestions: z.array(z.string()).readonly(),
        totalSearches: count,
        topQueries: z.array(PopularSearchSchema).readonly(),
      }),
    })
    .withDirectResponseChannel(SearchIpcChannel.CLEAR_CACHE, {
      description: "Clear expired cache entries",
      requestSchema: z.unknown(),
      responseSchema: z.object({ cleared: count }),
    })
    .withDirectResponseChannel(SearchIpcChannel.GET_EARLIER_SEARCHES, {
      description: "Get the earlier searches in a vault by session",
      requestSchema: z.object({ vaultId: id, limit }),
      responseSchema: z.object({ sessions: z.array(EarlierSearchesSchema) }),
    })
    .withDirectResponseChannel(SearchIpcChannel.FORGET_SEARCHES, {
      description: "Forget a search, those of a session, or all in a vault",
      requestSchema: z.object({
        vaultId: id,
        query: z.string().optional(),
        sessionId: id.nullable().optional(),
      }),
      responseSchema: z.object({ forgotten: count }),
    })
    .withDirectResponseChannel(WidgetIpcChannel.GET_TIMELINE, { description: "Get timeline widget data" })
    .withDirectResponseChannel(WidgetIpcChannel.GET_DATASTORE_ROOT, {
      description: "Get datastore root widget data",
    })
    .withDirectResponseChannel(WidgetIpcChannel.GET_DATASTORE_FOCUS, {
      description: "Get datastore focus widget data",
    })
    .withDirectResponseChannel(WidgetIpcChannel.GET_BLOCK_DATE_RANGE, { description: "Get block date range" })
    .withDirectResponseChannel(WidgetIpcChannel.GET_FOCUS, { description: "Get focus widget data" })
    .withDirectResponseChannel(WidgetIpcChannel.DB_SEARCH, { description: "Database search widget" }),
);
