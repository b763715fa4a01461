import type { PstKind } from "../pst-records.ts";

const KINDS: readonly (readonly [beginning: string, kind: PstKind])[] = [
  ["ipm.note", "email"],
  ["ipm.appointment", "calendar"],
  ["ipm.schedule.meeting", "calendar"],
  ["ipm.contact", "contact"],
];

/** Nothing for tasks, reports and all else that isn't imported. */
export function classifyMessageClass(messageClass: string): PstKind | undefined {
  const name = messageClass.toLowerCase();
  return KINDS.find(([beginning]) => name.startsWith(beginning))?.[1];
}
