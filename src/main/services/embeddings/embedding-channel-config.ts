import { z } from "zod";
import { EmbeddingEventType, EmbeddingIpcChannel } from "../../../../shared/channels/embeddings.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import { HybridSearchRequestSchema } from "../search/hybrid-search.ts";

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

export const ClusterEventEnvelopeSchema = z.object({ channel: z.string(), data: z.unknown() });

export const embeddingChannelConfig = buildChannelConfig((channels) =>
  channels
    .withCrossServiceEnabled(true)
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
      description: "Search a vault by words and by meaning",
    })
    .withDirectResponseChannel(EmbeddingIpcChannel.PUBLISH_CLUSTER_EVENT, {
      requestSchema: z.unknown(),
      responseSchema: z.object({ accepted: z.boolean() }),
      description: "Record how groups of search results are used",
    })
    .withDirectResponseChannel(EmbeddingIpcChannel.CHOOSE_SERVICE, {
      requestSchema: z.object({ service: z.enum(["gemini", "openai"]).nullable() }),
      responseSchema: z.object({ success: z.boolean() }),
      description: "Choose the service on the internet that texts are embedded with",
    }),
);
