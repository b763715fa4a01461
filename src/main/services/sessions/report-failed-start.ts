import type { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";

/** Tells the followers of a service why it does not start, unless it failed before it could tell anything. */
export function reportFailedStart(
  service: Pick<SubSystemBaseClass, "isInitialized" | "publish">,
  eventType: string,
  error: unknown,
): void {
  if (!service.isInitialized) return;
  const context = { action: "initialize" };
  service.publish(eventType, { error: messageOf(error), context, timestamp: Date.now() });
}
