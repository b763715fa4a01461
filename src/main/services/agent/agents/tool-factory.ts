/*
 * Makes tools from an id or a description and, where there are policies, has them judge each
 * execution first. A definition goes through create to a private maker chosen by its type; the
 * finished tool is then returned as it is or in a guarded copy.
 */
import type { PolicyEngine } from "../policy/policy-engine.ts";
import type { PolicyCheckContext } from "../policy/tool-security-policy.ts";
import type { AgentTool, ToolCallOptions } from "./resolved-agent.ts";

/** A tool's id, or a description of the tool. */
export type ToolDefinition =
  string | { readonly type: string; readonly id: string; readonly description?: string };

type SystemTools = Readonly<Record<string, () => Promise<AgentTool>>>;

const NO_INPUT = { type: "object", properties: {} };

/** Makes the tools that an agent names itself. What the application can do reaches agents as actions instead. */
export class ToolFactory {
  readonly #policies: Pick<PolicyEngine, "evaluate"> | undefined;
  readonly #systemTools: ReadonlyMap<string, () => Promise<AgentTool>>;

  constructor(policies?: Pick<PolicyEngine, "evaluate">, systemTools: SystemTools = {}) {
    this.#policies = policies;
    // A Map finds only the ids that were passed in, so that an id such as "toString" does not hit
    // an inherited member of an object.
    this.#systemTools = new Map(Object.entries(systemTools));
  }

  getSystemToolIds(): string[] {
    return [...this.#systemTools.keys()];
  }

  /** With policies, each call of the tool must first pass them. */
  async create(definition: ToolDefinition): Promise<AgentTool> {
    const tool = await this.#make(definition);
    const policies = this.#policies;
    if (!policies) return tool;
    return {
      ...tool,
      // The original's execute is called on the original tool, so that a "this" inside it still
      // means that tool. A policy check that rejects also keeps the tool from running.
      execute: async (input, options) => {
        // Policies see {} for null or undefined, while the tool itself gets the input unchanged.
        const { allowed, reason } = await policies.evaluate(tool.id, input ?? {}, describeCall(options));
        if (!allowed) throw new Error(`[Security Policy Violation] Tool execution blocked: ${reason}`);
        return tool.execute(input, options);
      },
    };
  }

  #make(definition: ToolDefinition): Promise<AgentTool> | AgentTool {
    // A bare string means a system tool; it differs from the described form only in the wording of
    // the error.
    if (typeof definition === "string") return this.#makeSystemTool(definition, "Tool not found");
    const { type, id, description = "" } = definition;
    if (type === "system") return this.#makeSystemTool(id, "System tool not found");
    if (type !== "custom") throw new Error(`Tool type not supported: ${type}`);
    return { id, description, inputSchema: NO_INPUT, execute: async () => ({ status: "Not implemented" }) };
  }

  #makeSystemTool(id: string, complaint: string): Promise<AgentTool> {
    const make = this.#systemTools.get(id);
    if (!make) throw new Error(`${complaint}: ${id}`);
    // Nothing is cached here: each create calls the tool's maker again.
    return make();
  }
}

function describeCall({ executionId, requestContext }: ToolCallOptions = {}): PolicyCheckContext {
  const read = <Key extends keyof PolicyCheckContext>(key: Key) =>
    requestContext?.get(key) as PolicyCheckContext[Key];
  // The request context's executionId wins over the one in the options. If the context has none
  // and the options say "run-1", the policies see "run-1". Without a context the other fields are
  // undefined.
  return {
    executionId: read("executionId") ?? executionId,
    agentId: read("agentId"),
    trustLevel: read("trustLevel"),
    allowedVaults: read("allowedVaults"),
    actorType: read("actorType"),
  };
}
