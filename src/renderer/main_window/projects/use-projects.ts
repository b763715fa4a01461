/*
 * Offers the projects of the vault in two views of a single query. `useList` fetches those of
 * every status under one key, and each hook brings a selector that shapes the answer. Both views
 * therefore read the same cached list and are renewed together.
 */
import { useQuery } from "@tanstack/react-query";
import { ProjectEntity, ProjectIpcChannel } from "../../../../shared/channels/projects.ts";
import type { ProjectResponse } from "../../../../shared/projects/project-record.ts";
import type { ListProjectsRequest } from "../../../../shared/projects/project-requests.ts";
import { ask } from "../bridge/ask.ts";
import { compareNames } from "../formats/compare-names.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";

/** The projects of the vault, the archived ones too, the most recently edited first. */
export const useProjects = () => useList(selectAll);

/** Those that are worked on, by name. */
export const useActiveProjects = () => useList(selectActive);

/**
 * Kept outside of the hooks because a new function on each render would make the query select
 * again each time. It adds no order, so the answer has to come sorted.
 */
const selectAll = (projects: readonly ProjectResponse[]) => projects;
const selectActive = (projects: readonly ProjectResponse[]) =>
  projects
    .filter(({ status }) => status === "active")
    .toSorted((one, other) => compareNames(one.name, other.name));

function useList(select: typeof selectAll) {
  const { id: vaultId } = useVault();
  const request: ListProjectsRequest = { vaultId, status: "all" };
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, ProjectEntity.PROJECTS],
    queryFn: async () => (await ask(ProjectIpcChannel.LIST, request)).projects,
    select,
  });
}
