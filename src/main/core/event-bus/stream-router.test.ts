/*
 * Checks which bus events the router accepts, what record it sends for them and what it does when
 * nothing can receive one. A test builds an event through one helper, passes it to a router wired
 * to a recording window, then compares the recorded messages or the calls on a mock logger. The
 * logger factory is stubbed before the router is built, because the router fetches its logger
 * while it is being constructed.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { AgentEventType } from "../../../../shared/agent/agent-event-type.ts";
import { ExternalAgentEventType } from "../../../../shared/agent/external-agent-event-type.ts";
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";
import { type BusEvent, createBusEvent } from "./bus-event.ts";
import { StreamRouter } from "./stream-router.ts";
import { RecordingWindow } from "./testing/recording-window.ts";

/**
 * Fixes the timestamp at 5, so expected records can name it and the id derived from it. The
 * execution id is spread in only when one is given; otherwise no such key is added.
 */
function event(type: string, data: unknown = {}, executionId?: string): BusEvent {
  return {
    ...createBusEvent({ type, category: "SYSTEM", severity: "info", data }),
    timestamp: 5,
    ...(executionId && { executionId }),
  };
}

describe("StreamRouter", () => {
  const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  let main: RecordingWindow;
  let router: StreamRouter;

  beforeEach(() => {
    vi.spyOn(OTelLoggerFactory, "getLogger").mockReturnValue(log as never);
    main = new RecordingWindow();
    router = new StreamRouter(main);
  });
  // The logger's mocks outlive a single test, so their recorded calls are cleared here. Without
  // that, an expectation such as "called once" would also count calls from earlier tests.
  afterEach(() => {
    vi.unstubAllEnvs();
    vi.restoreAllMocks();
    vi.clearAllMocks();
  });

  // The rows cover the separate ways to a decision. "agent.tool.result" contains neither stream
  // marker and passes through the channel table, while "filesystem:stream:read" contains one and
  // is still refused for its prefix. "UPSTREAM_CHANGED" passes on the bare capitals, and a
  // streamId in the data of "garden:changed" counts for nothing.
  it.each([
    ["agent.tool.result", {}, true],
    ["garden:stream:opened", {}, true],
    ["filesystem:stream:read", {}, false],
    ["UPSTREAM_CHANGED", {}, true],
    ["garden:changed", { streamId: "s" }, false],
  ])("decides about %s by its type alone", (type, data, expected) => {
    expect(router.shouldRoute(event(type, data))).toBe(expected);
  });

  // A row holds a label, the published event, the expected channel and the fields expected beyond
  // the common ones. Some rows fix a precedence: the execution id inside an external event's refs
  // wins over "envelope" on the event itself, and finalText wins over an empty content. A tool
  // call without an id gets one from the timestamp, "tool-call:5". The function inside a tool's
  // result must not reach the window.
  it.each([
    [
      "text",
      event(AgentEventType.STREAM_CHUNK, { delta: "Hi", content: "Hi", seq: 0, partId: "p" }, "run"),
      "agent:stream-chunk",
      { token: "Hi", seq: 0, partId: "p" },
    ],
    [
      "the end of an answer",
      event(
        AgentEventType.STREAM_COMPLETE,
        { content: "", finalText: "Done", usage: { totalTokens: 3 } },
        "run",
      ),
      "agent:stream-complete",
      { finalContent: "Done", usage: { totalTokens: 3 } },
    ],
    [
      "a failure",
      event(AgentEventType.STREAM_ERROR, { error: new Error("Frost") }, "run"),
      "agent:stream-error",
      { error: { message: "Frost" } },
    ],
    [
      "a tool's result",
      event(
        "agent.tool.result",
        {
          "gen_ai.tool.name": "dig",
          "gen_ai.tool.call.id": "call",
          "gen_ai.tool.call.result": { depth: 2, again: () => {} },
          "kestrune.tool.success": false,
          "kestrune.tool.error_message": "Stone",
        },
        "run",
      ),
      "agent:tool-result",
      {
        toolName: "dig",
        toolCallId: "call",
        result: { depth: 2 },
        success: false,
        error: { message: "Stone" },
      },
    ],
    [
      "an external agent's text",
      event(ExternalAgentEventType.CONTENT_DELTA, { delta: "Hi", refs: { executionId: "run" } }, "envelope"),
      "agent:external-stream-chunk",
      { token: "Hi" },
    ],
    [
      "an external agent's nameless tool call",
      event(ExternalAgentEventType.TOOL_REQUESTED, { toolName: "dig", executionId: "run" }),
      "agent:stream-tool-call",
      { toolName: "dig", toolCallId: "tool-call:5" },
    ],
    [
      "an external agent's failed tool",
      event(ExternalAgentEventType.TOOL_COMPLETED, {
        executionId: "run",
        toolName: "dig",
        vendorCallId: "call",
        isError: true,
        error: "Stone",
        durationMs: 3,
      }),
      "agent:tool-result",
      { toolName: "dig", toolCallId: "call", success: false, error: { message: "Stone" }, durationMs: 3 },
    ],
    [
      "an external agent's failure",
      event(ExternalAgentEventType.TURN_FAILED, {
        metadata: { executionId: "run" },
        diagnosticCode: "external_auth_required",
        detail: "Sign in first",
        nextAction: "run_codex_login",
        recoverable: true,
      }),
      "agent:stream-error",
      {
        error: {
          message: "Sign in first",
          code: "external_auth_required",
          nextAction: "run_codex_login",
          retryable: true,
        },
      },
    ],
    ["a stream step of any other type", event("garden:stream:open", {}, "run"), "agent:stream-chunk", {}],
  ])("sends %s at once, as a flat record with the run's id", (_what, published, channel, fields) => {
    router.route(published);
    // The one-element array also proves that a single event gives exactly one message. The common
    // fields come first, so a row could override them; both ids are "run" throughout.
    expect(main.messages).toEqual([
      { channel, payload: { executionId: "run", taskId: "run", timestamp: 5, ...fields } },
    ]);
  });

  it("logs and loses what meets no window", () => {
    // The flag makes the window and its page both report that they are destroyed, yet the lookup
    // still returns the window. That is why the log entry has hasWindow true and hasPage false.
    main.isDestroyed = true;
    router.route(event("stream:chunk"));
    expect(main.messages).toEqual([]);
    expect(log.error).toHaveBeenCalledWith(expect.stringMatching(/^\[StreamRouter\] Main window not found/), {
      hasWindowManager: true,
      hasWindow: true,
      hasPage: false,
    });
    // Without a lookup there is nothing to ask for a window, which is logged as a warning and not
    // as an error.
    new StreamRouter().route(event("stream:chunk"));
    expect(log.warn).toHaveBeenCalledWith("[StreamRouter] No windowManager available");
  });

  it("logs each message only when asked to", () => {
    router.route(event("stream:chunk"));
    expect(log.debug).not.toHaveBeenCalled();
    // The variable is set after the router was built and after its first message, so this passes
    // only if the router reads it anew when it sends.
    vi.stubEnv("DEBUG_ROUTERS", "true");
    router.route(event("stream:chunk"));
    expect(log.debug).toHaveBeenCalledOnce();
  });
});
