import type { ContextPersistence } from "./context-persistence.ts";
import type { ExecutionContext } from "./execution-context.ts";
import type { ExecutionContextService } from "./execution-context-service.ts";

/** Through which everybody reaches the contexts of actors. There is one in the process. */
export interface ContextInfrastructure {
  readonly contextService: ExecutionContextService;
  readonly persistence: ContextPersistence;
  readonly appContext: ExecutionContext;
}
