/*
 * Checks two things that version information rests on: what the publisher attaches to events, and
 * how a tool is turned into comparable text. The first test swaps the agent behind a fake registry
 * and watches the versions change; the second calls `stableShape` directly with awkward input.
 */
import { expect, it } from "vitest";
import { AgentEventType } from "../../../../../shared/agent/agent-event-type.ts";
import type { BusEvent } from "../../../core/event-bus/bus-event.ts";
import type { ResolvedAgent } from "../agents/resolved-agent.ts";
import { BusPublisher } from "./bus-publisher.ts";
import { stableShape } from "./stable-shape.ts";

/**
 * `updatedAt` stays at 5 throughout, so differing prompt or toolset versions must stem from the
 * instructions or the tool description. Each call also makes a new object, which the publisher's
 * cache does not know yet.
 */
const agentWith = (instructions: string, description = "Finds things") =>
  ({
    config: { updatedAt: 5, instructions },
    tools: { find: { id: "find", description, inputSchema: { type: "object" } } },
  }) as unknown as ResolvedAgent;

it("tells with every event which versions have been at work, and the window what it shows", () => {
  const events: BusEvent[] = [];
  let agent = agentWith("Help.");
  const publisher = new BusPublisher({
    eventBus: { publish: (event) => void events.push(event) },
    runMode: "live",
    registry: { getAgent: (id) => (id === "ada" ? agent : undefined) },
  });
  publisher.publish(AgentEventType.THREAD_UPDATED, { threadId: "thread-1" }, "ada");
  // Covers two fallbacks at once: an array is wrapped as `value`, and an agent the registry does
  // not find gets the engine's versions.
  publisher.publish(AgentEventType.STEP_STARTED, [1, 2], "unknown");
  const rendererChannel = AgentEventType.THREAD_UPDATED;
  const refs = { runMode: "live", ...publisher.resolveVersionInfo("ada") };
  expect(events).toMatchObject([
    {
      metadata: { source: "agent", rendererChannel, requiresRouting: true },
      data: { threadId: "thread-1", refs },
    },
    { metadata: { source: "agent" }, data: { value: [1, 2], refs: { agentVersion: "engine" } } },
  ]);
  // The match above tolerates extra keys; this one proves that no renderer channel is set for a
  // started step.
  expect(events[1]?.metadata).toEqual({ source: "agent" });

  const former = publisher.resolveVersionInfo("ada");
  agent = agentWith("Help at once.");
  expect(publisher.resolveVersionInfo("ada").promptVersion).not.toBe(former.promptVersion);
  // The instructions are back to the first ones, so the tool description is all that differs from
  // `former`.
  agent = agentWith("Help.", "Finds everything");
  expect(publisher.resolveVersionInfo("ada").toolsetVersion).not.toBe(former.toolsetVersion);
});

it("describes a tool by what makes it another one", () => {
  const circular: Record<string, unknown> = {};
  circular.self = circular;
  const description = () => "Finds things";
  // A function as description is left out, and circular parameters give way to a fixed marker
  // instead of throwing.
  expect(stableShape({ id: "find", description, parameters: circular })).toBe(
    '{"id":"find","parameters":"[unserializable-parameters]"}',
  );
  // Of such parameters just `_def` counts: `other` and the function inside vanish. The keys come
  // out sorted, although `trustLevel` was given first.
  const parameters = { _def: { type: "object", check: () => true }, other: 1 };
  expect(stableShape({ trustLevel: "trusted", parameters, id: "find" })).toBe(
    JSON.stringify({ id: "find", parameters: '{"type":"object"}', trustLevel: "trusted" }),
  );
});
