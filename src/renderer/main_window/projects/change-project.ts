import { ProjectEntity, ProjectIpcChannel } from "../../../../shared/channels/projects.ts";
import type { ProjectResponse } from "../../../../shared/projects/project-record.ts";
import type {
  CreateProjectRequest,
  UpdateProjectRequest,
} from "../../../../shared/projects/project-requests.ts";
import { ask } from "../bridge/ask.ts";
import { notify } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";

export async function createProject(vaultId: string, name: string): Promise<ProjectResponse> {
  const request: CreateProjectRequest = { vaultId, name };
  const { project } = await ask(ProjectIpcChannel.CREATE, request);
  await refetchProjects(vaultId);
  return project;
}

export async function changeProject(
  vaultId: string,
  { _id: projectId }: ProjectResponse,
  changes: Pick<UpdateProjectRequest, "name" | "description">,
): Promise<void> {
  await ask(ProjectIpcChannel.UPDATE, { vaultId, projectId, ...changes });
  await refetchProjects(vaultId);
}

export async function deleteProject(vaultId: string, { _id: projectId, name }: ProjectResponse) {
  await ask(ProjectIpcChannel.DELETE, { vaultId, projectId, confirmationName: name });
  await refetchProjects(vaultId);
}

/** At once, since it can be undone. */
export async function archiveProject(vaultId: string, project: ProjectResponse): Promise<void> {
  await setStatus(vaultId, project, ProjectIpcChannel.ARCHIVE, {
    done: `“${project.name}” is archived, with all that is in it.`,
    action: { label: "Undo", run: () => void unarchiveProject(vaultId, project) },
  });
}

export async function unarchiveProject(vaultId: string, project: ProjectResponse): Promise<void> {
  await setStatus(vaultId, project, ProjectIpcChannel.UNARCHIVE, {
    done: `“${project.name}” is among your projects again.`,
  });
}

async function setStatus(
  vaultId: string,
  { _id: projectId, name }: ProjectResponse,
  channel: (typeof ProjectIpcChannel)["ARCHIVE" | "UNARCHIVE"],
  { done, action }: { readonly done: string; readonly action?: { label: string; run: () => void } },
): Promise<void> {
  try {
    await ask(channel, { vaultId, projectId });
    await refetchProjects(vaultId);
    notify("success", done, action && { action });
  } catch (error) {
    notify("error", `“${name}” was not changed. ${explainBriefly(error)}`);
  }
}

const refetchProjects = (vaultId: string): Promise<void> =>
  queryClient.invalidateQueries({ queryKey: [QueryFamily.CONTENT, vaultId, ProjectEntity.PROJECTS] });
