import { CollectionIpcChannel } from "../../../../shared/channels/collections.ts";
import { BlockStackIpcChannel } from "../../../../shared/channels/data-grid.ts";
import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import type { CollectionListing } from "../../../../shared/collections/collection-results.ts";
import type { GetBlocksByIdsResponse } from "../../../../shared/data-grid/data-grid-requests.ts";
import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import { ask } from "../bridge/ask.ts";
import { notify } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { findFirst } from "../queries/find-first.ts";
import { placeOfBlock, placeOfDatastore } from "../reading/place-of-block.ts";
import { switchVault } from "../vaults/switch-vault.ts";
import { parseResourceLink, type ResourceLink } from "./resource-link.ts";
import { hrefTo } from "./route.ts";

interface VaultAnswer {
  readonly vault: VaultInfo | null;
}

/** Shows what a link of our scheme names, in its vault. */
export async function openResource(uri: string): Promise<void> {
  try {
    const link = parseResourceLink(uri);
    const vault = link && (await findVault(link.vaultId));
    if (vault && !vault.isOpen && !(await switchVault(vault))) return;
    const place = vault && (await findPlace(link, vault.id));
    if (place) window.location.hash = place;
    else notify("warning", "The link leads to something that is not in your vault any more.");
  } catch (error) {
    notify("error", `The link could not be opened. ${explainBriefly(error)}`);
  }
}

/** The vault that is open, unless the link names another. */
async function findVault(id?: string): Promise<(VaultInfo & { isOpen: boolean }) | null> {
  const open = await ask<VaultAnswer>(VaultIpcChannel.GET_ACTIVE_VAULT);
  const isOpen = !id || open.vault?.id === id;
  const { vault } = isOpen ? open : await ask<VaultAnswer>(VaultIpcChannel.GET_VAULT_INFO, { vaultId: id });
  return vault && { ...vault, isOpen };
}

async function findPlace({ type, by, id }: ResourceLink, database: string): Promise<string | null> {
  if (type === "thread") return hrefTo(`/ask/${encodeURIComponent(id)}`);
  if (type === "block" && by === "uid") {
    const request = { database, ids: [id] };
    const { data } = await ask<GetBlocksByIdsResponse>(BlockStackIpcChannel.GET_BLOCKS_BY_IDS, request);
    return data[0] ? placeOfBlock(data[0]) : null;
  }
  const filter =
    by === "id"
      ? { field: "_id", operator: "eq", value: Number(id) }
      : { field: "guid", operator: "eq", value: id };
  if (type === "block") {
    const block = await findFirst(database, "blocks", [filter]);
    return block ? placeOfBlock(block) : null;
  }
  if (type === "collection") {
    const request = { vaultId: database };
    const { collections } = await ask<CollectionListing>(CollectionIpcChannel.LIST, request);
    const found = collections.find((each) => (by === "id" ? String(each._id) : each.guid) === id);
    return found ? hrefTo(`/collections/${found._id}`) : null;
  }
  if (type !== "datastore") return null;
  const datastore = await findFirst(database, "datastores", [filter]);
  return datastore ? placeOfDatastore(datastore._id) : null;
}
