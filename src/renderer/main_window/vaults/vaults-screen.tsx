/*
 * Lists the user's vaults with their size, folder and actions. The rows change nothing themselves:
 * opening goes through switchVault, folders through openFolder, and creating, renaming, moving and
 * deleting begin with openVaultDialog, which is told the kind and the vault. Every row asks for
 * its own counts, so a vault that can't be read alters its own row and leaves the rest of the list
 * usable.
 */
import { Ellipsis, FolderOpen, FolderSymlink, Pencil, Plus, Trash2 } from "lucide-react";
import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import { useStore } from "../bridge/store.ts";
import { countOf } from "../formats/numbers.ts";
import { formatAgo, formatMoment } from "../formats/times.ts";
import { Badge } from "../primitives/badge.tsx";
import { Button } from "../primitives/button.tsx";
import { IconButton } from "../primitives/icon-button.tsx";
import { Menu } from "../primitives/menu.tsx";
import { Screen } from "../primitives/screen.tsx";
import { Skeleton } from "../primitives/skeleton.tsx";
import { MissingSources } from "../problems/missing-sources.tsx";
import { Problem } from "../problems/problem.tsx";
import { isOfClosedVault } from "../problems/vault-condition.ts";
import { UnusableVaultWaysBack } from "../problems/vault-ways-back.tsx";
import { useAccount } from "../queries/account.ts";
import { useVault } from "../queries/vault-context.ts";
import { useVaults } from "../queries/vaults.ts";
import { VaultPlace } from "./folder-path.tsx";
import { openFolder } from "./folders.ts";
import { FoundVaults } from "./found-vaults.tsx";
import { openingVault, switchVault } from "./switch-vault.ts";
import { openVaultDialog } from "./vault-dialog-state.ts";
import { useEntryCount, useSourceCount } from "./vault-size.ts";

/**
 * The error and the skeleton both depend on there being no list yet. If a later refetch fails, the
 * rows already loaded stay on screen and no error replaces them; with neither list nor error, the
 * skeleton shows.
 */
export default function VaultsScreen() {
  const { data: vaults, error, refetch } = useVaults(useAccount().user.id);
  return (
    <Screen
      title="Vaults"
      width="text"
      description="Each vault is a store of its own. Nothing is shared between them."
      actions={
        <Button kind="primary" icon={Plus} onClick={() => openVaultDialog({ kind: "create" })}>
          New vault
        </Button>
      }
    >
      {error && !vaults && (
        <Problem what="Your vaults could not be listed." error={error} onRetry={refetch} />
      )}
      <ul className="-mt-3.5 divide-y divide-border-subtle">
        {vaults?.map((vault) => (
          <VaultRow key={vault.id} vault={vault} />
        ))}
      </ul>
      {!vaults && !error && <Skeleton className="h-20" />}
      <FoundVaults />
    </Screen>
  );
}

function VaultRow({ vault }: { vault: VaultInfo }) {
  // The active vault gets a badge in place of the Open button and of the time it was last opened,
  // which would say nothing about a vault in use.
  const isActive = useVault().id === vault.id;
  // With nothing being opened the store gives null, the optional chain gives undefined, and no row
  // is busy. Otherwise just the row with the matching id is.
  const isOpening = useStore(openingVault)?.id === vault.id;
  // Used by the path below the name and by the menu, so that both lead to the same folder.
  const open = () => openFolder(vault.dataPath);
  return (
    <li className="flex items-center gap-4 py-3.5">
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-2">
          <h2 className="truncate text-base font-semibold">{vault.name}</h2>
          {isActive && <Badge tone="success">Open now</Badge>}
        </div>
        <p className="text-text-secondary">
          <VaultSize vaultId={vault.id} />
          {!isActive && vault.lastAccessedAt && (
            <span title={formatMoment(vault.lastAccessedAt)}>
              {" "}
              · last opened {formatAgo(vault.lastAccessedAt)}
            </span>
          )}
        </p>
        <button
          type="button"
          aria-label={`Open the folder of ${vault.name}`}
          onClick={open}
          className="mt-0.5 flex max-w-full rounded text-text-tertiary hover:text-text-link hover:underline"
        >
          <VaultPlace vault={vault} />
        </button>
        <WaysBack vaultId={vault.id} />
      </div>
      {!isActive && (
        <Button busy={isOpening} aria-label={`Open ${vault.name}`} onClick={() => switchVault(vault)}>
          Open
        </Button>
      )}
      <Menu
        groups={[
          [
            { label: "Rename", icon: Pencil, onSelect: () => openVaultDialog({ kind: "rename", vault }) },
            { label: "Open folder", icon: FolderOpen, onSelect: open },
            {
              label: "Move folder",
              icon: FolderSymlink,
              // The whole vault goes along, not its id alone, so the dialog has its name and
              // present folder without another request.
              onSelect: () => openVaultDialog({ kind: "folder", vault }),
            },
          ],
          [
            {
              label: "Delete",
              icon: Trash2,
              danger: true,
              onSelect: () => openVaultDialog({ kind: "delete", vault }),
            },
          ],
        ]}
      >
        <IconButton icon={Ellipsis} label={`More about ${vault.name}`} />
      </Menu>
    </li>
  );
}

/**
 * Offers help that fits the vault's state: ways back when its entries can't be counted, otherwise
 * what concerns missing sources. It uses the same hook and id as VaultSize, so both read one
 * cached result and the help can't contradict the text above it.
 */
function WaysBack({ vaultId }: { vaultId: string }) {
  const { isError } = useEntryCount(vaultId);
  if (isError) return <UnusableVaultWaysBack vaultId={vaultId} size="small" className="mt-2" />;
  return <MissingSources vaultId={vaultId} />;
}

/**
 * The order of the checks matters. React Query keeps the last data when a refetch fails, so the
 * errors are tested before the counts; otherwise a vault that has become unreadable would go on
 * showing its old size.
 */
function VaultSize({ vaultId }: { vaultId: string }) {
  const { data: entryCount, isError, error } = useEntryCount(vaultId);
  const { data: sourceCount } = useSourceCount(vaultId);
  // Tested ahead of the general error, since a closed vault's error sets isError as well and would
  // otherwise get the less exact text.
  if (isOfClosedVault(error)) return "Could not be brought up to date";
  if (isError) return "Can’t be read";
  // No error and no data means that the first count is still under way. Zero is a real answer and
  // is handled next.
  if (entryCount === undefined) return "Counting";
  if (entryCount === 0) return "Empty";
  const entries = countOf(entryCount, "entry", "entries");
  // The number of sources is an extra. While it loads, when its query fails, or when it is 0, the
  // entries stand alone: 5 entries with an undefined source count give just the part about the 5
  // entries.
  return sourceCount ? `${entries} from ${countOf(sourceCount, "source")}` : entries;
}
