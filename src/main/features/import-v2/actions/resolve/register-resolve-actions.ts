import type { ActionRegistry } from "../../../../services/action-registry/action-registry.ts";
import type { ContextRateLimiter } from "./context-rate-limiter.ts";
import {
  buildResolveFileAction,
  buildResolveFilePathAction,
  buildResolveResourceBytesAction,
  type ResolveServices,
} from "./resolve-actions.ts";

/** These share their domains with actions of other subsystems. */
export const RESOLVE_ACTION_IDS = ["block.resolveFile", "block.resolveFilePath", "resource.resolveBytes"];

export function registerResolveActions(registry: ActionRegistry, rateLimiter: ContextRateLimiter): void {
  let services: Promise<ResolveServices> | undefined;
  const loadServices = () => {
    services ??= import("./resolve-services.ts").then(({ createResolveServices }) =>
      createResolveServices(rateLimiter),
    );
    return services;
  };
  registry.register(buildResolveFileAction(loadServices));
  registry.register(buildResolveFilePathAction(loadServices));
  registry.register(buildResolveResourceBytesAction(loadServices));
}
