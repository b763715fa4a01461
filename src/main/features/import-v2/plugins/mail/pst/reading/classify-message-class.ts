import type { PstKind } from "../pst-records.ts";

const KINDS: readonly (readonly [beginning: string, kind: PstKind])[] = [
  ["ipm.note", "email"],
  ["ipm.appointment", "calendar"],
  ["ipm.schedule.meeting", "calendar"],
  ["ipm.contact", "contact"],
];

/** Whether Outlook keeps the item for itself, as it does with the times at which somebody is free. Nobody ever sees it there. */
export const isOutlooksOwn = (messageClass: string): boolean =>
  messageClass.toLowerCase().startsWith("ipm.microsoft.");

/** Nothing for tasks, reports and all else that isn't imported. */
export function classifyMessageClass(messageClass: string): PstKind | undefined {
  const name = messageClass.toLowerCase();
  return KINDS.find(([beginning]) => name.startsWith(beginning))?.[1];
}
