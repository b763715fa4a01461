import { useMutation } from "@tanstack/react-query";
import { FileSearch, FolderOpen, Hammer, History } from "lucide-react";
import type { VaultCondition } from "../../../main/services/vault-repair/vault-repair-channel-config.ts";
import { formatDay } from "../formats/times.ts";
import { notify } from "../notifications/notify.ts";
import { Button, type ButtonProps } from "../primitives/button.tsx";
import { cx } from "../primitives/cx.ts";
import { openFolder, showFile } from "../vaults/folders.ts";
import { forgetSwitch } from "../vaults/switch-vault.ts";
import { openVaultDialog } from "../vaults/vault-dialog-state.ts";
import { explainBriefly } from "./explain-problem.ts";
import { putBackupBack, useRebuildableVault, useVaultCondition } from "./vault-condition.ts";

interface VaultWaysBackProps {
  readonly vaultId: string;
  readonly condition: VaultCondition;
  readonly className?: string;
  readonly size?: ButtonProps["size"];
}

/** What the user can do about a vault whose database is damaged or was. */
export function VaultWaysBack({ vaultId, condition, className, size }: VaultWaysBackProps) {
  const { state, file, folder, backupTime } = condition;
  const restoration = useMutation({
    mutationFn: () => putBackupBack(vaultId),
    onError: (error) => notify("error", `The copy could not be put back. ${explainBriefly(error)}`),
  });
  const { data: rebuildable } = useRebuildableVault(vaultId);
  const canRebuild = rebuildable !== undefined && rebuildable.sources.length > 0;
  return (
    <div className={cx("flex flex-wrap gap-2", className)}>
      {backupTime !== undefined && (
        <Button
          kind="primary"
          size={size}
          icon={History}
          busy={restoration.isPending || restoration.isSuccess}
          onClick={() => restoration.mutate()}
        >
          Put back the copy of {formatDay(backupTime)}
        </Button>
      )}
      {canRebuild && (
        <Button
          kind={backupTime === undefined ? "primary" : "normal"}
          size={size}
          icon={Hammer}
          onClick={() => {
            // The dialog that tells of the damage makes room.
            forgetSwitch();
            openVaultDialog({ kind: "rebuild", vaultId });
          }}
        >
          Rebuild the vault
        </Button>
      )}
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

/** The same for a vault that a failure calls damaged. */
export function DamagedVaultWaysBack(place: Omit<VaultWaysBackProps, "condition">) {
  const { data: condition } = useVaultCondition(place.vaultId);
  return condition?.state === "damaged" && <VaultWaysBack {...place} condition={condition} />;
}
