import type { Tool } from "ai";
import type {
  ConcurrencyPolicy,
  SideEffectClass,
} from "../../../../../shared/actions/action-capabilities.ts";
import type { ActionRetryPolicy } from "../../action-registry/action-definition.ts";

/** What must be known about a tool before it runs. */
export interface ToolCapabilities {
  readonly sideEffectClass: SideEffectClass;
  readonly idempotent: boolean;
  readonly requiresApproval: boolean;
  readonly retryPolicy: ActionRetryPolicy;
  readonly timeoutMs: number;
  readonly concurrencyPolicy: ConcurrencyPolicy;
  /** The id of the tool that undoes this one. */
  readonly compensation?: string | undefined;
}

export interface ToolDefinition extends ToolCapabilities {
  readonly id: string;
  readonly description: string;
  readonly inputSchema: Tool["inputSchema"];
  execute(input: unknown): Promise<unknown>;
}

/** For tools of agents that are no actions of the application. So far, all are. */
export class ToolRegistry {
  readonly #definitions = new Map<string, ToolDefinition>();

  register(definition: ToolDefinition): void {
    this.#definitions.set(definition.id, definition);
  }

  get(toolId: string): ToolDefinition | undefined {
    return this.#definitions.get(toolId);
  }

  /** Unknown ids are left out. */
  resolve(toolIds: readonly string[]): Record<string, ToolDefinition> {
    const definitions = toolIds.map((toolId) => this.get(toolId)).filter((found) => found !== undefined);
    return Object.fromEntries(definitions.map((definition) => [definition.id, definition]));
  }

  getCapabilities(toolId: string): ToolCapabilities | undefined {
    const definition = this.get(toolId);
    if (!definition) return undefined;
    const { sideEffectClass, idempotent, requiresApproval, retryPolicy } = definition;
    const { timeoutMs, concurrencyPolicy, compensation } = definition;
    return {
      sideEffectClass,
      idempotent,
      requiresApproval,
      retryPolicy,
      timeoutMs,
      concurrencyPolicy,
      compensation,
    };
  }

  getAll(): ReadonlyMap<string, ToolDefinition> {
    return this.#definitions;
  }

  getIds(): string[] {
    return [...this.#definitions.keys()];
  }

  /** As a model is told about them. Whoever asked the model runs what it calls. */
  toModelTools(toolIds: readonly string[]): Record<string, Tool> {
    const tools = Object.values(this.resolve(toolIds));
    return Object.fromEntries(
      tools.map(({ id, description, inputSchema }) => [id, { description, inputSchema }]),
    );
  }
}
