import { useMemo } from "react";
import { useAgents } from "../agents/use-agents.ts";
import { useConversations } from "../ask/conversations/use-conversations.ts";
import { nameOf } from "../profile/profile-names.ts";
import { useAccount } from "../queries/account.ts";
import { useDatastores } from "../queries/datastores.ts";
import { useVaults } from "../queries/vaults.ts";
import { useTaskNames } from "../settings/schedules/use-task-names.ts";

const LATEST = { search: "", isArchived: false };

/** What people know under the ids that an action is called with. */
export function useNames(): ReadonlyMap<string, string> {
  const { user } = useAccount();
  const { data: vaults } = useVaults(user.id);
  const { data: datastores } = useDatastores();
  const { data: agents } = useAgents();
  const { data: conversations } = useConversations(LATEST);
  const tasks = useTaskNames();
  return useMemo(() => {
    const named = [...(vaults ?? []), ...(agents ?? [])].map(({ id, name }) => [id, name] as const);
    const titled = conversations?.pages.flatMap(({ threads }) => threads) ?? [];
    const sources = datastores?.map(({ guid, name }) => [guid, name] as const) ?? [];
    return new Map([
      ...tasks,
      ...named,
      ...sources,
      ...titled.map(({ id, title }) => [id, title] as const),
      [user.id, nameOf(user) || "You"],
    ]);
  }, [user, vaults, datastores, agents, tasks, conversations]);
}
