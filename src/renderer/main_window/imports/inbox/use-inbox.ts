import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { INBOX_ENTITY } from "../../../../../shared/channels/inbox.ts";
import type { InboxConfigPatch } from "../../../../../shared/inbox/inbox-config.ts";
import type { InboxStatus } from "../../../../../shared/inbox/inbox-status.ts";
import type { RendererInvocableActionId } from "../../../../main/window/actions/renderer-invocable-action-ids.ts";
import { runAction } from "../../bridge/run-action.ts";
import { notify } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";
import { type ImportRun, isLeftToInbox } from "../import-run.ts";

const LOOK_AGAIN_MS = 5_000;

/** The active vault's inbox. */
export function useInbox() {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, INBOX_ENTITY],
    queryFn: () => runAction<InboxStatus>("inbox.getStatus", { vaultId }),
    // Nobody tells when its folder can be followed again.
    refetchInterval: ({ state: { data } }) => (data?.enabled && !data.isWatching ? LOOK_AGAIN_MS : false),
  });
}

/** Tells which imports the inbox makes good: those that it begins anew, and those whose failure it lists. */
export function useMattersOfInbox(): (run: ImportRun) => boolean {
  // Until it is known, an import that comes again by itself would seem to be lost.
  const { enabled = true, entries = [] } = useInbox().data ?? {};
  if (!enabled) return () => false;
  const failed = new Set(entries.filter(({ status }) => status === "failed").map(({ importId }) => importId));
  return (run) => failed.has(run.importId) || isLeftToInbox(run);
}

/** Has one thing done to the inbox, and shows what came of it. */
function useInboxAction<Input extends object>(actionId: RendererInvocableActionId, failure: string) {
  const { id: vaultId } = useVault();
  return useInboxChange((input: Input) => runAction(actionId, { vaultId, ...input }), failure);
}

function useInboxChange<Input>(change: (input: Input) => Promise<unknown>, failure: string) {
  const { id: vaultId } = useVault();
  const queries = useQueryClient();
  const queryKey = [QueryFamily.CONTENT, vaultId, INBOX_ENTITY];
  return useMutation({
    mutationFn: change,
    onError: (error) => notify("error", `${failure} ${explainBriefly(error)}`),
    onSettled: () => queries.invalidateQueries({ queryKey }),
  });
}

export const useInboxSettings = () =>
  useInboxAction<InboxConfigPatch>("inbox.setConfig", "The inbox could not be set up.");

export const useRetry = () =>
  useInboxAction<{ readonly rowId: number }>("inbox.retry", "The file could not be tried again.");

export const useDismissal = () =>
  useInboxAction<{ readonly rowId: number; readonly withAlike: boolean }>(
    "inbox.dismiss",
    "The file could not be taken off the list.",
  );

/** Also for those files that are too many to be listed. */
export function useRetryOfAll() {
  const { id: vaultId } = useVault();
  const retryAll = async () => {
    const tried = new Set<number>();
    for (;;) {
      const { entries } = await runAction<InboxStatus>("inbox.getStatus", { vaultId });
      const failed = entries.filter(({ rowId, status }) => status === "failed" && !tried.has(rowId));
      if (failed.length === 0) return;
      for (const { rowId } of failed) {
        tried.add(rowId);
        await runAction("inbox.retry", { vaultId, rowId });
      }
    }
  };
  return useInboxChange(retryAll, "Not all files could be tried again.");
}
