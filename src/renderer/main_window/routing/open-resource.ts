import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import { parseResourceUri } from "../../../../shared/resource-uri.ts";
import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import { ask } from "../bridge/ask.ts";
import { notify } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { switchVault } from "../vaults/switch-vault.ts";
import { findPlace } from "./find-place.ts";
import { hrefTo } from "./route.ts";

/** What a link leads to, once its vault is open. */
interface Destination {
  /** The active vault where there is none. */
  readonly vaultId?: string;
  findPlace(vaultId: string): Promise<string | undefined>;
}

const CONVERSATION = /^kestrune:\/\/(?:vault\/(?<vaultId>[^/]+)\/)?thread\/(?<id>[^/]+)$/;

/** Shows what a link of our scheme names, in its vault. */
export async function openResource(uri: string): Promise<void> {
  try {
    // Other programs escape the names in a link. The vault's own links have them as they are.
    const isOpened = (await follow(uri)) || (uri.includes("%") && (await follow(unescapeUri(uri))));
    if (!isOpened) notify("warning", "The link leads to something that is not in your vault any more.");
  } catch (error) {
    notify("error", `The link could not be opened. ${explainBriefly(error)}`);
  }
}

/** False when the link leads nowhere. */
async function follow(uri: string): Promise<boolean> {
  const destination = readDestination(uri);
  const vault = destination && (await findVault(destination.vaultId));
  if (!vault) return false;
  // People have read why it stays closed.
  if (!vault.isOpen && !(await switchVault(vault))) return true;
  const place = await destination.findPlace(vault.id);
  if (place) window.location.hash = place;
  return place !== undefined;
}

function readDestination(uri: string): Destination | undefined {
  const { vaultId, id } = CONVERSATION.exec(uri)?.groups ?? {};
  if (id) return { vaultId, findPlace: async () => hrefTo(`/ask/${id}`) };
  const resource = parseResourceUri(uri);
  return resource
    ? { vaultId: resource.vaultGuid, findPlace: (openVault) => findPlace(resource, openVault) }
    : undefined;
}

/** The vault that is open, unless the link names another. */
async function findVault(id?: string): Promise<(VaultInfo & { isOpen: boolean }) | null> {
  const open = await ask(VaultIpcChannel.GET_ACTIVE_VAULT);
  const isOpen = !id || open.vault?.id === id;
  const { vault } = isOpen ? open : await ask(VaultIpcChannel.GET_VAULT_INFO, { vaultId: id });
  return vault && { ...vault, isOpen };
}

function unescapeUri(uri: string): string {
  try {
    return decodeURIComponent(uri);
  } catch {
    return uri;
  }
}
