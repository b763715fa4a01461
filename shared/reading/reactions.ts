import { recordOf, textOf } from "../values.ts";

export interface Reaction {
  readonly emoji: string;
  readonly count: number;
  /** Whoever is known to have reacted so: "You" for the owner of the vault. */
  readonly names: readonly string[];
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

/** Some sources count them, others have one for each person. */
export function gatherReactions(value: unknown): readonly Reaction[] {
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
