import type { AgentThreadSummary } from "../../../../shared/agent/agent-threads.ts";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";
import { ask } from "../bridge/ask.ts";
import { writeLog } from "../bridge/write-log.ts";
import { hasContent, moveDraft } from "./composer/draft.ts";
import { deleteConversations } from "./conversations/change-conversation.ts";

/** A conversation in which a question was to be asked again. */
export interface Branch {
  readonly id: string;
  /** The conversation with all that followed the question, in the archive. */
  readonly formerId: string;
  /** Some are asked again in the archive. */
  readonly formerStatus: AgentThreadSummary["status"];
  /** What was taken over from there. */
  readonly messageCount: number;
}

/** The former conversation comes back in the place of its branch, unless something was said there. Whether it did. */
export async function undoBranch(branch: Branch): Promise<boolean> {
  const { id, formerId, formerStatus, messageCount } = branch;
  try {
    const thread = await ask(AgentIpcChannel.GET_THREAD, { threadId: id });
    if (thread?.messageCount !== messageCount) return false;
    await ask(AgentIpcChannel.UPDATE_THREAD, { threadId: formerId, status: formerStatus });
    if (hasContent(id)) moveDraft(id, formerId);
    await deleteConversations([id], `/ask/${formerId}`);
    return true;
  } catch (error) {
    writeLog("warn", "A conversation could not take the place of its branch again", { error });
    return false;
  }
}
