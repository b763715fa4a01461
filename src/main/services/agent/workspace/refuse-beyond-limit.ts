/*
 * Lets a byte count through up to and including a positive limit, and throws read_too_large beyond
 * it.
 */
import { AgentWorkspaceError } from "./agent-workspace-error.ts";

/** Zero stands for no limit. */
export function refuseBeyondLimit(byteCount: number, maxBytes: number): void {
  if (maxBytes <= 0 || byteCount <= maxBytes) return;
  throw new AgentWorkspaceError("read_too_large", `Workspace file exceeds ${maxBytes} byte read limit`);
}
