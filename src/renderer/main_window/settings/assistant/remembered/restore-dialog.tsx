/*
 * Asks before a copy replaces an agent's conversations, and first finds out which ones those are.
 * The confirm button waits for that answer, so nobody agrees to a loss that hasn't been shown.
 * After the confirmation the main process puts the copy back, and then both the copies and the
 * conversations are fetched again.
 */
import { useQuery } from "@tanstack/react-query";
import type { ReplacedConversations } from "../../../../../../shared/agent/remembered.ts";
import { AgentIpcChannel } from "../../../../../../shared/channels/agent.ts";
import { refetchConversations } from "../../../ask/conversations/use-conversations.ts";
import { ask } from "../../../bridge/ask.ts";
import { countOf, formatCount } from "../../../formats/numbers.ts";
import { ConfirmDialog } from "../../../primitives/confirm-dialog.tsx";
import { SkeletonLines } from "../../../primitives/skeleton.tsx";
import { Problem } from "../../../problems/problem.tsx";

interface RestoreDialogProps {
  /** The copy's. */
  readonly name: string;
  readonly snapshotId: string;
  /**
   * Whose conversations are replaced. The name only serves the sentences, the id goes with both
   * requests.
   */
  readonly agent: { readonly id: string; readonly name: string };
  /**
   * Called only when putting back has succeeded.
   */
  readonly onRestored: () => void;
  readonly onClose: () => void;
}

/** Says which conversations go before a copy takes their place. */
export function RestoreDialog({ name, snapshotId, agent, onRestored, onClose }: RestoreDialogProps) {
  const { id: agentId } = agent;
  // Asked anew at each opening and not kept after closing, because an old answer could leave out
  // conversations that have come since. If it fails, the dialog offers another try and can't be
  // confirmed.
  const replaced = useQuery({
    queryKey: ["replaced-conversations", agentId],
    queryFn: () => ask(AgentIpcChannel.LIST_REPLACED_CONVERSATIONS, { agentId }),
    staleTime: 0,
    gcTime: 0,
  });
  const restore = async () => {
    // If this fails, nothing is refreshed and the error goes on to the dialog, which shows its
    // failure text.
    await ask(AgentIpcChannel.RESTORE_CONVERSATIONS, { agentId, snapshotId });
    // Replaced conversations are kept as a copy, so the list of copies has a new entry to show.
    onRestored();
    await refetchConversations();
  };
  return (
    <ConfirmDialog
      title={`Put back “${name}”?`}
      consequence={replaced.data && describeLoss(replaced.data, agent.name)}
      confirmLabel="Put back"
      danger={false}
      isReady={replaced.data !== undefined}
      failure="The copy could not be put back. All conversations are as they were."
      onConfirm={restore}
      onClose={onClose}
    >
      {replaced.isPending && <SkeletonLines />}
      {replaced.error && (
        <Problem
          what="What would be replaced could not be read."
          error={replaced.error}
          onRetry={() => void replaced.refetch()}
        />
      )}
      {replaced.data && replaced.data.count > 0 && <Conversations replaced={replaced.data} />}
    </ConfirmDialog>
  );
}

/**
 * With a count of 0 it says that nothing is lost, and the list of conversations is left out as
 * well.
 */
const describeLoss = ({ count }: ReplacedConversations, agentName: string): string =>
  count === 0
    ? `There are no conversations with ${agentName} that it would replace.`
    : `It replaces ${countOf(count, "conversation")} with ${agentName}. They are kept as a copy as well.`;

function Conversations({ replaced: { count, latest } }: { readonly replaced: ReplacedConversations }) {
  // The list may name fewer than are replaced: with a count of 12 and 5 named, a last line says "7
  // more". If all are named this is 0, and the line is left out.
  const others = count - latest.length;
  return (
    <ul aria-label="Conversations that are replaced" className="max-h-60 list-disc overflow-y-auto pl-5">
      {latest.map(({ id, title, vaultName }) => (
        <li key={id} className="break-words">
          {title || "A conversation without a name"}
          {vaultName && <span className="text-text-tertiary"> in {vaultName}</span>}
        </li>
      ))}
      {others > 0 && <li>{formatCount(others)} more</li>}
    </ul>
  );
}
