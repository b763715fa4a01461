import { useQuery } from "@tanstack/react-query";
import type {
  AgentThreadSummary,
  ForkThreadResult,
  ThreadHistoryPage,
} from "../../../../../shared/agent/agent-threads.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import type { AvailableCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";
import { ask } from "../../bridge/ask.ts";
import { isOutsideModel, toModelId } from "../../models/model-id.ts";
import { modelMenuOptions } from "../../models/model-menu-options.ts";
import { ConfirmDialog } from "../../primitives/confirm-dialog.tsx";
import { ConsentDialog } from "../../settings/tokens/consent-dialog.tsx";
import { unlockSecrets } from "../../settings/tokens/unlock-secrets.ts";
import { describeSummaryCost, type SummarySize } from "./describe-summary-cost.ts";

interface OtherProviderDialogProps {
  readonly thread: AgentThreadSummary;
  /** Answers from then on. */
  readonly agentId: string | undefined;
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
  const writer = from && !isOutsideModel(from) ? from : to;
  const { data: size, isPending } = useQuery({
    queryKey: ["summary-size", thread.id, thread.messageCount],
    queryFn: () => measure(thread),
  });
  const receiver = modelMenuOptions([to])[0]?.place;
  const fork = async () => {
    if (writer.runtime === "internal-cloud" && !(await unlockSecrets())) return;
    const { newThreadId } = await ask<ForkThreadResult>(AgentIpcChannel.FORK_THREAD, {
      ...{ sourceThreadId: thread.id, agentId },
      ...{ sourceModelId: toModelId(writer), targetModelId: toModelId(to) },
    });
    onForked(newThreadId);
  };
  return (
    <>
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
            <p className="mt-2" role="status">
              {isPending ? "Looking up what it costs…" : describeSummaryCost(size, writer)}
            </p>
          </>
        }
        danger={false}
        isReady={!isPending}
        confirmLabel="Go on there"
        failure="The conversation could not go on there."
        onConfirm={fork}
        onClose={onClose}
      />
      <ConsentDialog />
    </>
  );
}

const MEASURED_MESSAGES = 200;

async function measure({ id: threadId, messageCount }: AgentThreadSummary): Promise<SummarySize> {
  const request = { threadId, limit: MEASURED_MESSAGES };
  const { messages, total } = await ask<ThreadHistoryPage>(AgentIpcChannel.GET_HISTORY, request);
  const chars = messages.reduce((sum, { content }) => sum + JSON.stringify(content ?? "").length, 0);
  const count = Math.max(total, messageCount);
  return { messageCount: count, chars: (chars / Math.max(1, messages.length)) * count };
}
