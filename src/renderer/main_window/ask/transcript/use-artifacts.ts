import { useQuery } from "@tanstack/react-query";
import { createContext, use } from "react";
import type { ThreadArtifact } from "../../../../../shared/agent/thread-artifact.ts";
import { StreamRendererChannel } from "../../../../../shared/channels/stream.ts";
import { runAction } from "../../bridge/run-action.ts";
import { usePushed } from "../../bridge/use-pushed.ts";
import { queryClient } from "../../queries/query-client.ts";

const keyOf = (threadId: string) => ["thread-artifacts", threadId];

/** Failures are told before they are kept. */
const KEPT_AFTER_MS = 1000;

/** What the runs of a conversation have left behind: what went wrong, what it cost, what tools gave back. */
export function useArtifacts(threadId: string) {
  // A while after a start, it also tells which answers the application's last end has cut off.
  usePushed(StreamRendererChannel.AGENT_ERROR, () => {
    setTimeout(() => void refetchArtifacts(threadId), KEPT_AFTER_MS);
  });
  return useQuery({
    queryKey: keyOf(threadId),
    queryFn: async () => {
      const request = { threadId };
      return (await runAction<{ artifacts: ThreadArtifact[] }>("agent.threadArtifacts.list", request))
        .artifacts;
    },
  });
}

export const refetchArtifacts = (threadId: string): Promise<void> =>
  queryClient.invalidateQueries({ queryKey: keyOf(threadId) });

export const ArtifactsContext = createContext<readonly ThreadArtifact[]>([]);

/** Those of one answer. */
export function useArtifactsOf(executionId: string | undefined): readonly ThreadArtifact[] {
  const artifacts = use(ArtifactsContext);
  return executionId
    ? artifacts.filter(
        ({ anchor, source }) => anchor.executionId === executionId || source.jobId === executionId,
      )
    : [];
}
