import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { INBOX_ENTITY } from "../../../../../shared/channels/inbox.ts";
import type { InboxConfigPatch } from "../../../../../shared/inbox/inbox-config.ts";
import type { InboxStatus } from "../../../../../shared/inbox/inbox-status.ts";
import { runAction } from "../../bridge/run-action.ts";
import { notify } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";

/** The active vault's inbox. */
export function useInbox() {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, INBOX_ENTITY],
    queryFn: () => runAction<InboxStatus>("inbox.getStatus", { vaultId }),
  });
}

/** Has one thing done to the inbox, and shows what came of it. */
function useInboxAction<Input extends object>(actionId: string, failure: string) {
  const { id: vaultId } = useVault();
  const queries = useQueryClient();
  const queryKey = [QueryFamily.CONTENT, vaultId, INBOX_ENTITY];
  return useMutation({
    mutationFn: (input: Input) => runAction(actionId, { vaultId, ...input }),
    onError: (error) => notify("error", `${failure} ${explainBriefly(error)}`),
    onSettled: () => queries.invalidateQueries({ queryKey }),
  });
}

export const useInboxSettings = () =>
  useInboxAction<InboxConfigPatch>("inbox.setConfig", "The inbox could not be set up.");

export const useRetry = () =>
  useInboxAction<{ readonly rowId: number }>("inbox.retry", "The file could not be tried again.");

export const useDismissal = () =>
  useInboxAction<{ readonly rowId: number }>("inbox.dismiss", "The file could not be taken off the list.");
