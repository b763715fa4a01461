import { z } from "zod";
import { ExternalAgentEventType } from "../../../../shared/agent/external-agent-event-type.ts";
import {
  ExternalAgentIpcChannel,
  ExternalAgentRendererChannel,
} from "../../../../shared/channels/external-agent.ts";
import type { ActiveExternalTurn } from "../../../../shared/external-agent/active-external-turn.ts";
import {
  CancelTurnSchema,
  ExternalConsentRequestSchema,
  ExternalTurnAcknowledgmentSchema,
  ExternalTurnStartRequestSchema,
  InstanceRequestSchema,
  ListInstancesSchema,
} from "../../../../shared/external-agent/external-agent-requests.ts";
import type { ExternalRuntimeStatus } from "../../../../shared/external-agent/external-runtime-status.ts";
import {
  type ProviderInstance,
  ProviderInstanceInputSchema,
} from "../../../../shared/external-agent/provider-instance.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import type { ConsentReceipt } from "./consent/consent-receipt.ts";

export const externalAgentChannelConfig = buildChannelConfig((channels) =>
  channels
    .withEventChannel(ExternalAgentEventType.CONTENT_DELTA, {
      batching: false,
      priority: "high",
      description: "Live external agent content delta routed by StreamRouter",
    })
    .withEventChannel(ExternalAgentEventType.TURN_STARTED, {
      rendererChannel: ExternalAgentRendererChannel.TURN_STARTED,
      batching: false,
      description: "An external runtime has begun to answer",
    })
    .withEventChannel(ExternalAgentEventType.RUNTIME_PROBED, {
      rendererChannel: ExternalAgentRendererChannel.RUNTIME_STATUS,
      batching: false,
      description: "External runtime probe result",
    })
    .withDirectResponseChannel(ExternalAgentIpcChannel.LIST_INSTANCES, {
      description: "List configured external agent runtime instances",
      requestSchema: ListInstancesSchema,
      responseSchema: z.custom<readonly ProviderInstance[]>(),
    })
    .withDirectResponseChannel(ExternalAgentIpcChannel.UPSERT_INSTANCE, {
      description: "Create or update an external agent runtime instance",
      requestSchema: ProviderInstanceInputSchema,
      responseSchema: z.custom<ProviderInstance>(),
    })
    .withDirectResponseChannel(ExternalAgentIpcChannel.PROBE_INSTANCE, {
      description: "Probe an external agent runtime instance",
      requestSchema: InstanceRequestSchema,
      responseSchema: z.custom<ExternalRuntimeStatus>(),
    })
    .withDirectResponseChannel(ExternalAgentIpcChannel.GET_STATUS, {
      description: "Get cached external agent runtime status",
      requestSchema: InstanceRequestSchema,
      responseSchema: z.custom<ExternalRuntimeStatus>(),
    })
    .withAsyncResponseChannel(ExternalAgentIpcChannel.START_TURN, {
      description: "Start an external agent runtime turn",
      requestSchema: ExternalTurnStartRequestSchema,
      acknowledgmentSchema: ExternalTurnAcknowledgmentSchema,
      asyncEvents: [
        ExternalAgentEventType.TURN_STARTED,
        ExternalAgentEventType.CONTENT_DELTA,
        ExternalAgentEventType.TOOL_REQUESTED,
        ExternalAgentEventType.TOOL_COMPLETED,
        ExternalAgentEventType.TURN_COMPLETED,
        ExternalAgentEventType.TURN_FAILED,
        ExternalAgentEventType.TURN_CANCELLED,
      ],
    })
    .withDirectResponseChannel(ExternalAgentIpcChannel.CANCEL_TURN, {
      description: "Cancel an external agent runtime turn",
      requestSchema: CancelTurnSchema,
      responseSchema: z.object({ cancelled: z.boolean() }),
    })
    .withDirectResponseChannel(ExternalAgentIpcChannel.LIST_ACTIVE_TURNS, {
      description: "List the turns that external agent runtimes are answering",
      responseSchema: z.custom<ActiveExternalTurn[]>(),
    })
    .withDirectResponseChannel(ExternalAgentIpcChannel.RECORD_CONSENT, {
      description: "Record external agent data-egress consent",
      requestSchema: ExternalConsentRequestSchema,
      responseSchema: z.object({ granted: z.boolean() }),
    })
    .withDirectResponseChannel(ExternalAgentIpcChannel.REVOKE_CONSENT, {
      description: "Revoke external agent data-egress consent",
      requestSchema: ExternalConsentRequestSchema,
      responseSchema: z.object({ revoked: z.boolean() }),
    })
    .withDirectResponseChannel(ExternalAgentIpcChannel.LIST_CONSENTS, {
      description: "List external agent data-egress consent receipts",
      responseSchema: z.custom<readonly ConsentReceipt[]>(),
    }),
);
