import { INBOX_ENTITY, InboxEventType } from "../../../../shared/channels/inbox.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

/** The window asks through actions alone. */
export const inboxChannelConfig = buildChannelConfig((channels) => {
  for (const event of Object.values(InboxEventType)) {
    channels.withEventChannel(event, { makesStale: [INBOX_ENTITY] });
  }
  return channels;
});
