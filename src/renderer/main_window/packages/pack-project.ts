import { DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import { ProjectIpcChannel } from "../../../../shared/channels/projects.ts";
import type {
  DataGridQueryRequest,
  DataGridQueryResponse,
} from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import type { UiFilter } from "../../../../shared/data-grid/ui-records.ts";
import type { ProjectResponse } from "../../../../shared/projects/project-record.ts";
import type { ScopeSummary } from "../../../../shared/projects/scope-preview.ts";
import { ask, askToDo } from "../bridge/ask.ts";
import { activeVaultId } from "../queries/vaults.ts";
import { packEntries } from "./package-request.ts";

/** More never fit, since each has a passage at least. */
const MOST_ENTRIES = 1001;

/** Its own documents, then what it covers of the sources: the latest comes first. */
export const packProject = (project: ProjectResponse): void =>
  packEntries({ what: `“${project.name}”`, readUids: () => readCovered(project) }, project.name);

async function readCovered({
  _id: projectId,
  embeddedDatastoreId,
}: ProjectResponse): Promise<readonly string[]> {
  const vaultId = activeVaultId();
  const request = { vaultId, projectId };
  const { summary } = await askToDo<{ success: true; summary: ScopeSummary }>(
    ProjectIpcChannel.GET_SCOPE_SUMMARY,
    request,
  );
  const paragraphs = await readLatest(vaultId, [
    { field: "datastoreId", operator: "eq", value: embeddedDatastoreId },
    { field: "container", operator: "isNotNull" },
  ]);
  // Those in which nothing is written yet are left out.
  const written = paragraphs.filter(({ content }) => content.trim() !== "");
  const documents = new Set(written.map(({ idPath, sourceUid }) => idPath[0] ?? sourceUid));
  const entries = await readLatest(vaultId, [
    { field: "datastoreId", operator: "in", value: summary.datastoreIds },
    { field: "isEntry", operator: "eq", value: true },
  ]);
  return [...documents, ...entries.map(({ sourceUid }) => sourceUid)];
}

async function readLatest(database: string, filters: UiFilter[]): Promise<readonly UiBlock[]> {
  const request: DataGridQueryRequest = {
    ...{ database, entity: "blocks", filters },
    sorts: [{ field: "editedTime", direction: "desc" }],
    pagination: { limit: MOST_ENTRIES, offset: 0 },
  };
  return (await ask<DataGridQueryResponse<UiBlock>>(DataGridIpcChannel.QUERY, request)).data;
}
