import { recordOf, textOf } from "../../../../../shared/values.ts";

type Fields = Readonly<Record<string, unknown>>;

export interface Reaction {
  readonly emoji: string;
  readonly count: number;
  /** Whoever is known to have reacted so. */
  readonly names: readonly string[];
}

/** What people see around the text of a message. */
export interface MessageNotes {
  readonly forwardedFrom: string;
  /** The message that it answers, by the name that it has in its source. */
  readonly answers: string;
  readonly isEdited: boolean;
  readonly reactions: readonly Reaction[];
}

/** How Messages calls its own. */
const EMOJI: Readonly<Record<string, string>> = {
  loved: "❤️",
  liked: "👍",
  disliked: "👎",
  laughed: "😂",
  emphasized: "‼️",
  questioned: "❓",
};

/** Null for what is no message between people, and for one that nobody did anything with. */
export function readMessageNotes(metadata: Fields, properties: Fields): MessageNotes | null {
  const original = recordOf(metadata.original);
  const { reply_to_uid } = recordOf(metadata.processed_data);
  const notes = {
    forwardedFrom: textOf(properties.forwarded_from),
    answers: textOf(reply_to_uid) || textOf(original.thread_originator_guid),
    isEdited: Boolean(original.edited ?? metadata.editHistory),
    reactions: gatherReactions(metadata.reactions ?? original.reactions),
  };
  const { forwardedFrom, answers, isEdited, reactions } = notes;
  return forwardedFrom || answers || isEdited || reactions.length > 0 ? notes : null;
}

/** Some sources count them, others have one for each person. */
function gatherReactions(value: unknown): Reaction[] {
  const reactions = new Map<string, Reaction>();
  for (const each of Array.isArray(value) ? value.map(recordOf) : []) {
    const emoji = textOf(each.emoji) || EMOJI[textOf(each.type)] || "⭐";
    const people = Array.isArray(each.recent) ? each.recent.map((person) => recordOf(person).from) : [];
    const names = [each.senderName ?? (each.sender === "me" ? "You" : each.sender), ...people];
    const known = reactions.get(emoji);
    reactions.set(emoji, {
      emoji,
      count: (known?.count ?? 0) + (Number(each.count) || 1),
      names: [...(known?.names ?? []), ...names.map(textOf).filter(Boolean)],
    });
  }
  return [...reactions.values()];
}
