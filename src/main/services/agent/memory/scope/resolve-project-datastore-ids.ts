/*
 * Resolves a project's id to the datastores that it covers and that are open to the AI, as a
 * sorted list without duplicates, and throws where the project cannot be resolved.
 */
import { findService } from "../../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../../core/container/service-tokens.ts";
import { normalizeScopeIdList } from "./scope-params.ts";

/** What a project covers now: its own documents and whatever its rules name. */
export async function resolveProjectDatastoreIds(
  vaultId: string,
  projectId: string,
  purpose: "project scope lock" | "project scope" = "project scope lock",
): Promise<string[]> {
  // Number would turn an empty text into 0 and "1e3" into 1000, so anything but digits is refused
  // before the lookup.
  if (!/^\d+$/.test(projectId)) {
    throw new Error(`Cannot resolve ${purpose} for invalid projectId ${projectId}`);
  }
  const projects = findService(ServiceTokens.ProjectSubsystem);
  if (!projects) throw new Error(`Cannot resolve ${purpose}: ProjectSubsystem not available`);
  const resolved = await projects.getService().resolveProjectScope(vaultId, Number(projectId));
  if (!resolved.success) {
    throw new Error(`Project scope resolution failed for project ${projectId}: ${resolved.error}`);
  }
  const { embeddedDatastoreId, datastoreIds } = resolved.scope;
  return normalizeScopeIdList([embeddedDatastoreId, ...datastoreIds]);
}
