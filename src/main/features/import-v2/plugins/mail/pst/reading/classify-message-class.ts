import type { PstKind } from "../pst-records.ts";

const KINDS: readonly (readonly [beginning: string, kind: PstKind])[] = [
  ["ipm.note", "email"],
  // Invitations, answers to them and cancellations lie in the inbox, with a text and who wrote it.
  ["ipm.schedule.meeting", "email"],
  ["ipm.appointment", "calendar"],
  ["ipm.contact", "contact"],
];

/** Whether Outlook keeps the item for itself, as it does with the times at which somebody is free. Nobody ever sees it there. */
export const isOutlooksOwn = (messageClass: string): boolean =>
  messageClass.toLowerCase().startsWith("ipm.microsoft.");

/** Outlook keeps a single date of a series that was changed as a message attached to the appointment. */
const CHANGED_DATE = "ipm.ole.class.{00061055-";

export const isChangedDate = (messageClass: string): boolean =>
  messageClass.toLowerCase().startsWith(CHANGED_DATE);

/** Nothing for tasks, reports and all else that isn't imported. */
export function classifyMessageClass(messageClass: string): PstKind | undefined {
  const name = messageClass.toLowerCase();
  return KINDS.find(([beginning]) => name.startsWith(beginning))?.[1];
}
