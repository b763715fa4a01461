import { VAULT_MANIFEST_FILENAME } from "../../filesystem/vaults/vault-manifest-filename.ts";

/**
 * What the application keeps at the root of a vault's data folder. The user may have placed that folder among files
 * of his own, so whoever keeps something new there adds it here: what is not listed outlives the vault.
 */
export const VAULT_DATA_ENTRIES = {
  datastores: "datastores",
  importStaging: ".import-staging",
  application: ".kestrune",
  augmentation: "augmentation",
  linkPreviews: "link-previews",
  inbox: "Inbox",
  manifest: VAULT_MANIFEST_FILENAME,
  sources: "vault-sources.json",
} as const;
