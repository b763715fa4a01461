import type { HITLRequest } from "../../../../shared/agent/hitl-request.ts";
import { showHidden } from "../../../../shared/show-hidden.ts";
import { useActiveVault } from "../queries/vaults.ts";
import { useNames } from "./use-names.ts";

/** Which vault a question concerns, unless it is the open one: two may have sources of the same name. */
export function useOtherVault({ metadata }: HITLRequest): string | undefined {
  const vaultId = metadata?.vaultId;
  const names = useNames();
  const activeVault = useActiveVault();
  if (typeof vaultId !== "string" || vaultId === activeVault?.id) return undefined;
  const name = names.get(vaultId);
  return name ? `the vault “${showHidden(name)}”` : "another vault";
}
