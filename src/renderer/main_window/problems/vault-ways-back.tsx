/*
 * Offers the buttons that fit a vault's condition: trying the upgrade again, putting back a copy,
 * rebuilding, finding the folder, or looking at the files. The condition comes from the caller, or
 * is asked for by UnusableVaultWaysBack when just the vault's id is known from a failure. Upgrade
 * and copy are requested right here and report failures as notices, while rebuilding and finding
 * the folder go on in a dialog.
 */
import { useMutation } from "@tanstack/react-query";
import { FileSearch, FolderOpen, FolderSearch, Hammer, History, RotateCw } from "lucide-react";
import type { VaultCondition } from "../../../main/services/vault-repair/vault-repair-channel-config.ts";
import { formatDay } from "../formats/times.ts";
import { notify } from "../notifications/notify.ts";
import { Button, type ButtonProps } from "../primitives/button.tsx";
import { useAccount } from "../queries/account.ts";
import { useVaults } from "../queries/vaults.ts";
import { openFolder, showFile } from "../vaults/folders.ts";
import { forgetSwitchProblem } from "../vaults/switch-vault.ts";
import { useHoldsVaultFiles } from "../vaults/use-holds-vault-files.ts";
import { openVaultDialog } from "../vaults/vault-dialog-state.ts";
import { explainObstacle } from "./explain-obstacle.ts";
import { explainBriefly } from "./explain-problem.ts";
import {
  canRebuild,
  isBeingUpgraded,
  putBackupBack,
  upgradeVault,
  useRebuildableVault,
  useVaultCondition,
} from "./vault-condition.ts";

interface VaultWaysBackProps {
  readonly vaultId: string;
  readonly condition: VaultCondition;
  readonly size?: ButtonProps["size"];
}

/** What the user can do about a vault whose database can't be used or was replaced. */
export function VaultWaysBack({ vaultId, condition, size }: VaultWaysBackProps) {
  const { state, obstacle, file, folder, backupTime } = condition;
  // Needs no refetch of its own, as upgradeVault invalidates the queries before it returns.
  const upgrade = useMutation({
    mutationFn: () => upgradeVault(vaultId),
    // A request that went through can still leave the vault outdated or damaged, which is a false
    // here and not an error.
    onSuccess: (isUsable) => {
      if (!isUsable) notify("error", "The vault still could not be brought up to date.");
    },
    onError: (error) =>
      notify("error", `The vault could not be brought up to date. ${explainBriefly(error)}`),
  });
  // Its result is true if Kestrune restarts with the copy. The button then stays busy after the
  // request is done, so that it isn't pressed again before the restart. With false, it can be used
  // again.
  const restoration = useMutation({
    mutationFn: () => putBackupBack(vaultId),
    onError: (error) => notify("error", `The copy could not be put back. ${explainBriefly(error)}`),
  });
  const { data: rebuildable } = useRebuildableVault(vaultId);
  // Also decides which button stands out, so that there is one main choice: the upgrade if it is
  // possible, else the copy, else the rebuild. A damaged vault with a copy and no obstacle gets
  // the copy as primary and the rebuild as normal.
  const canUpgrade = state === "outdated" || obstacle !== undefined;
  return (
    <div className="flex flex-wrap gap-2">
      {canUpgrade && (
        <Button
          kind="primary"
          size={size}
          icon={RotateCw}
          busy={upgrade.isPending || isBeingUpgraded(condition)}
          onClick={() => upgrade.mutate()}
        >
          Try again
        </Button>
      )}
      {backupTime !== undefined && (
        <Button
          kind={canUpgrade ? "normal" : "primary"}
          size={size}
          icon={History}
          busy={restoration.isPending || restoration.data}
          onClick={() => restoration.mutate()}
        >
          Put back the copy of {formatDay(backupTime)}
        </Button>
      )}
      {rebuildable && canRebuild(condition, rebuildable) && (
        <Button
          kind={canUpgrade || backupTime !== undefined ? "normal" : "primary"}
          size={size}
          icon={Hammer}
          onClick={() => {
            // The dialog that tells of the damage makes room.
            forgetSwitchProblem();
            openVaultDialog({ kind: "rebuild", vaultId });
          }}
        >
          Rebuild the vault
        </Button>
      )}
      {state === "damaged" && <FindFolderButton vaultId={vaultId} folder={folder} size={size} />}
      {state !== "emptied" && (
        <Button size={size} icon={FileSearch} onClick={() => showFile(file)}>
          Show the file
        </Button>
      )}
      <Button size={size} icon={FolderOpen} onClick={() => openFolder(folder)}>
        Open the vault’s folder
      </Button>
    </div>
  );
}

interface FindFolderButtonProps extends Pick<VaultWaysBackProps, "vaultId" | "size"> {
  readonly folder: string;
}

/** A rebuild needs what lies in the vault's folder. Nothing while it is there. */
function FindFolderButton({ vaultId, folder, size }: FindFolderButtonProps) {
  const { data: vaults } = useVaults(useAccount().user.id);
  // The dialog takes the whole vault, not its id, so the button has to wait for the list and stays
  // away if the vault isn't in it.
  const vault = vaults?.find(({ id }) => id === vaultId);
  const { data: isThere } = useHoldsVaultFiles(folder);
  // The answer is undefined while it is being looked up. Comparing with false keeps the button
  // from flashing up before the folder is known to lack the vault's files.
  if (!vault || isThere !== false) return null;
  return (
    <Button
      size={size}
      icon={FolderSearch}
      onClick={() => {
        forgetSwitchProblem();
        openVaultDialog({ kind: "folder", vault, opens: true });
      }}
    >
      Find its folder
    </Button>
  );
}

/**
 * Leaves out the condition, since a caller like Problem has just an id read from an error message.
 */
interface UnusableVaultWaysBackProps extends Omit<VaultWaysBackProps, "condition"> {
  readonly className?: string;
}

/** The same for a vault of which a failure says that it can't be used, with the reason. */
export function UnusableVaultWaysBack({ vaultId, size, className }: UnusableVaultWaysBackProps) {
  // While an upgrade runs without an obstacle, this asks again every two seconds, so the buttons
  // go away by themselves once the vault is sound.
  const { data: condition } = useVaultCondition(vaultId);
  // An undefined condition, still loading or failed, differs from both states and so ends here as
  // well. Past this line, the condition is known to be there.
  if (condition?.state !== "damaged" && condition?.state !== "outdated") return null;
  const { state, obstacle } = condition;
  return (
    <div className={className}>
      {state === "outdated" && obstacle && (
        <p className="mb-3 break-words text-text-secondary">{explainObstacle(obstacle)}</p>
      )}
      <VaultWaysBack vaultId={vaultId} condition={condition} size={size} />
    </div>
  );
}
