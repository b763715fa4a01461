/*
 * Declares what the embedding service tells and what it can be asked, with the schemas of the
 * messages. The types that other code uses are inferred from these schemas, so a changed field
 * changes both at once. Events carry small notices, while the direct-response channels pair a
 * request with its answer. Most answers describe a state: whether work goes on, how much is
 * embedded, and what is in the way.
 */
import { z } from "zod";
import { EmbeddingEventType, EmbeddingIpcChannel } from "../../../../shared/channels/embeddings.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import { HybridSearchRequestSchema, type HybridSearchResponse } from "../search/hybrid-search.ts";
import { EMBEDDING_TROUBLES } from "./operation/embedding-trouble.ts";

/**
 * Accepts 0 and 12, but neither -1 nor 1.5.
 */
const count = z.int().nonnegative();

const EmbeddingStatusSchema = z.object({ state: z.enum(["running", "idle"]) });
export type EmbeddingStatus = z.infer<typeof EmbeddingStatusSchema>;

const EmbeddingStatsSchema = z.object({
  totalItems: count,
  readyItems: count,
  pendingItems: count,
  collections: count,
});
export type EmbeddingStats = z.infer<typeof EmbeddingStatsSchema>;

/** What came of having a model embed a sentence. */
const ModelTrialSchema = z.discriminatedUnion("ok", [
  z.object({ ok: z.literal(true), durationMs: z.number() }),
  z.object({ ok: z.literal(false), trouble: z.enum(EMBEDDING_TROUBLES) }),
]);
/**
 * Whoever reads it has to look at `ok` first: the duration exists after a success, the trouble
 * after a failure.
 */
export type ModelTrial = z.infer<typeof ModelTrialSchema>;

/**
 * A source is in one of these states at a time. The type below follows from the list, so a new
 * state is added here.
 */
const SourceStateSchema = z.enum(["embedded", "in-progress", "to-do", "failed", "left-out", "kept-from-ai"]);
export type EmbeddedSourceState = z.infer<typeof SourceStateSchema>;

/**
 * The fields are independent of each other as far as the schema goes. A null `model` can come with
 * a `localModelPath`, since the chosen file is kept while embedding is switched off.
 */
const EmbeddingCoverageSchema = z.object({
  /** What texts are embedded with now. Null while that is switched off. */
  model: z.object({ provider: z.enum(["gemini", "openai", "local-llama"]), name: z.string() }).nullable(),
  /** The chosen file, also while a service is used. */
  localModelPath: z.string().nullable(),
  /** What was in the way when it was last tried. */
  trouble: z.enum(EMBEDDING_TROUBLES).nullable(),
  /** Empty while it is switched off. */
  sources: z.array(z.object({ datastoreGuid: z.string(), state: SourceStateSchema })),
});
export type EmbeddingCoverage = z.infer<typeof EmbeddingCoverageSchema>;

/**
 * Checks that the channel is a string and lets `data` through as it is. Whoever reads the data has
 * to narrow its type first.
 */
export const ClusterEventEnvelopeSchema = z.object({ channel: z.string(), data: z.unknown() });

/**
 * `SEARCH_SENT` alone among the events names a renderer channel. `CHOOSE_SERVICE` takes the two
 * services on the internet or null, whereas `TRY_MODEL` also takes the local model and may carry a
 * key, which lets a key be tried along with the request. Where a schema is `z.custom` without a
 * check, the type holds for the compiler and nothing is compared at run time, so a handler can't
 * rely on the shape of such a message.
 */
export const embeddingChannelConfig = buildChannelConfig((channels) =>
  channels
    .withEventChannel(EmbeddingEventType.SERVICE_INITIALIZED, {
      priority: "low",
      description: "Embedding service initialized",
      schema: z.object({ timestamp: z.number() }),
    })
    .withEventChannel(EmbeddingEventType.MODEL_CHOSEN, {
      priority: "medium",
      description: "The user has chosen what texts are embedded with",
      schema: z.object({ timestamp: z.number() }),
    })
    .withEventChannel(EmbeddingEventType.SEARCH_SENT, {
      rendererChannel: EmbeddingEventType.SEARCH_SENT,
      priority: "medium",
      description: "A search goes to a service on the internet",
      schema: z.object({ provider: z.string() }),
    })
    .withDirectResponseChannel(EmbeddingIpcChannel.GET_STATUS, {
      responseSchema: EmbeddingStatusSchema,
      description: "Whether texts are being embedded",
    })
    .withDirectResponseChannel(EmbeddingIpcChannel.GET_STATS, {
      requestSchema: z.object({ vaultId: z.string() }),
      responseSchema: EmbeddingStatsSchema,
      description: "How much of a vault is embedded",
    })
    .withDirectResponseChannel(EmbeddingIpcChannel.HYBRID_SEARCH, {
      requestSchema: HybridSearchRequestSchema,
      responseSchema: z.custom<HybridSearchResponse>(),
      description: "Search a vault by words and by meaning",
    })
    .withDirectResponseChannel(EmbeddingIpcChannel.PUBLISH_CLUSTER_EVENT, {
      requestSchema: z.custom<{ channel: string; data: object }>(),
      responseSchema: z.object({ accepted: z.boolean() }),
      description: "Record how groups of search results are used",
    })
    .withDirectResponseChannel(EmbeddingIpcChannel.CHOOSE_SERVICE, {
      requestSchema: z.object({ service: z.enum(["gemini", "openai"]).nullable() }),
      responseSchema: z.object({ success: z.boolean() }),
      description: "Choose the service on the internet that texts are embedded with",
    })
    .withDirectResponseChannel(EmbeddingIpcChannel.GET_COVERAGE, {
      requestSchema: z.object({ vaultId: z.string() }),
      responseSchema: EmbeddingCoverageSchema,
      description: "How much of each source is embedded, and why the rest isn't",
    })
    .withDirectResponseChannel(EmbeddingIpcChannel.TRY_MODEL, {
      requestSchema: z.object({
        model: z.enum(["gemini", "openai", "local-llama"]),
        apiKey: z.string().min(1).max(16_384).optional(),
      }),
      responseSchema: ModelTrialSchema,
      description: "Have a model embed a sentence",
    })
    .withDirectResponseChannel(EmbeddingIpcChannel.INCLUDE_SOURCE, {
      requestSchema: z.object({ vaultId: z.string(), datastoreGuid: z.string(), isIncluded: z.boolean() }),
      responseSchema: z.object({ success: z.boolean() }),
      description: "Have a source embedded, or left out for good",
    }),
);
