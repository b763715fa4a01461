import { Bot, type LucideIcon, MessageCircleQuestion, MessageSquare, PenLine } from "lucide-react";
import { SharedUiChannel } from "../../../../shared/channels/shared-ui.ts";
import { bridge } from "../bridge/bridge.ts";
import { Store } from "../bridge/store.ts";
import type { PushedEvent } from "../bridge/use-pushed.ts";
import type { Happening } from "./timeline.tsx";

const KEPT_EVENTS = 100;

/** Imports and new sources are pushed as well, but these are in the vault's own record. */
const KINDS: Readonly<Record<string, readonly [icon: LucideIcon, subject: string, text: string]>> = {
  CONVERSATION_CREATED: [MessageSquare, "Assistant", "A conversation began"],
  CONVERSATION_DELETED: [MessageSquare, "Assistant", "A conversation was deleted"],
  PROMPT_CREATED: [PenLine, "Prompts", "A prompt was saved"],
  "hitl:request-created": [MessageCircleQuestion, "Assistant", "Asked for your approval"],
  "hitl:request-responded": [MessageCircleQuestion, "Assistant", "Got your answer"],
  "hitl:request-cancelled": [Bot, "Assistant", "Withdrew its question"],
  "hitl:request-expired": [Bot, "Assistant", "Its question expired"],
};

/** What the vault keeps no record of, since the window opened. The latest first. */
export const pushedActivity = new Store<readonly Happening[]>([]);

export function followActivity(): void {
  bridge.on<PushedEvent>(SharedUiChannel.ACTIVITY_FEED, ({ id, type, timestamp }) => {
    const kind = KINDS[type];
    if (!kind) return;
    const [icon, subject, text] = kind;
    pushedActivity.set((earlier) =>
      [{ key: id, time: timestamp, icon, subject, text }, ...earlier].slice(0, KEPT_EVENTS),
    );
  });
}
