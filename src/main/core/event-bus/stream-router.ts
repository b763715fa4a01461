/*
 * Passes the steps of a streamed answer from the event bus to the main window, one message per
 * event and without buffering. An event's type alone decides whether it is wanted and which
 * channel it takes; the payload is then shaped for that channel. Sending comes last and looks the
 * window up afresh for each message, so a window that appears later receives the events that
 * follow. Events that meet no usable window are logged and dropped, not kept for later.
 */
import { AgentEventType } from "../../../../shared/agent/agent-event-type.ts";
import { AgentRunEventType } from "../../../../shared/agent/agent-run-event-type.ts";
import { ExternalAgentEventType } from "../../../../shared/agent/external-agent-event-type.ts";
import { OlderEventType } from "../../../../shared/channels/older-events.ts";
import { type StreamPayload, StreamRendererChannel } from "../../../../shared/channels/stream.ts";
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";
import type { BusEvent } from "./bus-event.ts";
import type { EventRouter } from "./event-router.ts";
import { toStreamPayload } from "./stream-router-payload.ts";
import type { WindowLookup } from "./window-lookup.ts";

/**
 * An entry does two jobs: it admits the type in shouldRoute and names its channel in route. Types
 * such as "agent.tool.result", which carry no stream marker, would be refused without their entry.
 * Several sources share a channel, so the window receives an external agent's tool request on the
 * same channel as the built-in agent's tool call.
 */
const CHANNELS: ReadonlyMap<string, StreamRendererChannel> = new Map<string, StreamRendererChannel>([
  [OlderEventType.STREAM_STARTED, StreamRendererChannel.ORCHESTRATION_STARTED],
  [OlderEventType.STREAM_CHUNK, StreamRendererChannel.ORCHESTRATION_TOKEN],
  [OlderEventType.STREAM_COMPLETED, StreamRendererChannel.ORCHESTRATION_COMPLETE],
  [OlderEventType.STREAM_ERROR, StreamRendererChannel.ORCHESTRATION_ERROR],
  [AgentEventType.STREAM_CHUNK, StreamRendererChannel.AGENT_CHUNK],
  [AgentEventType.STREAM_COMPLETE, StreamRendererChannel.AGENT_COMPLETE],
  [AgentEventType.STREAM_ERROR, StreamRendererChannel.AGENT_ERROR],
  [AgentEventType.STREAM_ABORTED, StreamRendererChannel.AGENT_ABORTED],
  [AgentEventType.STREAM_TOOL_CALL, StreamRendererChannel.AGENT_TOOL_CALL],
  [AgentEventType.STREAM_REASONING, StreamRendererChannel.AGENT_REASONING],
  [AgentRunEventType.TOOL_RESULT, StreamRendererChannel.AGENT_TOOL_RESULT],
  [ExternalAgentEventType.CONTENT_DELTA, StreamRendererChannel.EXTERNAL_AGENT_CHUNK],
  [ExternalAgentEventType.TOOL_REQUESTED, StreamRendererChannel.AGENT_TOOL_CALL],
  [ExternalAgentEventType.TOOL_COMPLETED, StreamRendererChannel.AGENT_TOOL_RESULT],
  [ExternalAgentEventType.TURN_COMPLETED, StreamRendererChannel.AGENT_COMPLETE],
  [ExternalAgentEventType.TURN_FAILED, StreamRendererChannel.AGENT_ERROR],
  [ExternalAgentEventType.TURN_CANCELLED, StreamRendererChannel.AGENT_ABORTED],
]);

/** Sends every step of a model's answer to the main window at once; without a window it is lost. */
export class StreamRouter implements EventRouter {
  readonly routerName = "StreamRouter";
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.event-bus.stream-router");
  readonly #windowManager: WindowLookup | undefined;

  constructor(windowManager?: WindowLookup) {
    this.#windowManager = windowManager;
  }

  shouldRoute({ type }: BusEvent): boolean {
    // Streams of file contents are no part of an answer.
    if (type.startsWith("filesystem:")) return false;
    // The match is case-sensitive: lower-case "stream" needs its colon, capitals don't. The file
    // system check has to come first, because "filesystem:stream:read" would pass here.
    return CHANNELS.has(type) || type.includes("stream:") || type.includes("STREAM");
  }

  /**
   * Doesn't ask shouldRoute again, so the caller must have done so. A type that passed by its name
   * alone, such as "garden:stream:open", has no entry and goes out as an agent chunk.
   */
  route(event: BusEvent): void {
    const channel = CHANNELS.get(event.type) ?? StreamRendererChannel.AGENT_CHUNK;
    this.#send(channel, toStreamPayload(event, channel));
  }

  #send(channel: StreamRendererChannel, payload: StreamPayload): void {
    if (!this.#windowManager) {
      this.#logger.warn("[StreamRouter] No windowManager available");
      return;
    }
    const window = this.#windowManager.getWindow("main");
    // The window is tested before its page, since the page is reached through it. Because this is
    // a constant, TypeScript also takes window as defined after the early return below.
    const hasPage = window !== undefined && !window.isDestroyed() && !window.page.isDestroyed();
    if (!hasPage) {
      this.#logger.error("[StreamRouter] Main window not found or has no page", {
        hasWindowManager: true,
        hasWindow: window !== undefined,
        hasPage,
      });
      return;
    }
    window.page.send(channel, payload);
    // Read after each send, so logging can be switched while the process runs; any value but
    // "true" leaves it off. The entry tells which kinds of content were present, not the content
    // itself.
    if (process.env.DEBUG_ROUTERS !== "true") return;
    this.#logger.debug(`[StreamRouter] Sent to channel '${channel}'`, {
      taskId: payload.taskId,
      hasToken: Boolean(payload.token),
      hasFinalContent: Boolean(payload.finalContent),
      hasError: Boolean(payload.error),
    });
  }
}
