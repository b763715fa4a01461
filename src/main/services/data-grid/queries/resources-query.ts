import type {
  UiFilter,
  UiPagination,
  UiQueryResult,
  UiSort,
} from "../../../../../shared/data-grid/ui-records.ts";
import type { UiResource } from "../../../../../shared/data-grid/ui-resource.ts";
import type { FileSystemAPI } from "../../../filesystem/api/file-system-api.ts";
import {
  buildDatastoreUri,
  buildEventMetadataUri,
  buildEventResourcesUri,
} from "../../../filesystem/paths/event-package-paths.ts";
import type { ResourceFolder, ResourceFolderRequest } from "./resources-folder.ts";

type Files = Pick<FileSystemAPI, "exists" | "listDirectoryDetailed" | "resolveToPhysicalPath">;

const DATASTORE_FIELD = "datastoreGuid";

/**
 * The files that a datastore's latest event has stored. This part finds their folder with the rights of whoever asks;
 * reading it is left to `listFolder`, since the folder may hold very many files.
 */
export async function executeResourcesQuery(
  files: Files,
  vaultId: string,
  filters: readonly UiFilter[],
  sorts: readonly UiSort[],
  pagination: UiPagination,
  listFolder: (request: ResourceFolderRequest) => Promise<UiQueryResult<UiResource>>,
): Promise<UiQueryResult<UiResource>> {
  const datastoreGuid = filters.find(({ field }) => field === DATASTORE_FIELD)?.value;
  const folder =
    typeof datastoreGuid === "string" && isFolderName(datastoreGuid)
      ? await findLatestFolder(files, vaultId, datastoreGuid)
      : undefined;
  if (!folder) return { rows: [], total: 0, hasMore: false };
  const others = filters.filter(({ field }) => field !== DATASTORE_FIELD);
  return listFolder({ folder, filters: others, sorts, pagination });
}

async function findLatestFolder(
  files: Files,
  vaultId: string,
  datastoreGuid: string,
): Promise<ResourceFolder | undefined> {
  try {
    const events = await files.listDirectoryDetailed(`${buildDatastoreUri(vaultId, datastoreGuid)}/events`);
    const sequences = events
      .filter(({ type, name }) => type === "directory" && /^\d+$/.test(name))
      .map(({ name }) => Number(name))
      .sort((one, other) => other - one);
    for (const eventSequence of sequences) {
      // An import that is still at work, or was interrupted, has stored only some of its files.
      if (!(await files.exists(buildEventMetadataUri(vaultId, datastoreGuid, eventSequence)))) continue;
      const uri = buildEventResourcesUri(vaultId, datastoreGuid, eventSequence);
      return { path: await files.resolveToPhysicalPath(uri), vaultId, datastoreGuid, eventSequence };
    }
    return undefined;
  } catch {
    // A datastore without packages has no such folder.
    return undefined;
  }
}

function isFolderName(guid: string): boolean {
  return /^[\w-]+$/.test(guid);
}
