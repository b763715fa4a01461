/*
 * Builds a DatabaseAPI from the application's context and the shared infrastructure, both taken
 * from the container, so the two services must be registered before the call.
 */
import { DIContainer } from "../core/container/di-container.ts";
import { ServiceTokens } from "../core/container/service-tokens.ts";
import { DatabaseAPI } from "./database-api.ts";

/** Reaches databases as the application itself. */
export function createSystemDatabaseAPI(): DatabaseAPI {
  const container = DIContainer.getInstance();
  const { appContext } = container.resolve(ServiceTokens.ContextInfra);
  return new DatabaseAPI(appContext, container.resolve(ServiceTokens.DatabaseInfra));
}
