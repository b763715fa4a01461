import { useEffect } from "react";
import type { HITLRequest } from "../../../../../shared/agent/hitl-request.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { ask } from "../../bridge/ask.ts";
import { writeLog } from "../../bridge/write-log.ts";

/** Whether a question only tells that something has failed. Others name what they are about. */
export const isMereNews = ({ metadata }: HITLRequest): boolean => metadata === undefined;

/** Takes back what the person can read in the conversation itself. */
export function useAcknowledged(news: readonly HITLRequest[]): void {
  const ids = news.map(({ id }) => id).join(" ");
  useEffect(() => {
    for (const requestId of ids.split(" ").filter(Boolean)) {
      const request = { requestId, reason: "The conversation shows it." };
      ask(AgentIpcChannel.HITL_CANCEL, request).catch((error: unknown) =>
        writeLog("warn", "A notice could not be taken back", { error }),
      );
    }
  }, [ids]);
}
