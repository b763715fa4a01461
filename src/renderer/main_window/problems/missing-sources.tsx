/*
 * Shows how many sources a vault's database lacks, with a button that opens the dialog for
 * rebuilding them.
 */
import { Hammer } from "lucide-react";
import { countOf } from "../formats/numbers.ts";
import { Button } from "../primitives/button.tsx";
import { openVaultDialog } from "../vaults/vault-dialog-state.ts";
import { useRebuildableVault } from "./vault-condition.ts";

/** Offers what the vault's folder holds and its database lacks. */
export function MissingSources({ vaultId }: { vaultId: string }) {
  // Until there is an answer, or if the request fails without an earlier one, the count is taken
  // as 0, so nothing is claimed to be missing.
  const { data: { missingCount } = { missingCount: 0 } } = useRebuildableVault(vaultId);
  if (missingCount === 0) return null;
  return (
    <div className="mt-2 flex flex-wrap items-center gap-2">
      <span className="text-warning-foreground">
        {countOf(missingCount, "source")} {missingCount === 1 ? "is" : "are"} missing
      </span>
      <Button size="small" icon={Hammer} onClick={() => openVaultDialog({ kind: "rebuild", vaultId })}>
        Bring back
      </Button>
    </div>
  );
}
