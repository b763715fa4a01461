import { BlockStackIpcChannel, DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import type {
  DataGridQueryRequest,
  DataGridQueryResponse,
  GetBlocksByIdsResponse,
} from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import { ask, askToDo } from "../bridge/ask.ts";
import { notify } from "../notifications/notify.ts";
import { explainProblem } from "../problems/explain-problem.ts";
import { placeOfBlock, placeOfDatastore } from "../reading/place-of-block.ts";
import { parseResourceLink, type ResourceLink } from "./resource-link.ts";

/** Shows what a link of our scheme names, in its vault. */
export async function openResource(uri: string): Promise<void> {
  try {
    const link = parseResourceLink(uri);
    const place = link && (await findPlace(link, await activateVault(link.vaultId)));
    if (place) window.location.hash = place;
    else notify("warning", "The link leads to something that is not in your vault any more.");
  } catch (error) {
    notify("error", `The link could not be opened. ${explainProblem(error).reason}`);
  }
}

async function activateVault(vaultId: string | undefined): Promise<string> {
  const { vault } = await ask<{ vault: VaultInfo | null }>(VaultIpcChannel.GET_ACTIVE_VAULT);
  if (!vaultId || vault?.id === vaultId) return vault?.id ?? "";
  await askToDo(VaultIpcChannel.SET_ACTIVE_VAULT, { vaultId });
  return vaultId;
}

async function findPlace({ type, by, id }: ResourceLink, database: string): Promise<string | null> {
  if (type === "block" && by === "uid") {
    const request = { database, ids: [id] };
    const { data } = await ask<GetBlocksByIdsResponse>(BlockStackIpcChannel.GET_BLOCKS_BY_IDS, request);
    return data[0] ? placeOfBlock(data[0]) : null;
  }
  if (type === "block") {
    const block = await findRow<UiBlock>(database, "blocks", "_id", Number(id));
    return block && placeOfBlock(block);
  }
  if (type !== "datastore") return null;
  const datastore =
    by === "id"
      ? await findRow<UiDatastore>(database, "datastores", "_id", Number(id))
      : await findRow<UiDatastore>(database, "datastores", "guid", id);
  return datastore && placeOfDatastore(datastore._id);
}

async function findRow<Row>(
  database: string,
  entity: string,
  field: string,
  value: string | number,
): Promise<Row | null> {
  const request: DataGridQueryRequest = {
    database,
    entity,
    filters: [{ field, operator: "eq", value }],
    sorts: [],
    pagination: { limit: 1, offset: 0 },
  };
  const { data } = await ask<DataGridQueryResponse<Row>>(DataGridIpcChannel.QUERY, request);
  return data[0] ?? null;
}
