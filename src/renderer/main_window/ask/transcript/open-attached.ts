import type { MessageAttachment } from "../../../../../shared/agent/message-attachment.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { ask } from "../../bridge/ask.ts";
import { type AnyFile, fileOutside } from "../../content/media/any-file.ts";
import { openInProgram } from "../../content/media/file-deeds.ts";
import { openResource } from "../../routing/open-resource.ts";

/** Shows an entry here, and a file in its own program. */
export const openAttached = (attachment: MessageAttachment): Promise<void> =>
  attachment.blockId
    ? openResource(`kestrune://block/${attachment.blockId}`)
    : openInProgram(toFile(attachment));

/** What was attached, as long as the conversation has a copy of it. */
export const toFile = ({ name, grantId }: MessageAttachment): AnyFile =>
  fileOutside(name, async () => {
    const file = grantId && (await ask(AgentIpcChannel.FIND_ATTACHED_FILE, { grantId }));
    if (!file) throw new Error(`There is no copy of “${name}” in this conversation.`);
    return file.path;
  });
