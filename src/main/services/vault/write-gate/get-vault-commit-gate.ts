import { VaultCommitGate } from "./vault-commit-gate.ts";

const gate = new VaultCommitGate();

/** All who change a vault's content in this process take turns at the same gate. */
export function getVaultCommitGate(): VaultCommitGate {
  return gate;
}
