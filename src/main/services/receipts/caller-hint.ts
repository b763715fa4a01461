import type { ActionSurface } from "../../../../shared/actions/action-capabilities.ts";

/** Tells apart the callers that share a surface. */
export type InvocationContextHint = "compensation" | "scheduled-task";

/** Who asked for a receipt. */
export type CallerHint = "bridge" | "mcp-tool-adapter" | "renderer-ipc" | "scheduler" | "compensation-runner";

const BY_CONTEXT: Readonly<Record<InvocationContextHint, CallerHint>> = {
  compensation: "compensation-runner",
  "scheduled-task": "scheduler",
};

const BY_SURFACE: Readonly<Partial<Record<ActionSurface, CallerHint>>> = {
  mcp: "mcp-tool-adapter",
  "in-app": "renderer-ipc",
  internal: "scheduler",
};

export function resolveCallerHint(
  surface: ActionSurface | undefined,
  invocationContextHint: InvocationContextHint | undefined,
): CallerHint | undefined {
  if (invocationContextHint) return BY_CONTEXT[invocationContextHint];
  return surface && BY_SURFACE[surface];
}
