/*
 * Declares the four channels on which a window can ask about a conversation. They share one
 * request schema, and the type of this configuration also tells ThreadObservabilitySubsystem which
 * answer belongs to which channel.
 */
import { z } from "zod";
import { ObservabilityIpcChannel } from "../../../../shared/channels/observability.ts";
import type { ThreadDashboard } from "../../../../shared/observability/thread-dashboard.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

/**
 * An empty threadId fails the schema, as does a missing one.
 */
const requestSchema = z.object({ threadId: z.string().min(1) });

/**
 * z.custom without a check accepts any value, so the dashboard's response schema gives a
 * compile-time type but no validation at run time.
 */
export const threadObservabilityChannelConfig = buildChannelConfig((channels) =>
  channels
    .withDirectResponseChannel(ObservabilityIpcChannel.QUICK_STATS, {
      requestSchema,
      description: "Get the most important figures of a conversation",
    })
    .withDirectResponseChannel(ObservabilityIpcChannel.DASHBOARD, {
      requestSchema,
      responseSchema: z.custom<ThreadDashboard>(),
      description: "Get all figures of a conversation",
    })
    .withDirectResponseChannel(ObservabilityIpcChannel.CITATION_MAP, {
      requestSchema,
      description: "Get the sources of a conversation's latest answer",
    })
    .withDirectResponseChannel(ObservabilityIpcChannel.ACTIVITY_FEED, {
      requestSchema,
      description: "Get all that was said and done in a conversation",
    }),
);
