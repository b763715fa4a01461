import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ActionDefinition } from "../action-registry/action-definition.ts";
import type { ActionRegistry } from "../action-registry/action-registry.ts";

export const GRAPH_DOMAIN = "graph";

/** All of them or none. */
export function registerGraphActions(
  registry: Pick<ActionRegistry, "deregisterDomain" | "register">,
  definitions: readonly ActionDefinition[],
  logger: Pick<NamedLogger, "info" | "warn">,
): void {
  try {
    for (const definition of definitions) registry.register(definition);
  } catch (refusal) {
    try {
      registry.deregisterDomain(GRAPH_DOMAIN);
    } catch (error) {
      logger.warn("Failed to roll back graph domain registration", { error: messageOf(error) });
    }
    throw refusal;
  }
  logger.info(`Registered ${definitions.length} graph domain actions`);
}
