import { DIContainer } from "./di-container.ts";
import type { ServiceToken } from "./service-token.ts";

/** A service that may come later than the caller, or never. */
export function findService<Service>(token: ServiceToken<Service>): Service | undefined {
  const container = DIContainer.getInstance();
  return container.hasBinding(token) ? container.resolve(token) : undefined;
}
