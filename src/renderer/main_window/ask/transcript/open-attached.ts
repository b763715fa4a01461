import type { ConversationFile } from "../../../../../shared/agent/conversation-file.ts";
import type { MessageAttachment } from "../../../../../shared/agent/message-attachment.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { ask } from "../../bridge/ask.ts";
import { attempt } from "../../content/media/file-actions.ts";
import { openFile } from "../../content/media/open-file.ts";
import { notify } from "../../notifications/notify.ts";
import { openResource } from "../../routing/open-resource.ts";

/** Shows an entry here, and a file in its own program. */
export async function openAttached({ name, blockId, grantId }: MessageAttachment): Promise<void> {
  if (blockId) return openResource(`kestrune://block/${blockId}`);
  const open = async () => {
    const file =
      grantId && (await ask<ConversationFile | null>(AgentIpcChannel.FIND_ATTACHED_FILE, { grantId }));
    if (!file) return notify("warning", `There is no copy of “${name}” in this conversation.`);
    await openFile({ type: "physical", path: file.path });
  };
  attempt("opened", open());
}
