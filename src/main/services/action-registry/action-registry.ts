import type { ZodType } from "zod";
import type { ExecutionContext } from "../../database/context/execution-context.ts";

export type ActionSurface = "in-app" | "mcp" | "cli" | "internal";
export type ActionTier = "free" | "pro";
export type ActionTrustLevel = "trusted" | "sandboxed" | "restricted";
export type SideEffectClass = "read" | "write" | "destructive";

export interface ActionDefinition<Input = unknown, Output = unknown> {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly domain: string;
  readonly inputSchema: ZodType<Input>;
  readonly outputSchema: ZodType<Output>;
  execute(input: Input): Promise<Output>;
  readonly hitl?: { readonly agent?: "required"; readonly plugin?: "required" };
  readonly vaultScoped?: boolean;
  readonly tags?: readonly string[];
  readonly longRunning?: boolean;
  readonly surfaces?: readonly ActionSurface[];
  readonly tier?: readonly ActionTier[];
  readonly sideEffectClass?: SideEffectClass;
  readonly trustLevel?: ActionTrustLevel;
  readonly timeoutMs?: number;
}

export type ActionResult =
  | { readonly success: true; readonly data: unknown }
  | { readonly success: false; readonly error?: { readonly message?: string } };

/** Holds every operation that people, agents and schedules can ask for. */
export interface ActionRegistry {
  register<Input, Output>(definition: ActionDefinition<Input, Output>): void;
  /** Gives the number of actions removed. */
  deregisterDomain(domain: string): number;
  invoke(
    actionId: string,
    payload: unknown,
    context: ExecutionContext,
    options?: { readonly surface?: ActionSurface; readonly invocationContextHint?: string },
  ): Promise<ActionResult>;
}
