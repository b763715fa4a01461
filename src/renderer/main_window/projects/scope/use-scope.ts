/*
 * Reads a project's scope from the main part in two queries, one for the rules and one for the
 * summary of what they cover. Both keys extend the same beginning, which lets `refetchScope` make
 * them stale together.
 */
import { useQuery } from "@tanstack/react-query";
import { ProjectEntity, ProjectIpcChannel } from "../../../../../shared/channels/projects.ts";
import type { ListScopeRulesRequest } from "../../../../../shared/projects/project-requests.ts";
import { ask } from "../../bridge/ask.ts";
import { queryClient } from "../../queries/query-client.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";

/**
 * A beginning, not a whole key: each query adds its own last element.
 */
const keyOf = (vaultId: string, projectId: number) => [
  QueryFamily.CONTENT,
  vaultId,
  ProjectEntity.SCOPE_RULES,
  projectId,
];

/** What was chosen for a project. */
export function useScopeRules(projectId: number) {
  const { id: vaultId } = useVault();
  const request: ListScopeRulesRequest = { vaultId, projectId, sampleLimit: 0 };
  return useQuery({
    queryKey: [...keyOf(vaultId, projectId), "rules"],
    queryFn: async () => (await ask(ProjectIpcChannel.LIST_SCOPE_RULES, request)).rules,
  });
}

/** What the project covers right now. */
export function useScopeSummary(projectId: number) {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [...keyOf(vaultId, projectId), "summary"],
    queryFn: async () => {
      const { summary } = await ask(ProjectIpcChannel.GET_SCOPE_SUMMARY, { vaultId, projectId });
      return summary;
    },
  });
}

/**
 * Settles once the queries in use have been fetched again; the others are only marked stale. The
 * vault's id is passed in, so this can be called outside of components.
 */
export const refetchScope = (vaultId: string, projectId: number): Promise<void> =>
  queryClient.invalidateQueries({ queryKey: keyOf(vaultId, projectId) });
