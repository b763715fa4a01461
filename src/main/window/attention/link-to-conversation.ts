import { toVaultId } from "../../database/vault-names.ts";

/** In its vault, as far as that is known. */
export function linkToConversation(threadId: string, vaultId: string | undefined): string {
  const name = encodeURIComponent(threadId);
  return vaultId ? `kestrune://vault/${toVaultId(vaultId)}/thread/${name}` : `kestrune://app/ask/${name}`;
}
