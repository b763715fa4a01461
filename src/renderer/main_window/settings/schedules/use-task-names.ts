/*
 * Builds a map from task ids to display names out of four queries: tasks, sources, the open vault
 * and the account's vaults. It is rebuilt only when one of these changes.
 */
import { useMemo } from "react";
import { useAccount } from "../../queries/account.ts";
import { useDatastores } from "../../queries/datastores.ts";
import { useVault } from "../../queries/vault-context.ts";
import { useVaults } from "../../queries/vaults.ts";
import { datastoreGuidOf, nameTask, vaultIdOf } from "./scheduled-source.ts";
import { useTasks } from "./tasks.ts";

/** What the scheduled tasks are called, by their ids: "Update of “Notes” in “Work”", or without the vault if that is open. */
export function useTaskNames(): ReadonlyMap<string, string> {
  const { data: tasks } = useTasks();
  const { data: datastores } = useDatastores();
  const { id: openVaultId } = useVault();
  const { data: vaults } = useVaults(useAccount().user.id);
  return useMemo(() => {
    const datastoreOf = (guid: string | undefined) =>
      datastores?.find((datastore) => datastore.guid === guid);
    // Empty while the tasks load, so callers need a name to fall back on.
    return new Map(
      tasks?.map((task) => {
        // Found only for a known vault other than the open one; otherwise the name carries no
        // addition.
        const elsewhere = vaults?.find(({ id }) => id === vaultIdOf(task) && id !== openVaultId);
        const name = nameTask(task, datastoreOf(datastoreGuidOf(task)));
        return [task.id, elsewhere ? `${name} in “${elsewhere.name}”` : name];
      }),
    );
  }, [tasks, datastores, openVaultId, vaults]);
}
