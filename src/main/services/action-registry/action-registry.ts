import type { ZodType } from "zod";
import type { ExecutionContext } from "../../database/context/execution-context.ts";

export type ActionSurface = "in-app" | "mcp" | "cli" | "internal";
export type ActionTier = "free" | "pro";
export type ActionTrustLevel = "trusted" | "sandboxed" | "restricted";
export type SideEffectClass = "read" | "write" | "destructive";

/** Who asks for an action, and how. */
export interface ActionInvocationContext {
  readonly ctx: ExecutionContext;
  readonly surface?: ActionSurface;
  readonly abortSignal?: AbortSignal;
}

/** What people are shown before they allow an action. */
export interface ApprovalPayload {
  readonly action: string;
  readonly summary: string;
  readonly affects: string;
  readonly inputSummary: readonly { readonly label: string; readonly value: string }[];
}

export interface ActionDefinition<Input = unknown, Output = unknown> {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly domain: string;
  readonly inputSchema: ZodType<Input>;
  readonly outputSchema: ZodType<Output>;
  execute(input: Input, invocation: ActionInvocationContext): Promise<Output>;
  buildApprovalPayload?(
    input: Input,
    invocation: ActionInvocationContext,
  ): ApprovalPayload | Promise<ApprovalPayload>;
  readonly hitl?: { readonly agent?: "required"; readonly plugin?: "required" };
  readonly vaultScoped?: boolean;
  readonly tags?: readonly string[];
  readonly idempotent?: boolean;
  readonly longRunning?: boolean;
  readonly surfaces?: readonly ActionSurface[];
  readonly agentExposable?: boolean;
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
