/*
 * Asks before a conversation goes on with another provider, and then forks it. One request serves
 * the preview, the fork and the second try after a risen price, so that all three speak of the
 * same two models. The preview fills in what goes along and the cost, and confirming waits for it.
 * After that, `onForked` gets the id of the new conversation.
 */
import { useQuery } from "@tanstack/react-query";
import type { ForkThreadRequest } from "../../../../../shared/agent/agent-requests.ts";
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import type { AvailableCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";
import { ask } from "../../bridge/ask.ts";
import { isOutsideModel, isPaidByToken, toModelId } from "../../models/model-id.ts";
import { modelMenuOptions } from "../../models/model-menu-options.ts";
import { ConfirmDialog } from "../../primitives/confirm-dialog.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { unlockSecrets } from "../../settings/tokens/unlock-secrets.ts";
import { describeSummaryCost, toShownCost } from "./describe-summary-cost.ts";
import { forkOnceAllowed, forkThread, isRefusal } from "./fork-thread.ts";
import { GoesAlong } from "./goes-along.tsx";

interface OtherProviderDialogProps {
  readonly thread: AgentThreadSummary;
  /** Answers from then on. */
  readonly agentId: string;
  /** None where it can't be reached any more. */
  readonly from: AvailableCatalogModel | undefined;
  readonly to: AvailableCatalogModel;
  readonly onForked: (threadId: string) => void;
  readonly onClose: () => void;
}

/** Another provider has seen nothing of the conversation: what it will get, and what that costs. */
export function OtherProviderDialog({
  thread,
  agentId,
  from,
  to,
  onForked,
  onClose,
}: OtherProviderDialogProps) {
  // Writes the summary. The model so far is preferred, but where it can't be reached or is an
  // outside one, the new model does it. The cost shown and the need for a token go by this one,
  // not by `to`.
  const writer = from && !isOutsideModel(from) ? from : to;
  const request: ForkThreadRequest = {
    sourceThreadId: thread.id,
    agentId,
    sourceModelId: toModelId(writer),
    targetModelId: toModelId(to),
  };
  // The message count is part of the key: a message that arrives meanwhile asks for a new preview,
  // and confirming waits again.
  const { data: preview, error } = useQuery({
    queryKey: ["fork-preview", request, thread.messageCount],
    queryFn: () => ask(AgentIpcChannel.PREVIEW_FORK, request),
    staleTime: 0,
  });
  // Undefined where the menu has no group for the model. The text then says “The new model”.
  const receiver = modelMenuOptions([to])[0]?.place;
  const fork = async () => {
    // Where the secrets stay locked, it ends here without an error, and nothing is forked.
    if (isPaidByToken(writer) && !(await unlockSecrets())) return;
    // The price agreed to goes along, so that a higher one can be refused as “cost-risen”.
    const acceptedCostUsd = toShownCost(preview?.estimatedCostUsd ?? 0);
    try {
      onForked(await forkThread({ ...request, acceptedCostUsd }));
    } catch (error) {
      // Other errors go on to the dialog. A risen price counts as handled: the second try isn't
      // waited for, and it sends the request without an agreed price.
      if (!isRefusal(error, "cost-risen")) throw error;
      // That is asked about behind this dialog, which closes now.
      void forkOnceAllowed(request, onForked);
    }
  };
  // A failed refetch leaves the earlier preview in place, so the cost and the error can stand side
  // by side. With an error alone, it can't be confirmed.
  return (
    <ConfirmDialog
      title={`Go on with ${to.displayName}?`}
      consequence={
        <>
          <p>
            The conversation goes on in a new one, and this one stays as it is.{" "}
            {receiver?.isLocal
              ? "From then on, the answers are written on this computer."
              : `${receiver?.name ?? "The new model"} gets what was said so far.`}
          </p>
          {preview && <GoesAlong thread={thread} to={to} preview={preview} />}
          <p className="mt-2" role="status">
            {preview && describeSummaryCost(preview, writer.displayName)}
            {!preview && !error && "Looking up what it costs…"}
            {error && `What it costs and takes along could not be looked up. ${explainBriefly(error)}`}
          </p>
        </>
      }
      danger={false}
      isReady={preview !== undefined}
      confirmLabel="Go on there"
      failure="The conversation could not go on there."
      onConfirm={fork}
      onClose={onClose}
    />
  );
}
