/*
 * Lists vaults that two scans find on this computer, and offers a way back for each. Those with a
 * database can be added through the claim dialog, while those with only a data folder can be
 * rebuilt. findVaults merges both scans so that a vault found by both gets one row, with its name
 * taken from the folder. The rows only open dialogs and change nothing themselves.
 */
import { useQuery } from "@tanstack/react-query";
import { Hammer } from "lucide-react";
import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import { formatBytes } from "../../../../shared/format-bytes.ts";
import type { OrphanedVaultDataEntry } from "../../../main/services/vault/vault-channel-config.ts";
import { ask } from "../bridge/ask.ts";
import { countOf } from "../formats/numbers.ts";
import { formatAgo } from "../formats/times.ts";
import { Button } from "../primitives/button.tsx";
import { useAccount } from "../queries/account.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { recallVault } from "./removed-vaults.ts";
import { type FoundVault, openVaultDialog } from "./vault-dialog-state.ts";

/** Vaults that lie on this computer without being on the user's list. Nothing while there are none. */
export function FoundVaults() {
  const userId = useAccount().user.id;
  // The fallback covers the time before the first answer as well as a failed scan, so in both
  // cases the section stays away.
  const { data: found = NOTHING } = useQuery({
    queryKey: [QueryFamily.VAULTS, "found", userId],
    // The user's id is also part of the key, so that one account's finds aren't shown to another.
    queryFn: () => findVaults(userId),
  });
  const { databases, folders } = found;
  if (databases.length + folders.length === 0) return null;
  return (
    <section aria-labelledby="found-vaults" className="mt-10">
      <h2 id="found-vaults" className="font-semibold">
        Also on this computer
      </h2>
      <p className="mt-0.5 text-text-secondary">
        These vaults were in use before. Add one to see its entries again.
      </p>
      <ul className="mt-3 divide-y divide-border-subtle border-y border-border-subtle">
        {databases.map((vault) => (
          <FoundVaultRow key={vault.vaultId} vault={vault} />
        ))}
        {folders.map((folder) => (
          <FoundFolderRow key={folder.vaultId} folder={folder} />
        ))}
      </ul>
    </section>
  );
}

function FoundVaultRow({ vault }: { vault: FoundVault }) {
  // The name is null when neither the data folder nor the window's memory tells one.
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

/** A vault of which only the folder is left. */
function FoundFolderRow({ folder }: { folder: OrphanedVaultDataEntry }) {
  const { vaultId, vaultName, datastoreCount } = folder;
  // An empty name is replaced here as well as a missing one.
  const name = vaultName || "Unnamed vault";
  return (
    <li className="flex items-center justify-between gap-4 py-3">
      <div className="min-w-0">
        <p className="truncate font-medium">{name}</p>
        <p className="text-text-tertiary">
          {countOf(datastoreCount, "source")} · its database is gone, but it can be rebuilt
        </p>
      </div>
      <Button
        size="small"
        icon={Hammer}
        aria-label={`Rebuild ${name}`}
        onClick={() => openVaultDialog({ kind: "rebuild", vaultId, name })}
      >
        Rebuild
      </Button>
    </li>
  );
}

interface FoundVaultsAndFolders {
  readonly databases: readonly FoundVault[];
  readonly folders: readonly OrphanedVaultDataEntry[];
}

/**
 * One shared constant, so the fallback is the same object in every render.
 */
const NOTHING: FoundVaultsAndFolders = { databases: [], folders: [] };

/** The databases that are there, with the names that their data folders tell, and folders that have none. */
async function findVaults(userId: string): Promise<FoundVaultsAndFolders> {
  // Both scans run at once, and if either fails, so does the whole search: no half list is shown.
  const [{ orphanedVaults }, { orphanedVaultData }] = await Promise.all([
    ask(VaultIpcChannel.SCAN_ORPHANED, { userId }),
    ask(VaultIpcChannel.SCAN_ORPHANED_DATA, { userId }),
  ]);
  // Say the databases are A and B, and the folders B and C. B is then listed once, as a database,
  // and C goes to the folders unless hasStaleActorsEntry is set for it.
  const withDatabase = new Set(orphanedVaults.map(({ vaultId }) => vaultId));
  return {
    databases: orphanedVaults.map((database) => {
      const folder = orphanedVaultData.find(({ vaultId }) => vaultId === database.vaultId);
      // The data folder's name comes first, then the one that was remembered when the vault was
      // removed from the list.
      return { ...database, name: folder?.vaultName ?? recallVault(database.vaultId)?.name ?? null };
    }),
    folders: orphanedVaultData.filter(
      ({ vaultId, hasStaleActorsEntry }) => !hasStaleActorsEntry && !withDatabase.has(vaultId),
    ),
  };
}
