/*
 * Builds a new FileSystemAPI at each call from the container's application context and shared file
 * system services, so both must be resolvable by then.
 */
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { FileSystemAPI } from "./file-system-api.ts";

/** Reaches files as the application itself. */
export function createSystemFileSystemAPI(): FileSystemAPI {
  const container = DIContainer.getInstance();
  const { appContext } = container.resolve(ServiceTokens.ContextInfra);
  return new FileSystemAPI(appContext, container.resolve(ServiceTokens.FileSystemInfra));
}
