import {
  CONTEXT_PACKAGES_ENTITY,
  ContextPackageEvents,
} from "../../../../shared/channels/context-packages.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

const { SERVICE_INITIALIZED, ...JOB_EVENTS } = ContextPackageEvents;

/** The window asks through actions alone. */
export const contextPackageChannelConfig = buildChannelConfig((channels) => {
  for (const event of Object.values(JOB_EVENTS)) {
    channels.withEventChannel(event, { rendererChannel: event, makesStale: [CONTEXT_PACKAGES_ENTITY] });
  }
  return channels.withEventChannel(SERVICE_INITIALIZED, { priority: "low" });
});
