/*
 * Reads a project's documents through a cached query, and creates, renames and deletes them by
 * requests over channels. Each change awaits its request and then invalidates the key that the
 * hook reads, so the list is fetched anew and not patched by hand. A request that fails rejects
 * before the invalidation, and the caller gets the error.
 */
import { useQuery } from "@tanstack/react-query";
import { ProjectEntity, ProjectIpcChannel } from "../../../../../shared/channels/projects.ts";
import type { DocumentView } from "../../../../../shared/projects/project-documents.ts";
import type { OfProject } from "../../../../../shared/projects/project-requests.ts";
import { ask } from "../../bridge/ask.ts";
import { queryClient } from "../../queries/query-client.ts";
import { QueryFamily } from "../../queries/query-family.ts";

const keyOf = ({ vaultId, projectId }: OfProject) =>
  [QueryFamily.CONTENT, vaultId, ProjectEntity.BLOCKS, projectId] as const;

/** The documents of a project, the one that each project has first. */
export const useDocuments = (project: OfProject) =>
  useQuery({
    queryKey: keyOf(project),
    queryFn: async () => (await ask(ProjectIpcChannel.LIST_DOCUMENT_VIEWS, project)).views,
  });

export async function createDocument(project: OfProject, name: string): Promise<DocumentView> {
  const channel = ProjectIpcChannel.CREATE_DOCUMENT_VIEW;
  const { view } = await ask(channel, { ...project, name });
  await refetch(project);
  return view;
}

export async function renameDocument(project: OfProject, { id: viewId }: DocumentView, name: string) {
  await ask(ProjectIpcChannel.RENAME_DOCUMENT_VIEW, { ...project, viewId, name });
  await refetch(project);
}

export async function deleteDocument(project: OfProject, { id: viewId }: DocumentView) {
  await ask(ProjectIpcChannel.DELETE_DOCUMENT_VIEW, { ...project, viewId });
  await refetch(project);
}

/**
 * The promise settles once the queries in use have fetched again, so a caller that awaited a
 * change goes on with the new list.
 */
const refetch = (project: OfProject): Promise<void> =>
  queryClient.invalidateQueries({ queryKey: keyOf(project) });
