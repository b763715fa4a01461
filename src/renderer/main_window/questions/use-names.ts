import { useMemo } from "react";
import { useAgents } from "../agents/use-agents.ts";
import { nameOf } from "../profile/profile-names.ts";
import { useAccount } from "../queries/account.ts";
import { useVaults } from "../queries/vaults.ts";
import { useTaskNames } from "../settings/schedules/use-task-names.ts";

/** What people know under the ids that questions still have: cards come with the names of what is in a vault. */
export function useNames(): ReadonlyMap<string, string> {
  const { user } = useAccount();
  const { data: vaults } = useVaults(user.id);
  const { data: agents } = useAgents();
  const tasks = useTaskNames();
  return useMemo(() => {
    const named = [...(vaults ?? []), ...(agents ?? [])].map(({ id, name }) => [id, name] as const);
    return new Map([...tasks, ...named, [user.id, nameOf(user) || "You"]]);
  }, [user, vaults, agents, tasks]);
}
