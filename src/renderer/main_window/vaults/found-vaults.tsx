import { useQuery } from "@tanstack/react-query";
import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import type {
  OrphanedVaultDatabase,
  OrphanedVaultDataEntry,
} from "../../../main/services/vault/vault-channel-config.ts";
import { ask } from "../bridge/ask.ts";
import { formatBytes } from "../formats/numbers.ts";
import { formatAgo } from "../formats/times.ts";
import { Button } from "../primitives/button.tsx";
import { useAccount } from "../queries/account.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { recallVault } from "./removed-vaults.ts";
import { type FoundVault, openVaultDialog } from "./vault-dialog-state.ts";

/** Vaults that lie on this computer without being on the user's list. Nothing while there are none. */
export function FoundVaults() {
  const userId = useAccount().user.id;
  const { data: found = [] } = useQuery({
    queryKey: [QueryFamily.VAULTS, "found", userId],
    queryFn: () => findVaults(userId),
  });
  if (found.length === 0) return null;
  return (
    <section aria-labelledby="found-vaults" className="mt-10">
      <h2 id="found-vaults" className="font-semibold">
        Also on this computer
      </h2>
      <p className="mt-0.5 text-text-secondary">
        These vaults were in use before. Add one to see its records again.
      </p>
      <ul className="mt-3 divide-y divide-border-subtle border-y border-border-subtle">
        {found.map((vault) => (
          <FoundVaultRow key={vault.vaultId} vault={vault} />
        ))}
      </ul>
    </section>
  );
}

function FoundVaultRow({ vault }: { vault: FoundVault }) {
  const name = vault.name ?? "Unnamed vault";
  return (
    <li className="flex items-center justify-between gap-4 py-3">
      <div className="min-w-0">
        <p className="truncate font-medium">{name}</p>
        <p className="text-text-tertiary">
          {formatBytes(vault.fileSize)} · changed {formatAgo(vault.modifiedAt)}
        </p>
      </div>
      <Button
        size="small"
        aria-label={`Add ${name}`}
        onClick={() => openVaultDialog({ kind: "claim", found: vault })}
      >
        Add vault
      </Button>
    </li>
  );
}

/** The databases that are there, with the names that their data folders tell. */
async function findVaults(userId: string): Promise<FoundVault[]> {
  const [{ orphanedVaults }, { orphanedVaultData }] = await Promise.all([
    ask<{ orphanedVaults: OrphanedVaultDatabase[] }>(VaultIpcChannel.SCAN_ORPHANED, { userId }),
    ask<{ orphanedVaultData: OrphanedVaultDataEntry[] }>(VaultIpcChannel.SCAN_ORPHANED_DATA, { userId }),
  ]);
  return orphanedVaults.map((database) => {
    const folder = orphanedVaultData.find(({ vaultId }) => vaultId === database.vaultId);
    return { ...database, name: folder?.vaultName ?? recallVault(database.vaultId)?.name ?? null };
  });
}
