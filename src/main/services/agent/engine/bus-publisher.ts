/*
 * Publishes the engine's events on the bus and stamps each with the run mode and the versions of
 * the agent concerned. `publish` asks `resolveVersionInfo`, which looks the agent up in the
 * registry and computes its versions once per agent object. Events without a known agent share one
 * set of fallback versions, so `refs` is present on every event.
 */
import type { AgentEventType } from "../../../../../shared/agent/agent-event-type.ts";
import { isRecord } from "../../../../../shared/values.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { AgentRegistry } from "../agents/agent-registry.ts";
import type { ResolvedAgent } from "../agents/resolved-agent.ts";
import { agentEventMetadata } from "../events/agent-event-metadata.ts";
import { type AgentVersionInfo, computeAgentVersionInfo } from "../events/agent-version-info.ts";
import { digestOf } from "../memory/digest.ts";
import type { EnginePublisher } from "./engine-publisher.ts";
import { stableShape } from "./stable-shape.ts";

export interface BusPublisherParts {
  readonly eventBus: Pick<CentralEventBus, "publish">;
  readonly registry: Pick<AgentRegistry, "getAgent">;
  /** "live" for ordinary use. */
  readonly runMode: string;
}

/** Publishes what the engine tells, with the versions that it worked with. */
export class BusPublisher implements EnginePublisher {
  readonly #parts: BusPublisherParts;
  // An agent whose settings change is read anew, and is another object then.
  readonly #versionInfoByAgent = new WeakMap<ResolvedAgent, AgentVersionInfo>();
  /**
   * Computed on first need and then kept, as it depends on no agent.
   */
  #fallbackVersionInfo: AgentVersionInfo | undefined;

  constructor(parts: BusPublisherParts) {
    this.#parts = parts;
  }

  publish(type: AgentEventType, data: unknown, agentId?: string): void {
    const refs = { runMode: this.#parts.runMode, ...this.resolveVersionInfo(agentId) };
    // `refs` is written last and replaces a field of that name in the data. Anything that is not a
    // record is wrapped: `[1, 2]` becomes `{ value: [1, 2], refs }`.
    this.#parts.eventBus.publish(
      createBusEvent({
        type,
        category: "SYSTEM",
        severity: "info",
        metadata: agentEventMetadata(type),
        data: isRecord(data) ? { ...data, refs } : { value: data, refs },
      }),
    );
  }

  resolveVersionInfo(agentId?: string): AgentVersionInfo {
    // The registry is asked on every call, so a changed agent is noticed at the next event. An
    // unknown id is treated like a missing one.
    const agent = agentId === undefined ? undefined : this.#parts.registry.getAgent(agentId);
    if (!agent) {
      // `toolsetVersion` follows the spread to replace the one computed from the empty list, which
      // keeps "no agent" distinct from an agent without tools.
      this.#fallbackVersionInfo ??= {
        ...computeAgentVersionInfo({
          agentVersion: "engine",
          systemPrompt: "engine:no-agent-resolved",
          tools: [],
        }),
        toolsetVersion: digestOf("engine:no-tools"),
      };
      return this.#fallbackVersionInfo;
    }
    // The key is the object itself, not its id: an agent altered in place would keep its former
    // versions. Entries do not keep replaced agents in memory.
    const known = this.#versionInfoByAgent.get(agent);
    if (known) return known;
    const computed = computeVersionInfoFromAgent(agent);
    this.#versionInfoByAgent.set(agent, computed);
    return computed;
  }
}

function computeVersionInfoFromAgent({ config, tools }: ResolvedAgent): AgentVersionInfo {
  // With `updatedAt` 5 the agent version is "5". The description is part of each tool's shape, so
  // rewording it changes the toolset version even if the schema stays the same.
  return computeAgentVersionInfo({
    agentVersion: String(config.updatedAt),
    systemPrompt: config.instructions,
    tools: Object.values(tools).map(({ id, description, inputSchema: parameters }) => ({
      id,
      schemaHash: stableShape({ id, description, parameters }),
    })),
  });
}
