import { CollectionEventType, CollectionIpcChannel } from "../../../../shared/channels/collections.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import type { ChannelConfigBuilder } from "../../interfaces/SubSystem/channel-config/channel-config-builder.ts";
import type { IpcChannelConfig } from "../../interfaces/SubSystem/channel-config/subsystem-channel-config.ts";

export type CollectionChannel = (typeof CollectionIpcChannel)[keyof typeof CollectionIpcChannel];

const EVENTS_FOR_THE_WINDOW = [
  CollectionEventType.COLLECTION_CREATED,
  CollectionEventType.COLLECTION_ARCHIVED,
  CollectionEventType.COLLECTION_DELETED,
  CollectionEventType.BLOCK_ADDED,
  CollectionEventType.BLOCK_REMOVED,
  CollectionEventType.COLLECTION_SAVED,
  CollectionEventType.COLLECTION_REORDERED,
  CollectionEventType.PROJECT_LINKED,
  CollectionEventType.PROJECT_UNLINKED,
] as const;

/** Requests are checked where they are answered, so that the window hears what is wrong with them. */
export const collectionChannelConfig = buildChannelConfig((channels) => {
  for (const event of EVENTS_FOR_THE_WINDOW) channels.withEventChannel(event, { rendererChannel: event });
  channels
    .withEventChannel(CollectionEventType.SERVICE_INITIALIZED, { priority: "low" })
    .withEventChannel(CollectionEventType.BLOCK_TOMBSTONED, {})
    .withEventChannel(CollectionEventType.COLLECTION_RESOLVED, {
      rendererChannel: CollectionEventType.COLLECTION_RESOLVED,
      priority: "low",
    });
  for (const channel of Object.values(CollectionIpcChannel)) channels.withDirectResponseChannel(channel, {});
  return channels as ChannelConfigBuilder<Record<CollectionChannel, IpcChannelConfig>>;
});
