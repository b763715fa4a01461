import { DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import { ProjectIpcChannel } from "../../../../shared/channels/projects.ts";
import type {
  DataGridQueryRequest,
  DataGridQueryResponse,
} from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import type { ProjectResponse } from "../../../../shared/projects/project-record.ts";
import type { ScopeSummary } from "../../../../shared/projects/scope-preview.ts";
import { ask, askToDo } from "../bridge/ask.ts";
import type { MenuItem } from "../primitives/menu.tsx";
import { packThese } from "./package-request.ts";

/** More never fit, since each has a passage at least. */
const MOST_ENTRIES = 1001;

/** What the project covers, with its own documents: the latest comes first. */
export const packProject = (vaultId: string, { _id, name }: ProjectResponse): MenuItem =>
  packThese({ what: `“${name}”`, readUids: () => readCovered(vaultId, _id) }, name);

async function readCovered(vaultId: string, projectId: number): Promise<readonly string[]> {
  const request = { vaultId, projectId };
  const { summary } = await askToDo<{ success: true; summary: ScopeSummary }>(
    ProjectIpcChannel.GET_SCOPE_SUMMARY,
    request,
  );
  const query: DataGridQueryRequest = {
    ...{ database: vaultId, entity: "blocks" },
    filters: [
      { field: "datastoreId", operator: "in", value: summary.datastoreIds },
      { field: "isEntry", operator: "eq", value: true },
    ],
    sorts: [{ field: "editedTime", direction: "desc" }],
    pagination: { limit: MOST_ENTRIES, offset: 0 },
  };
  const { data } = await ask<DataGridQueryResponse<UiBlock>>(DataGridIpcChannel.QUERY, query);
  return data.map(({ sourceUid }) => sourceUid);
}
