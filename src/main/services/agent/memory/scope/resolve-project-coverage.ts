import { findService } from "../../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../../core/container/service-tokens.ts";
import { normalizeScopeIdList } from "./scope-params.ts";

/** What a project covers now: its own documents and whatever its rules name. */
export interface ProjectCoverage {
  /** Also what is closed to the AI. */
  readonly datastoreIds: readonly string[];
  /** The others of them. */
  readonly openDatastoreIds: readonly string[];
  /** The rules that take in sources, also later ones. */
  readonly sourceRules: readonly { readonly id: string; readonly datastoreIds: readonly string[] }[];
  /** The saved searches, whose finds belong to the project too. */
  readonly searchRuleIds: readonly string[];
}

export async function resolveProjectCoverage(
  vaultId: string,
  projectId: string,
  purpose: "project scope lock" | "project scope" = "project scope lock",
): Promise<ProjectCoverage> {
  if (!/^\d+$/.test(projectId)) {
    throw new Error(`Cannot resolve ${purpose} for invalid projectId ${projectId}`);
  }
  const projects = findService(ServiceTokens.ProjectSubsystem);
  if (!projects) throw new Error(`Cannot resolve ${purpose}: ProjectSubsystem not available`);
  const resolved = await projects.getService().resolveProjectScope(vaultId, Number(projectId));
  if (!resolved.success) {
    throw new Error(`Project scope resolution failed for project ${projectId}: ${resolved.error}`);
  }
  const { embeddedDatastoreId, datastoreIds, includingRules } = resolved.scope;
  const [searches = [], sources = []] = [true, false].map((isSearch) =>
    includingRules.filter(({ ruleType }) => (ruleType === "saved_search") === isSearch),
  );
  return {
    datastoreIds: normalizeScopeIdList([
      embeddedDatastoreId,
      ...datastoreIds,
      ...sources.flatMap((rule) => rule.datastoreIds),
    ]),
    openDatastoreIds: normalizeScopeIdList([embeddedDatastoreId, ...datastoreIds]),
    sourceRules: sources.map((rule) => ({
      id: String(rule.id),
      datastoreIds: normalizeScopeIdList(rule.datastoreIds),
    })),
    searchRuleIds: searches.map(({ id }) => String(id)),
  };
}
