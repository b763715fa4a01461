import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";

/** For whom the window's request is carried out. */
export async function getExecutionContext(contextType: unknown): Promise<ExecutionContext> {
  const { contextService, appContext } = DIContainer.getInstance().resolve(ServiceTokens.ContextInfra);
  switch (contextType) {
    case "user":
      return contextService.getActiveUserContext();
    case "app":
      return appContext;
    case "agent":
    case "plugin":
      throw new Error("Agent and plugin contexts not yet implemented");
    default:
      throw new Error(`Unknown context type: ${contextType}`);
  }
}
