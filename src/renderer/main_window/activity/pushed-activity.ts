/*
 * Gathers pushed events into a list that is held in memory only. followActivity listens to the
 * activity feed, looks up each event's type in KINDS and puts a Happening at the front of
 * pushedActivity. It keeps no handle to end the subscription, so it is meant to be called once.
 */
import { type LucideIcon, MessageCircleQuestion, MessageSquare, PenLine } from "lucide-react";
import type { SerializedContext } from "../../../../shared/agent/error-notification.ts";
import { HITLEventType } from "../../../../shared/agent/hitl-event-type.ts";
import type { HITLRequest } from "../../../../shared/agent/hitl-request.ts";
import { SharedUiChannel } from "../../../../shared/channels/shared-ui.ts";
import { bridge } from "../bridge/bridge.ts";
import { Store } from "../bridge/store.ts";
import type { PushedEvent } from "../bridge/use-pushed.ts";
import { nameAsker } from "../questions/describe-question.ts";
import type { Happening } from "./timeline.tsx";

const KEPT_EVENTS = 100;

/** Imports and new sources are pushed as well, but these are in the vault's own record. */
const KINDS: Readonly<Record<string, readonly [icon: LucideIcon, text: string, subject?: string]>> = {
  CONVERSATION_CREATED: [MessageSquare, "A conversation began", "Assistant"],
  CONVERSATION_DELETED: [MessageSquare, "A conversation was deleted", "Assistant"],
  PROMPT_CREATED: [PenLine, "A prompt was saved", "Prompts"],
  [HITLEventType.REQUEST_CREATED]: [MessageCircleQuestion, "Asked for your approval"],
  [HITLEventType.REQUEST_RESPONDED]: [MessageCircleQuestion, "Got your answer"],
  [HITLEventType.REQUEST_CANCELLED]: [MessageCircleQuestion, "Withdrew its question"],
  [HITLEventType.REQUEST_EXPIRED]: [MessageCircleQuestion, "Got no answer in time"],
};

/**
 * An event may carry the request or just the one who asked. nameWhoAsked prefers requestedBy and
 * falls back to the one inside the request.
 */
interface QuestionNews {
  readonly request?: Pick<HITLRequest, "requestedBy">;
  readonly requestedBy?: SerializedContext;
}

/** What the vault keeps no record of, since the window opened. The latest first. */
export const pushedActivity = new Store<readonly Happening[]>([]);

export function followActivity(): void {
  bridge.on<PushedEvent<QuestionNews>>(SharedUiChannel.ACTIVITY_FEED, ({ id, type, timestamp, data }) => {
    // Types without an entry are passed over, so a new kind of event stays invisible until it is
    // added to KINDS.
    const kind = KINDS[type];
    if (!kind) return;
    // The default is evaluated only where the kind names no subject, so data is read for questions
    // alone. "PROMPT_CREATED" gives "Prompts" without looking at it.
    const [icon, text, subject = nameWhoAsked(data)] = kind;
    // With 100 events kept, the next one pushes out the oldest.
    pushedActivity.set((earlier) =>
      [{ key: id, time: timestamp, icon, subject, text }, ...earlier].slice(0, KEPT_EVENTS),
    );
  });
}

function nameWhoAsked({ request, requestedBy = request?.requestedBy }: QuestionNews): string {
  // Those that ran out while the computer slept end together, whoever asked them.
  if (!requestedBy) return "Questions";
  // An agent without a name of its own appears as "Assistant"; nameAsker names the others.
  const isOwnAgent = requestedBy.actorType === "agent" && !requestedBy.actorName;
  return isOwnAgent ? "Assistant" : nameAsker(requestedBy);
}
