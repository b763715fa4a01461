/*
 * Declares the event channels of the power subsystem. The table of descriptions drives the loop,
 * so the channels differ in name and description but share one payload schema, high priority and
 * broadcast routing. The finished config is what the subsystem passes to its base class.
 */
import { z } from "zod";
import { PowerEventType } from "../../../../shared/channels/power.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

const PowerEventSchema = z.object({
  platform: z.string(),
  /** Milliseconds since the Unix epoch. */
  timestamp: z.number(),
});

/** What every power event tells. */
export type PowerEvent = z.infer<typeof PowerEventSchema>;

/**
 * The Record type has the compiler demand an entry for each event type, so a new one can't be left
 * without a channel.
 */
const DESCRIPTIONS: Readonly<Record<PowerEventType, string>> = {
  [PowerEventType.SUBSYSTEM_INITIALIZED]: "Power subsystem initialized",
  [PowerEventType.SUSPEND]: "System suspend event",
  [PowerEventType.RESUME]: "System resume event",
  [PowerEventType.LOCK_SCREEN]: "Screen locked",
  [PowerEventType.UNLOCK_SCREEN]: "Screen unlocked",
  [PowerEventType.SHUTDOWN]: "System shutdown imminent",
  [PowerEventType.ON_AC]: "AC power connected",
  [PowerEventType.ON_BATTERY]: "Running on battery",
  [PowerEventType.THERMAL_STATE_CHANGE]: "macOS thermal state changed",
  [PowerEventType.SPEED_LIMIT_CHANGE]: "macOS CPU speed limit changed",
  [PowerEventType.USER_DID_BECOME_ACTIVE]: "macOS user session became active",
  [PowerEventType.USER_DID_RESIGN_ACTIVE]: "macOS user session resigned active",
};

export const powerChannelConfig = buildChannelConfig((channels) => {
  // The computed keys come back as plain strings, which serve as the channel names.
  for (const [eventName, description] of Object.entries(DESCRIPTIONS)) {
    channels.withEventChannel(eventName, {
      priority: "high",
      routingMode: "broadcast",
      schema: PowerEventSchema,
      description,
    });
  }
  return channels;
});
