import { cleanupTempDatabases } from "./cleanup-temp-databases.ts";
import { HandlerRegistry } from "./handler-registry.ts";
import { processDocument } from "./process-document.ts";
import { showToast } from "./show-toast.ts";

let registry: HandlerRegistry | undefined;

/** The one of this process, for code that knows no more of a handler than its name. */
export function getHandlerRegistry(): HandlerRegistry {
  if (registry) return registry;
  registry = new HandlerRegistry();
  registry.register(cleanupTempDatabases);
  registry.register(processDocument);
  registry.register(showToast);
  return registry;
}
