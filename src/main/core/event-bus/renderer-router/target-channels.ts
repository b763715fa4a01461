/*
 * Turns an event's own channel, severity and type into a list of channel names without repeats.
 * The checks are independent of each other, so one event can go to several channels, and the list
 * is empty when nothing applies.
 */
import { HITLEventType } from "../../../../../shared/agent/hitl-event-type.ts";
import { OlderEventType } from "../../../../../shared/channels/older-events.ts";
import { SharedUiChannel } from "../../../../../shared/channels/shared-ui.ts";
import { isDevelopmentMode } from "../../platform/is-development-mode.ts";
import type { BusEvent } from "../bus-event.ts";

const ACTIVITY_TYPES: ReadonlySet<string> = new Set([
  OlderEventType.CONVERSATION_CREATED,
  OlderEventType.CONVERSATION_DELETED,
  OlderEventType.DATA_IMPORT_COMPLETED,
  OlderEventType.DATASTORE_CREATED,
  OlderEventType.PROMPT_CREATED,
  ...Object.values(HITLEventType),
]);

/** The event's own window channel, followed by the shared ones that it also belongs to. */
export function targetChannels({ type, severity, metadata }: BusEvent): string[] {
  // A Set keeps the order of insertion, so the own channel stays first even if a shared one has
  // the same name.
  const channels = new Set<string>();
  if (metadata?.rendererChannel) channels.add(metadata.rendererChannel);
  if (severity === "error" || severity === "fatal") channels.add(SharedUiChannel.NOTIFICATIONS_ERROR);
  if (ACTIVITY_TYPES.has(type)) channels.add(SharedUiChannel.ACTIVITY_FEED);
  if (isDevelopmentMode()) channels.add(SharedUiChannel.DEBUG_EVENTS);
  return [...channels];
}
