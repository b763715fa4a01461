import { setImmediate as nextTurn } from "node:timers/promises";
import type { ActionRegistry } from "../../../action-registry/action-registry.ts";
import { toProviderToolName } from "../provider-tool-name.ts";
import { describeAction } from "./tool-catalog-entry.ts";

const TURN_MS = 8;

/** An action is described once, which takes its time. Whatever else the application does goes on meanwhile. */
export async function describeActionsInTurns(
  registry: Pick<ActionRegistry, "discover" | "getDefinition">,
): Promise<void> {
  let turnEndsAt = performance.now() + TURN_MS;
  for (const { id, agentExposable } of registry.discover({ surfaces: ["in-app"] })) {
    const action = agentExposable ? registry.getDefinition(id) : undefined;
    const providerName = toProviderToolName(id);
    try {
      if (action && providerName) describeAction(action, providerName);
    } catch {
      // Whoever makes a tool of it says why that can't be done.
    }
    if (performance.now() < turnEndsAt) continue;
    await nextTurn();
    turnEndsAt = performance.now() + TURN_MS;
  }
}
