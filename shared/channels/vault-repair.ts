/** What the window asks about a vault that seems to be empty or can't be read. */
export const VaultRepairIpcChannel = {
  EXAMINE: "vault-repair:examine",
  LIST_REBUILDABLE: "vault-repair:list-rebuildable",
  UPGRADE: "vault-repair:upgrade",
  PUT_BACKUP_BACK: "vault-repair:put-backup-back",
} as const;
