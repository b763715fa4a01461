import { BridgeChannel } from "../../../../shared/channels/bridge.ts";
import { LOGGING_CHANNELS } from "../../../../shared/channels/logging.ts";
import { bridge } from "./bridge.ts";

/** Tells the main part that the interface listens, so that it sends what it held back. */
export function announcePage(): void {
  bridge.send(LOGGING_CHANNELS.RENDERER_READY);
  bridge.send(BridgeChannel.PAGE_READY);
}
